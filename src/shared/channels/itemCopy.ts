import type { Call } from './form.ts';

export interface ItemCopyCalls {
  'item-copy:copy': Call<unknown, unknown>;
}

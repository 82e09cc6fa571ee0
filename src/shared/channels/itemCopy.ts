import type { Unbuilt } from './form.ts';

export interface ItemCopyCalls {
  'item-copy:copy': Unbuilt;
}

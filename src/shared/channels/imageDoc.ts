import type { Call } from './form.ts';

export interface ImageDocCalls {
  'image-doc:request': Call<unknown, unknown>;
}

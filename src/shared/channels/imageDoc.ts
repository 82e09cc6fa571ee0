import type { Unbuilt } from './form.ts';

export interface ImageDocCalls {
  'image-doc:request': Unbuilt;
}

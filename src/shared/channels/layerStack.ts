import type { Unbuilt } from './form.ts';

export interface LayerStackCalls {
  'layer-stack:request': Unbuilt;
}

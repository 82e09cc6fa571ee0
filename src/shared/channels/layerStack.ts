import type { Call } from './form.ts';

export interface LayerStackCalls {
  'layer-stack:request': Call<unknown, unknown>;
}

import type { Call } from './form.ts';

export interface OrphanCalls {
  'orphan:info': Call<unknown, unknown>;
  'orphan:scan': Call<unknown, unknown>;
  'orphan:clean': Call<unknown, unknown>;
}

import type { Unbuilt } from './form.ts';

export interface OrphanCalls {
  'orphan:info': Unbuilt;
  'orphan:scan': Unbuilt;
  'orphan:clean': Unbuilt;
}

import type { Unbuilt } from './form.ts';

export interface BoardCalls {
  'board:create': Unbuilt;
}

import type { Call } from './form.ts';

export interface BoardCalls {
  'board:create': Call<unknown, unknown>;
}

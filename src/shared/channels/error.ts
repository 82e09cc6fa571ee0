import type { Call } from './form.ts';

export interface ErrorCalls {
  'log:renderer-error': Call<unknown, unknown>;
}

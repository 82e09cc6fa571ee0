import type { Unbuilt } from './form.ts';

export interface ErrorCalls {
  'log:renderer-error': Unbuilt;
}

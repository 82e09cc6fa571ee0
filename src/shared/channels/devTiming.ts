import type { Call } from './form.ts';

export interface DevTimingCalls {
  'dev-timing:append': Call<unknown, unknown>;
}

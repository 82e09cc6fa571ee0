import type { Unbuilt } from './form.ts';

export interface DevTimingCalls {
  'dev-timing:append': Unbuilt;
}

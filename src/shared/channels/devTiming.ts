import type { Call } from './form.ts';

export interface DevTimingRecord {
  /** What is being opened. */
  kind?: string;
  /** "start" when opening begins. The final record contains the individual steps. */
  event?: string;
  [step: string]: unknown;
}

export interface DevTimingCalls {
  /** Only available in development. */
  'dev-timing:append': Call<DevTimingRecord, true>;
}

import type { Call } from './form.ts';

export interface DevTimingRecord {
  /** What is opened. */
  kind?: string;
  /** "start" when the opening begins; the closing record has the steps. */
  event?: string;
  [step: string]: unknown;
}

export interface DevTimingCalls {
  /** Only in development. */
  'dev-timing:append': Call<DevTimingRecord, true>;
}

import type { Call } from './form.ts';

export interface HomeCalls {
  'home:review-open-counts': Call<unknown, unknown>;
  'home:upcoming-planning': Call<unknown, unknown>;
}

import type { Unbuilt } from './form.ts';

export interface HomeCalls {
  'home:review-open-counts': Unbuilt;
  'home:upcoming-planning': Unbuilt;
}

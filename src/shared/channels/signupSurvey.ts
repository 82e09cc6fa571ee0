import type { Unbuilt } from './form.ts';

export interface SignupSurveyCalls {
  'signup-survey:get': Unbuilt;
  'signup-survey:save': Unbuilt;
  'signup-survey:clear': Unbuilt;
}

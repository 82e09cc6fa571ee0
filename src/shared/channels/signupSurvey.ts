import type { Call } from './form.ts';

export interface SignupSurveyCalls {
  'signup-survey:get': Call<unknown, unknown>;
  'signup-survey:save': Call<unknown, unknown>;
  'signup-survey:clear': Call<unknown, unknown>;
}

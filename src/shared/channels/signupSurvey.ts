import type { SignupSurvey } from '../signupSurvey/signupSurveyContract.ts';
import type { SignupSurveyAnswer } from '../signupSurvey/signupSurveyStore.ts';
import type { Call } from './form.ts';

/** `userId` is the account for which the page was opened. A save is rejected if another account is signed in. */
export interface SignupSurveyCalls {
  'signup-survey:get': Call<{ userId?: string } | undefined, SignupSurveyAnswer>;
  /** Call it with `start` before showing the survey. It succeeds only for the first window of an account. */
  'signup-survey:save': Call<
    { userId: string; start: true } | { userId: string; start?: false; survey: SignupSurvey },
    SignupSurveyAnswer
  >;
  'signup-survey:clear': Call<{ userId: string }, SignupSurveyAnswer>;
}

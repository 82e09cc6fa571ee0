import type { SignupSurvey } from '../signupSurvey/signupSurveyContract.ts';
import type { SignupSurveyAnswer } from '../signupSurvey/signupSurveyStore.ts';
import type { Call } from './form.ts';

/** `userId` is the account that the page was opened for; a save for another one is refused. */
export interface SignupSurveyCalls {
  'signup-survey:get': Call<{ userId?: string } | undefined, SignupSurveyAnswer>;
  /** `start` claims the survey just before it is shown; only the first window of an account gets it. */
  'signup-survey:save': Call<
    { userId: string; start: true } | { userId: string; start?: false; survey: SignupSurvey },
    SignupSurveyAnswer
  >;
  'signup-survey:clear': Call<{ userId: string }, SignupSurveyAnswer>;
}

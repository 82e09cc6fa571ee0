/** The state of the sign-up survey, without its user interface. */
import { createStore } from 'zustand';
import type { SessionUser } from '../../../../shared/channels/auth.ts';
import {
  isSignupSurveyEligible,
  normalizeSignupSurvey,
  SIGNUP_SURVEY_GOALS_MAX,
  type SignupSurvey,
  type SignupSurveyKey,
  signupSurveyStepKeys,
} from '../../../../shared/signupSurvey/signupSurveyContract.ts';
import { type InvokeMain, invokeMain } from '../../../bridge/index.ts';

export interface SurveyState {
  survey: SignupSurvey;
  /** The index of the current question. The list of questions depends on the earlier answers. */
  step: number;
}

const FIRST: SurveyState = { survey: normalizeSignupSurvey({}), step: 0 };

/** Returns true if the survey should be shown: only for new accounts, and only in the first window that asks. */
export async function claimSignupSurvey(user: SessionUser, invoke: InvokeMain = invokeMain): Promise<boolean> {
  const read = await invoke('signup-survey:get', { userId: user.id });
  if (!read.success || !isSignupSurveyEligible({ userCreatedAt: user.created_at, survey: read.survey })) return false;
  return (await invoke('signup-survey:save', { userId: user.id, start: true })).success;
}

export function createSignupSurvey(userId: string, { invoke = invokeMain }: { invoke?: InvokeMain } = {}) {
  const store = createStore<SurveyState>(() => FIRST);
  /** Saves in order, so that the last answers are the ones that remain. */
  let saved: Promise<boolean> = Promise.resolve(true);

  function save(change: Partial<SignupSurvey>): Promise<boolean> {
    const survey = normalizeSignupSurvey({ ...store.getState().survey, ...change });
    store.setState({ survey });
    saved = saved
      .then(() => invoke('signup-survey:save', { userId, survey }))
      // The survey was finished or deleted elsewhere, so there is nothing to save.
      .then((answer) => answer.success || answer.error === 'signup_survey_not_saved')
      .catch(() => false);
    return saved;
  }

  return {
    store,
    choose(key: SignupSurveyKey, option: string): void {
      const { survey } = store.getState();
      const answer = key === 'goals' ? toggled(survey.goals, option) : option;
      store.setState({ survey: normalizeSignupSurvey({ ...survey, [key]: answer }) });
    },
    back: () => store.setState(({ step }) => ({ step: Math.max(0, step - 1) })),
    /** Shows the next question, or finishes after the last one. Returns true if the answers were saved. */
    next(): Promise<boolean> {
      const { survey, step } = store.getState();
      const reached = step + 1;
      if (reached >= signupSurveyStepKeys(survey).length) return save({ status: 'completed', lastStep: reached });
      store.setState({ step: reached });
      return save({ lastStep: reached });
    },
    skip: () => save({ status: 'skipped', lastStep: store.getState().step }),
  };
}

export type SignupSurveyDialog = ReturnType<typeof createSignupSurvey>;

function toggled(goals: readonly string[], goal: string): string[] {
  if (goals.includes(goal)) return goals.filter((other) => other !== goal);
  return goals.length < SIGNUP_SURVEY_GOALS_MAX ? [...goals, goal] : [...goals];
}

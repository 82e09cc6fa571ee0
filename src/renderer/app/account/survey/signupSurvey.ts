/** The short survey of a new account, apart from how it looks. */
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
  /** The question that is shown; it never leaves the questions that the answers so far call for. */
  step: number;
}

const FIRST: SurveyState = { survey: normalizeSignupSurvey({}), step: 0 };

/** Asks whether to ask: only a new account, and only the first of its windows and computers. */
export async function claimSignupSurvey(user: SessionUser, invoke: InvokeMain = invokeMain): Promise<boolean> {
  const read = await invoke('signup-survey:get', { userId: user.id });
  if (!read.success || !isSignupSurveyEligible({ userCreatedAt: user.created_at, survey: read.survey })) return false;
  return (await invoke('signup-survey:save', { userId: user.id, start: true })).success;
}

export function createSignupSurvey(userId: string, { invoke = invokeMain }: { invoke?: InvokeMain } = {}) {
  const store = createStore<SurveyState>(() => FIRST);
  /** Saves arrive in the order of the steps; only the last one matters to anybody. */
  let saved: Promise<boolean> = Promise.resolve(true);

  function save(change: Partial<SignupSurvey>): Promise<boolean> {
    const survey = normalizeSignupSurvey({ ...store.getState().survey, ...change });
    store.setState({ survey });
    saved = saved
      .then(() => invoke('signup-survey:save', { userId, survey }))
      // Finished or taken back elsewhere: that answer stands.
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
    /** Goes on, or finishes after the last question. True: the answers are safe. */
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

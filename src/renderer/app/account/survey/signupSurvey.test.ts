import { expect, test } from 'vitest';
import { claimSignupSurvey, createSignupSurvey } from './signupSurvey.ts';

const DAY_MS = 86_400_000;
const user = (days: number) => ({ id: 'user-a', created_at: new Date(Date.now() - days * DAY_MS).toISOString() });
const saved = { success: true, survey: null };

function setUp(...answers: object[]) {
  const asked: { channel: string; argument: { start?: boolean; survey?: object } }[] = [];
  const invoke = (async (channel: string, argument: never) => {
    asked.push({ channel, argument });
    return answers.shift() ?? saved;
  }) as never;
  return { asked, invoke };
}

test.each([
  ['a new account', 1, [saved, saved], true],
  ['an account of last month', 30, [saved], false],
  [
    'one that was asked elsewhere a moment ago',
    1,
    [saved, { success: false, error: 'signup_survey_already_shown' }],
    false,
  ],
  ['one whose answers cannot be read', 1, [{ success: false, error: 'auth_required' }], false],
])('%s is asked: %#', async (_case, days, answers, shown) => {
  const { invoke, asked } = setUp(...answers);
  expect(await claimSignupSurvey(user(days), invoke)).toBe(shown);
  expect(asked).toHaveLength(answers.length);
});

test('shows questions that match the answers, and saves every step', async () => {
  const { invoke, asked } = setUp();
  const survey = createSignupSurvey('user-a', { invoke });
  survey.choose('role', 'architecture');
  await survey.next();
  survey.choose('teamSize', 'solo');
  survey.back();
  survey.choose('role', 'student');
  await survey.next();
  for (const goal of ['ai_video', 'collab_board', 'vr_publishing', 'image_generation', 'collab_board']) {
    survey.choose('goals', goal);
  }
  await survey.next();
  survey.choose('source', 'search');
  expect(await survey.next()).toBe(true);
  expect(asked.map(({ argument }) => argument.survey)).toMatchObject([
    { status: 'in_progress', lastStep: 1, role: 'architecture' },
    { status: 'in_progress', lastStep: 1, role: 'student', teamSize: null },
    { status: 'in_progress', lastStep: 2, goals: ['ai_video', 'vr_publishing'] },
    { status: 'completed', lastStep: 3, source: 'search' },
  ]);
});

test('fails if the server cannot be reached, but not if the survey was finished elsewhere', async () => {
  const { invoke } = setUp({ success: false, error: 'signup_survey_not_saved' }, { success: false, error: 'offline' });
  const survey = createSignupSurvey('user-a', { invoke });
  expect(await survey.skip()).toBe(true);
  expect(await survey.skip()).toBe(false);
});

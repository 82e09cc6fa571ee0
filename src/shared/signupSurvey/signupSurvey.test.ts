import { expect, it } from 'vitest';
import { isSignupSurveyEligible, normalizeSignupSurvey, signupSurveyStepKeys } from './signupSurveyContract.ts';

const empty = { status: 'in_progress', lastStep: 0, role: null, teamSize: null, goals: [], source: null };

it.each([
  [
    { status: 'completed', lastStep: 7, role: 'student', teamSize: 'solo' },
    { status: 'completed', lastStep: 4, role: 'student' },
  ],
  [{ status: 'unknown', lastStep: 2.5, role: 'astronaut', goals: 'ai_video' }, {}],
  [
    { goals: ['ai_video', 'ai_video', 'gone', 'collab_board', 'vr_publishing', 'image_generation'], teamSize: 'solo' },
    { goals: ['ai_video', 'collab_board', 'vr_publishing'], teamSize: 'solo' },
  ],
  [{ status: 'cleared', lastStep: 3, role: 'home', source: 'ads' }, { status: 'cleared' }],
])('reads %j', (stored, expected) => {
  expect(normalizeSignupSurvey(stored)).toEqual({ ...empty, ...expected });
});

it('does not ask students for the size of their team', () => {
  expect(signupSurveyStepKeys({ role: 'student' })).toEqual(['role', 'goals', 'source']);
  expect(signupSurveyStepKeys({ role: 'other' })).toHaveLength(4);
});

it.each([
  ['2026-01-01T00:00:00Z', null, true],
  ['2025-12-31T23:59:59Z', null, false],
  [undefined, null, false],
  ['2026-01-14T00:00:00Z', normalizeSignupSurvey({}), false],
])('shows the survey to an account created at %s with the survey %j: %s', (userCreatedAt, survey, expected) => {
  expect(isSignupSurveyEligible({ userCreatedAt, survey, now: Date.UTC(2026, 0, 15) })).toBe(expected);
});

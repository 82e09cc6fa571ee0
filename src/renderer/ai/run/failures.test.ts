// @vitest-environment jsdom
import { globSync, readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { startTexts } from '../../locales/index.ts';
import { canRetry, FAILURES, failureReason, jobFailureText } from './failures.ts';

const sourceOf = (...patterns: string[]) =>
  globSync(patterns, { exclude: ['**/*.test.ts', '**/run/failures.ts'] })
    .map((file) => readFileSync(file, 'utf8'))
    .join('\n');

/** Faults of this program, for which the neutral text is right. */
const NEUTRAL = ['ai_request_invalid', 'job_id_taken', 'team_ai_request_invalid', 'team_ai_scope_invalid'];

it('has a text for each refusal of the server', () => {
  const refusals = sourceOf('cloud/api/ai/{submits,features,helpers,preparedReferences}.ts').matchAll(
    /new Refusal\(\d+, '(\w+)'/g,
  );
  const codes = [...new Set(Array.from(refusals, ([, code = '']) => code))];
  expect(codes.length).toBeGreaterThan(5);
  expect(codes.filter((code) => !Object.hasOwn(FAILURES, code) && !NEUTRAL.includes(code))).toEqual([]);
});

it('lists only codes that still exist', () => {
  const source = sourceOf('src/{main,shared,renderer}/**/*.{ts,tsx}', 'cloud/api/**/*.ts');
  const isFromOutside = (code: string) => /^(http_\d+|E[A-Z]+|video_engine_unavailable)$/.test(code);
  const codes = Object.keys(FAILURES).filter((code) => !isFromOutside(code));
  expect(codes.filter((code) => !source.includes(`'${code}'`))).toEqual([]);
});

const REFUSED = 'This request was refused because of its content.';
it.each([
  ['a text of the server', { failureCode: 'policy', failureMessageForUser: REFUSED }, REFUSED, true],
  [
    'a text in another language',
    { failureCode: 'http_503', failureMessageForUser: '지금은 안 돼요.' },
    /in a few minutes/,
    true,
  ],
  ['a text of the main process', { failureCode: 'job_failed' }, /contact support/, true],
  [
    'a result that is not verified yet',
    { failureCode: 'reconcile_required', failureMessageForUser: 'Storage needs recovery.' },
    /still being checked/,
    false,
  ],
])('shows why a job failed: %s', async (_name, failure, text, mayRetry) => {
  await startTexts({ value: () => 'en', subscribe: () => {} }, ['activity']);
  const reason = failureReason({ error: 'Magic Erase failed.', ...failure });
  expect(jobFailureText(reason)).toMatch(text);
  expect(canRetry(reason)).toBe(mayRetry);
});

import { globSync, readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { FAILURES } from './failures.ts';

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

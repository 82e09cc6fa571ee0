/*
 * Checks the rules for slugs and publication periods with tables of inputs and expected results.
 * The slug tests go from converting titles through validation to building addresses, which
 * validate their slug again. The period tests cover adding months, choosing a period for an update
 * and classifying stored rows. Times are passed in explicitly, so no result depends on the clock.
 */
import { expect, test } from 'vitest';
import {
  addMonthsUtc,
  calculatePublishExpiresAt,
  classifyPublishRow,
  isActivePublishRow,
  monthsToKeepPage,
} from './vrPublishLifecyclePolicy.ts';
import {
  assertValidSlug,
  buildPublishUrl,
  buildReportUrl,
  normalizeSlug,
  RESERVED_SLUGS,
  VR_PUBLISH_PUBLIC_ORIGIN,
  validateSlug,
} from './vrPublishSlugPolicy.ts';

// In the third row, spaces and underscores first become hyphens, which gives "--a---b-". Runs are
// then shortened and the outer hyphens removed. Length isn't limited here, so 100 characters
// remain.
test.each([
  ['  My  Tour_2 ', 'my-tour-2'],
  ['a.b/c', 'abc'],
  ['_ -a- -b- ', 'a-b'],
  ['거실', ''],
  ['x'.repeat(100), 'x'.repeat(100)],
  [null, ''],
])('converts %j to the slug "%s"', (title, slug) => {
  expect(normalizeSlug(title)).toBe(slug);
});

// Several rows break more than one rule and fix the order of the checks: "ADMIN" fails for its
// case before it could count as reserved, and "vr" is reserved before it is too short.
test.each([
  [' ', 'slug_required'],
  ['ADMIN', 'slug_lowercase_required'],
  ['vr', 'slug_reserved'],
  ['거실', 'slug_too_short'],
  ['a'.repeat(41), 'slug_too_long'],
  ['a_b', 'slug_invalid_characters'],
  ['-ab', 'slug_invalid_hyphen_position'],
  ['a--b', 'slug_consecutive_hyphen'],
  [' a-b ', null],
])('validates the slug "%s": %s', (slug, code) => {
  expect(validateSlug(slug)).toEqual({ ok: code === null, slug: slug.trim(), code });
});

test('creates addresses for valid slugs only', () => {
  expect(buildPublishUrl('my-tour')).toBe(`${VR_PUBLISH_PUBLIC_ORIGIN}/my-tour/`);
  expect(buildReportUrl(' my-tour ')).toBe(`${VR_PUBLISH_PUBLIC_ORIGIN}/report/my-tour`);
  for (const slug of RESERVED_SLUGS) expect(() => buildPublishUrl(slug)).toThrow('slug_reserved');
  expect(() => assertValidSlug('../a')).toThrow('slug_invalid_characters');
});

// A day that the later month doesn't have becomes its last day: January 31 gives February 28, and
// November 30 plus three months gives February 29 in the leap year 2024.
test.each([
  ['2026-01-31T10:20:30.400Z', 1, '2026-02-28T10:20:30.400Z'],
  ['2023-11-30T00:00:00.000Z', 3, '2024-02-29T00:00:00.000Z'],
  ['2025-12-15T00:00:00.000Z', '1', '2026-01-15T00:00:00.000Z'],
])('%s plus %s months is %s', (time, months, expiry) => {
  expect(calculatePublishExpiresAt(time, months)).toBe(expiry);
});

// One day is subtracted from the expiry before comparing. From January 15, one month reaches
// February 15, which covers an expiry on February 15 at 00:01 but not one on February 17, which
// needs February 16.
test.each([
  ['2026-01-20T00:00:00.000Z', 1],
  ['2026-02-15T00:01:00.000Z', 1],
  ['2026-02-17T00:00:00.000Z', 2],
  ['2026-04-15T00:01:00.000Z', 3],
])('to update a page that is online until %s, %s months are needed', (expiresAt, months) => {
  expect(monthsToKeepPage(expiresAt, Date.parse('2026-01-15T00:00:00.000Z'))).toBe(months);
});

test('rejects invalid periods and times', () => {
  for (const months of [0, 4, 1.5, null]) expect(() => addMonthsUtc(0, months)).toThrow('vr_publish_months_invalid');
  expect(() => addMonthsUtc('soon', 1)).toThrow('vr_publish_date_invalid');
});

const now = Date.parse('2026-03-01T00:00:00.000Z');
/**
 * Mixes snake_case and camelCase names, which are both read. It expires one millisecond after
 * `now`, so it is active at `now` but no longer at `now + 1`.
 */
const row = {
  id: 5,
  user_id: 'u',
  projectId: 'p',
  status: 'active',
  expires_at: '2026-03-01T00:00:00.001Z',
  gc_at: null,
};

// A row with a different user and project reports the user first. An expiry equal to `now` already
// counts as expired, and so does an empty one.
test.each<[object | null, string]>([
  [null, 'new'],
  [{ ...row, id: '' }, 'new'],
  [{ ...row, user_id: 'v', projectId: 'q' }, 'slug_taken'],
  [{ ...row, projectId: 'q' }, 'project_mismatch'],
  [{ ...row, gcAt: '2026-02-01' }, 'publish_gc_deleted'],
  [{ ...row, status: 'expired' }, 'publish_inactive'],
  [{ ...row, expires_at: '2026-03-01T00:00:00.000Z' }, 'publish_expired'],
  [{ ...row, expires_at: '' }, 'publish_expired'],
  [row, 'republish'],
])('classifies the publication %j as %s', (held, mode) => {
  const code = mode === 'new' || mode === 'republish' ? null : mode;
  expect(classifyPublishRow(held, { userId: 'u', projectId: 'p', now })).toEqual({ mode, code });
  expect(isActivePublishRow(row, now + 1)).toBe(false);
});

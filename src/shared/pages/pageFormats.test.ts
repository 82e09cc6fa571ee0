/*
 * Checks how stored codes and block props are normalized: spacing, cell formats, callouts, office
 * links, and the detection of save conflicts. Most cases pair a given value with its stored form.
 * Invalid parts are dropped or replaced by a default, and out-of-range numbers are clamped.
 */
import { expect, test } from 'vitest';
import { getNextPageCalloutTone, normalizePageCalloutTone } from './pageCalloutContract.ts';
import { cellFormatStyleText, cleanCellFormatCode, normalizeCellFormats } from './pageCellFormats.ts';
import { normalizePageOfficeLinkProps } from './pageOfficeLinkContract.ts';
import { isPageRevisionConflict } from './pageSaveConflict.ts';
import {
  normalizePageSpacing,
  pageSpacingStyleText,
  parsePageSpacing,
  withFirstLine,
  withLeftIndent,
} from './pageSpacingContract.ts';

// In "f-30 i10" the first line may go back only as far as the indent, so it becomes -10. Halves
// round up: -2.25 is -4.5 half points, which become -4, or -2 points. 1.005 × 100 is slightly
// below 100.5 in floating point, so it rounds to 1.
test.each([
  ['l1.5', ''],
  ['b6 b12', 'b6'],
  ['L2 l1e2 lx', ''],
  ['i-5', ''],
  ['f-30  i10', 'i10 f-10'],
  ['l0.5 a200', 'l0.8 a144'],
  ['f-2.25 i10', 'i10 f-2'],
  ['f-5 i10 b12 l2', 'l2 b12 i10 f-5'],
  [`b${'9'.repeat(400)} l1.005`, 'l1'],
])('the spacing "%s" is stored as "%s"', (given, stored) => {
  expect(normalizePageSpacing(given)).toBe(stored);
  // Storing a stored value again must not change it.
  expect(normalizePageSpacing(stored)).toBe(stored);
});

test('indents keep their start and the shape of the first line', () => {
  // The text starts at 20 − 10 = 10 points. Two steps back stop at 0, and the hanging 10 points
  // are added again, so `left` stays 10.
  const hanging = parsePageSpacing('i20 f-10');
  expect(withFirstLine(hanging, 'first')).toMatchObject({ left: 10, first: 10 });
  expect(withFirstLine(hanging, 'none')).toMatchObject({ left: 10, first: 0 });
  expect(withFirstLine(parsePageSpacing('i10'), 'hanging')).toMatchObject({ left: 20, first: -10 });
  expect(withLeftIndent(hanging, -2)).toMatchObject({ left: 10, first: -10 });
  expect(withLeftIndent(hanging, 1)).toMatchObject({ left: 30, first: -10 });
  expect(pageSpacingStyleText('i20 f-10 l2')).toBe(
    'line-height: 2; padding-left: 20pt; box-sizing: border-box; text-indent: -10pt',
  );
});

// Trailing nulls and empty rows are cut, but the invalid row 5 becomes an empty row, so that "m"
// keeps its position.
test.each([
  ['[["m1.5","-"]]', '[["m"]]'],
  ['[[null],[]]', ''],
  ['[[null,"b2",null],5,["m"],[null]]', '[[null,"b2"],[],["m"]]'],
  ['{', ''],
])('the cell formats %s are stored as %s', (given, stored) => {
  expect(normalizeCellFormats(given)).toBe(stored);
});

test('normalizes single cell formats', () => {
  expect(['b0.5', '-1.5', 'x', '-2', 'm2e1'].map(cleanCellFormatCode)).toEqual(['b0.8', null, null, '-2', null]);
  expect([cellFormatStyleText('b2'), cellFormatStyleText('-')]).toEqual(['vertical-align: bottom; line-height: 2', '']);
});

test('callouts, links and conflicts', () => {
  expect([normalizePageCalloutTone('danger'), getNextPageCalloutTone('warning'), getNextPageCalloutTone('x')]).toEqual([
    'info',
    'info',
    'tip',
  ]);
  // The 24 hex digits must be lowercase. The leading space doesn't use up any of the 200
  // characters of the name.
  const fileId = `office_${'0a'.repeat(12)}`;
  expect(normalizePageOfficeLinkProps({ fileId, name: ` ${'가'.repeat(250)}` })?.name).toBe('가'.repeat(200));
  expect(normalizePageOfficeLinkProps({ fileId: fileId.toUpperCase() })).toBeNull();
  expect(isPageRevisionConflict('Error: page_revision_conflict (5)')).toBe(true);
  expect(isPageRevisionConflict(409)).toBe(false);
});

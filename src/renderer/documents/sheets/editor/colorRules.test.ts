// @vitest-environment jsdom
import { deserializeRangeWithSheet, serializeRange } from '@univerjs/preset-sheets-core';
import { expect, test } from 'vitest';
import { limitOf, rangeFrom, rangeWithin, withRanges, withRuleStyle } from './colorRules.ts';

const rangesOf = (text: string) => text.split(' ').map((range) => deserializeRangeWithSheet(range).range);

test('finds the colored cells at another place', () => {
  const [copied, colored, target] = ['A2:C5', 'B3:B4', 'E9'].map((text) => deserializeRangeWithSheet(text).range);
  if (!copied || !colored || !target) throw new Error('These are ranges.');
  expect(serializeRange(rangeFrom(rangeWithin(colored, copied), target))).toBe('F10:F11');
});

test.each([
  ['replaced the first row', '=$B5="Done"', 'A5:C9', 'A6:C9', '=$B6="Done"'],
  ['copied cells to a place above', '=$B5>$F$1', 'A5:C9', 'A5:C9 A1:C1', '=$B1>$F$1'],
  ['replaced other rows', '=$B5="Done"', 'A5:C9', 'A5:C7', '=$B5="Done"'],
])('adjusts the formula of a rule after the user has %s', (_name, value, before, after, expected) => {
  const rule = { ranges: rangesOf(before), rule: { subType: 'formula', value } };
  expect(withRanges(rule, rangesOf(after))).toMatchObject({ ranges: rangesOf(after), rule: { value: expected } });
});

test('keeps a rule that reads the cell above if cells are copied into the first row', () => {
  const rule = { ranges: rangesOf('A2:A9'), rule: { subType: 'formula', value: '=A2=A1' } };
  expect(withRanges(rule, rangesOf('A1:A9'))).toEqual(rule);
});

test.each([
  ['1,000,000', 1_000_000],
  [' 500,000원 ', 500_000],
  ['10%', 0.1],
  ['-0.5', -0.5],
  ['1,00', Number.NaN],
  ['many', Number.NaN],
])('reads the limit "%s" as %s', (text, limit) => {
  expect(limitOf(text)).toBe(limit);
});

test('shows the color of a rule in all parts of a formatted text', () => {
  const [red, black] = [{ rgb: '#f00' }, { rgb: '#000' }];
  const body = { dataStream: 'Oak\rWalnut\r\n', textRuns: [{ st: 4, ed: 10, ts: { cl: black, it: 1 } }] };
  const text = { id: 'text', documentStyle: {}, body };
  expect(withRuleStyle(text, { cl: red, bg: black })).toEqual({
    ...text,
    body: {
      ...body,
      textRuns: [
        { st: 0, ed: 4, ts: { cl: red } },
        { st: 4, ed: 10, ts: { cl: red, it: 1 } },
      ],
    },
  });
});

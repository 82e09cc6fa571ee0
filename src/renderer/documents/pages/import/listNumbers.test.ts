import { expect, test } from 'vitest';
import { createListCounter, formatListNumber, type NumberedList, type NumberLevel } from './listNumbers.ts';

const level = (text: string, more: Partial<NumberLevel> = {}): NumberLevel => ({
  start: 1,
  format: 'decimal',
  text,
  restartsBelow: text.split('%').length - 2,
  ...more,
});
const list = (...levels: NumberLevel[]): NumberedList => ({ key: 'contract', levels: new Map(levels.entries()) });
const outline = list(level('%1.'), level('%1.%2'), level('%1.%2.%3'));

test.each([
  ['restarts below a new chapter', outline, [0, 1, 1, 0, 1], ['1.', '1.1', '1.2', '2.', '2.1']],
  ['counts a skipped level as used', outline, [0, 2, 1, 0], ['1.', '1.1.1', '1.2', '2.']],
  ['starts with a deeper level', outline, [1, 0], ['1.1', '2.']],
  [
    'keeps counting the articles of a contract',
    list(level('제%1장'), level('제%2조', { start: 10, restartsBelow: 0 })),
    [0, 1, 1, 0, 1],
    ['제1장', '제10조', '제11조', '제2장', '제12조'],
  ],
  [
    'shows higher levels as digits',
    list(level('Article %1', { format: 'upperRoman' }), level('%1.%2', { usesDigits: true })),
    [0, 0, 1],
    ['Article I', 'Article II', '2.1'],
  ],
])('%s', (_case, numbered, levels, texts) => {
  const counter = createListCounter();
  expect(levels.map((place) => counter.next(numbered, place)?.text)).toEqual(texts);
});

test.each([
  ['lowerRoman', [4, 9, 1994], ['iv', 'ix', 'mcmxciv']],
  ['upperLetter', [1, 26, 28], ['A', 'Z', 'BB']],
  ['ganada', [1, 14], ['가', '하']],
  ['koreanCounting', [10, 12, 21], ['십', '십이', '이십일']],
  ['koreanDigital', [10, 21], ['일영', '이일']],
  ['decimalEnclosedCircle', [1, 20, 60], ['①', '⑳', '60']],
  ['decimalZero', [7, 12], ['07', '12']],
  ['unknown', [0, 3], ['0', '3']],
  // A damaged file must not fill the memory with letters.
  ['lowerLetter', [2_000_000_000], ['2000000000']],
])('writes numbers as %s', (format, numbers, texts) => {
  expect(numbers.map((number) => formatListNumber(number, format))).toEqual(texts);
});

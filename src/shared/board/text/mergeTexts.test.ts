/*
 * Runs `mergeTexts` on a table of cases, each with a name, the common base, the own text, the
 * other person's text and the expected result. No case passes `earlier`, which then equals the
 * base, so no insertion counts as continued typing and the other person's words come first where
 * both wrote.
 */
import { expect, it } from 'vitest';
import { mergeTexts } from './mergeTexts.ts';

// For "sofa", both insert at position 4: " red" and " blue" are joined as " blue red". Numbers are
// compared before the check for contained text, otherwise "12,000" would swallow "2,000".
it.each([
  ['different places', 'a sofa here', 'a red sofa here', 'a sofa over here', 'a red sofa over here'],
  ['the same place', 'sofa', 'sofa red', 'sofa blue', 'sofa blue red'],
  ['the same letter typed by both people', 'sof', 'sofa', 'sofa', 'sofa'],
  ['one letter each', 'sofa', 'sofas', 'sofa!', 'sofa!s'],
  ['an insertion into removed text', 'a big red sofa', 'a sofa', 'a big dark red sofa', 'a big dark red sofa'],
  ['an insertion beside removed text', 'sofa red', 'sofa', 'sofa dark red', 'sofa dark'],
  ['a word that both people replaced', 'a sofa', 'a chair', 'a table', 'a table chair'],
  ['a number that both people changed', '2400 mm', '2450 mm', '2600 mm', '2600 2450 mm'],
  ['a number that both people entered', '', '2400', '2600', '2600 2400'],
  ['a number that contains the other one', '2,400', '2,000', '12,000', '12,000 2,000'],
  ['an amount and its unit', '1,000,000', '1,000,000 won', '1,250,000', '1,250,000 won'],
  ['the width and the depth', '2400x600', '2450x600', '2400x650', '2450x650'],
  [
    'formats',
    'red sofa<br>oak',
    '<b>red</b> sofa<br>oak',
    'red sofa<br>oak &amp; ash',
    '<b>red</b> sofa<br>oak &amp; ash',
  ],
  ['several changes each', 'one two three', '1 two 3', 'one (two) three', '1 (two) 3'],
  ['a word and brackets that two people type around the same word', 'sofa', 'red sofa', '(sofa)', '(red sofa)'],
  [
    'a word that moves to another place',
    'red big sofa oak',
    'red big sofas oak',
    'sofa oaks and ash',
    'sofas oaks and ash',
  ],
  ['text that somebody else has already merged', 'sofa', 'sofa red', 'sofa blue red', 'sofa blue red'],
  ['text that both people removed', 'sofa', '', '', ''],
  ['Hangul', '거실 소파', '거실 가죽 소파', '거실 소파 교체', '거실 가죽 소파 교체'],
])('merges %s', (_, base, mine, theirs, merged) => {
  // The order of the arguments matters: with `mine` and `theirs` swapped, "sofa blue red" would
  // become "sofa red blue".
  expect(mergeTexts(base, mine, theirs)).toBe(merged);
});

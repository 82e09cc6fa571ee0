import { expect, it } from 'vitest';
import { changesOf } from '../../../shared/board/text/mergeTexts.ts';
import { caretAfterChanges } from './replaceHtmlKeepingCaret.ts';

it.each([
  ['before words that somebody else inserts there', false, 'red '.length],
  ['after the own words that redo restores there', true, 'red oak '.length],
])('keeps the caret %s', (_, isOwn, caret) => {
  expect(caretAfterChanges('red '.length, changesOf('red sofa', 'red oak sofa'), isOwn)).toBe(caret);
});

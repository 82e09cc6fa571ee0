/*
 * Checks the choice of an output size by the long edge of the frame, including two cases that give
 * null: an empty frame and an unknown size.
 */
import { expect, test } from 'vitest';
import { pickOutputSizeForFrame } from './outputSize.ts';

const SIZES = ['1K', '2K', '4K'];

test.each([
  ['the nearest by ratio, not by pixels', { width: 1500, height: 900 }, SIZES, '2K'],
  ['the largest for a large document', { width: 3000, height: 6000 }, SIZES, '4K'],
  ['nothing for an empty frame', { width: 0, height: 900 }, SIZES, null],
  ['nothing without a known size', { width: 1500, height: 900 }, ['8K'], null],
])('chooses %s', (_, frame, sizes, expected) => {
  expect(pickOutputSizeForFrame('balanced', sizes, frame)).toBe(expected);
});

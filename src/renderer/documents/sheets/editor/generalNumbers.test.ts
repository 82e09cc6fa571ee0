import { expect, test, vi } from 'vitest';
import { roundToFit } from './generalNumbers.ts';

vi.mock('@univerjs/preset-sheets-core', () => ({}));

test.each([
  [1_250_000 / 1.1, 1_136_363.6],
  [12.5, 12.5],
  [-12.345 * 101_337, -1_251_005],
  [3.3 - 1.1 * 3, 0],
  [0.00001234, 0.00001234],
  [1_234_567_890.5, 1_234_567_890.5],
])('shows %d as %d in a cell for nine characters', (value, shown) => {
  expect(roundToFit(value, (text) => text.length <= 9)).toBe(shown);
});

/*
 * Runs sample addresses through `isAuxiliaryWindowUrl`: a mode has to match in full and under the
 * exact name `mode`, so `library2`, `xmode=library` and a missing address give false.
 */
import { expect, it } from 'vitest';
import { isAuxiliaryWindowUrl } from './auxiliaryWindows.ts';

it.each([
  ['http://app.localhost/index.html?mode=library', true],
  ['http://app.localhost/index.html?a=1&mode=vr-builder#top', true],
  ['http://app.localhost/index.html?mode=library2', false],
  ['http://app.localhost/index.html?mode=main', false],
  ['http://app.localhost/index.html?xmode=library', false],
  [undefined, false],
])('%s is an auxiliary window: %s', (url, expected) => {
  expect(isAuxiliaryWindowUrl(url)).toBe(expected);
});

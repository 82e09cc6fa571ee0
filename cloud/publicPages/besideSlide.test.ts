/*
 * Runs a table of objects against one fixed page and checks whether each counts as lying
 * completely outside it.
 */
import { expect, test } from 'vitest';
import { isBesideSlide } from './besideSlide.ts';

/**
 * The check adds a margin of 40, so an unrotated object below this page has to start past 940; the
 * note at top 990 does.
 */
const PAGE = { left: 0, top: 0, width: 1600, height: 900, scaleX: 1, scaleY: 1 };

test.for<[string, object, boolean]>([
  ['a note below the page', { left: 100, top: 990, width: 400, height: 40 }, true],
  ['a note to the left', { left: -500, top: 100, width: 400, height: 40 }, true],
  ['a table without a stored size to the right', { left: 1700, top: 100 }, true],
  ['an image that hangs over the edge', { left: -500, top: 100, width: 300, height: 300, scaleX: 2, scaleY: 2 }, false],
  ['an image placed by its center', { left: 1700, top: 100, width: 400, height: 90, originX: 'center' }, false],
  ['a text that is rotated onto the page', { left: 100, top: 1000, width: 400, height: 40, angle: -90 }, false],
  ['an object without a position', { width: 10, height: 10 }, false],
])('%s', ([, object, isBeside]) => {
  expect(isBesideSlide(object as Record<string, unknown>, PAGE)).toBe(isBeside);
});

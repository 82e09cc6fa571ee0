import { expect, it } from 'vitest';
import { clampFloatingPanelRect, type ResizeDirection, resizeFloatingPanel } from './floatingRect.ts';

const WINDOW = { width: 1000, height: 700 };
const RECT = { left: 400, top: 200, width: 300, height: 400 };

it.each([
  ['without a place', {}, { left: 12, top: 12, width: 320, height: 560 }],
  [
    'larger than the window',
    { left: 50, top: 50, width: 5000, height: 5000 },
    { left: 12, top: 12, width: 976, height: 676 },
  ],
  ['beyond the edge', { ...RECT, left: 990, top: -40 }, { ...RECT, left: 688, top: 12 }],
])('keeps a panel %s inside the window', (_case, rect, kept) => {
  expect(clampFloatingPanelRect(rect, WINDOW)).toEqual(kept);
});

it.each<[ResizeDirection, x: number, y: number, resized: Partial<typeof RECT>]>([
  ['se', 50, 30, { width: 350, height: 430 }],
  ['nw', -50, -30, { left: 350, top: 170, width: 350, height: 430 }],
  ['w', 900, 0, { left: 440, width: 260 }],
  ['e', 900, 0, { width: 588 }],
  ['n', 0, -900, { top: 12, height: 588 }],
])('moves only the sides of the handle "%s"', (direction, x, y, resized) => {
  expect(resizeFloatingPanel(RECT, { direction, x, y }, WINDOW)).toEqual({ ...RECT, ...resized });
});

import { expect, test } from 'vitest';
import { boundFrameToImage, dragFrame, extendedCanvas, resultPlacement } from './frame.ts';

const frame = { x: 0, y: 0, width: 100, height: 50 };

test.each([
  ['the left edge moves', 'w', 30, 0, null, { x: 30, y: 0, width: 70, height: 50 }],
  ['the left edge stops before the right one', 'w', 150, 0, null, { x: 99, y: 0, width: 1, height: 50 }],
  ['a fixed ratio grows around the middle', 's', 0, 10, 2, { x: -10, y: 0, width: 120, height: 60 }],
  ['a fixed ratio follows the width at a corner', 'nw', -20, 999, 2, { x: -20, y: -10, width: 120, height: 60 }],
  ['the whole frame moves', 'move', 5, -5, 2, { ...frame, x: 5, y: -5 }],
] as const)('%s', (_, handle, dx, dy, ratio, expected) => {
  expect(dragFrame(frame, handle, dx, dy, ratio)).toEqual(expected);
});

test('returns margins in whole pixels that are never negative', () => {
  expect(extendedCanvas(10, 10, { top: -10, right: 2.4, bottom: 0 })).toEqual({
    width: 12,
    height: 10,
    offsetX: 0,
    offsetY: 0,
    hasMargin: true,
    margins: { top: 0, right: 2, bottom: 0, left: 0 },
  });
});

test('crops a frame to the picture, and refuses it if too little is left', () => {
  expect(boundFrameToImage({ x: -20.4, y: 10, width: 200, height: 900 }, 1000, 500)).toEqual({
    x: 0,
    y: 10,
    width: 180,
    height: 490,
  });
  expect(boundFrameToImage({ x: 980, y: 0, width: 200, height: 200 }, 1000, 500)).toBeNull();
});

test('places a result exactly over its source', () => {
  const dimensions = { width: 400, height: 300 };
  expect(resultPlacement({ mode: 'extend', dimensions, margins: { left: 50, top: 20 } }, { x: 10, y: 10 })).toEqual({
    at: { x: -40, y: -10, width: 450, height: 320 },
    ownSize: false,
  });
  const sourceRect = { x: 5, y: 6, width: 100, height: 100 };
  expect(resultPlacement({ mode: 'focus', dimensions, sourceRect })).toEqual({ at: sourceRect, ownSize: true });
  expect(resultPlacement({ mode: 'focus', dimensions })).toBeNull();
});

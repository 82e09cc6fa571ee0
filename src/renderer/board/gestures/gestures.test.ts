import { expect, test } from 'vitest';
import { createFlowStroke, strokeBounds } from '../strokes/flowStrokes.ts';
import { coalescedPointerPoints } from './coalescedPointerPoints.ts';
import { resizedRect } from './resizeRect.ts';

const start = { x: 100, y: 100, width: 200, height: 100 };
const minSize = { width: 40, height: 40 };

test.each([
  ['the bottom right corner', { x: 1, y: 1 }, { x: 50, y: 20 }, {}, { x: 100, y: 100, width: 250, height: 120 }],
  [
    'the left side, while the right one stays',
    { x: -1, y: 0 },
    { x: 50, y: 9 },
    {},
    { x: 150, y: 100, width: 150, height: 100 },
  ],
  [
    'a corner with fixed proportions',
    { x: -1, y: -1 },
    { x: -100, y: 0 },
    { keepProportions: true },
    { x: 0, y: 50, width: 300, height: 150 },
  ],
  [
    'a corner beyond the minimum size',
    { x: 1, y: 1 },
    { x: -900, y: -900 },
    { keepProportions: true },
    { x: 100, y: 100, width: 80, height: 40 },
  ],
  [
    'a side around the center',
    { x: 1, y: 0 },
    { x: 10, y: 0 },
    { aboutCenter: true },
    { x: 90, y: 100, width: 220, height: 100 },
  ],
] as const)('dragging %s', (_case, handle, travel, rules, rect) => {
  expect(resizedRect(start, handle, travel, { minSize, ...rules })).toEqual(rect);
});

test('keeps every pointer position of a fast stroke exactly once', () => {
  const at = (clientX: number) => ({ clientX, clientY: 5 });
  const event = { ...at(3), getCoalescedEvents: () => [at(1), at(1), at(2), at(Number.NaN), at(3)] };
  expect(coalescedPointerPoints({ nativeEvent: event }).map(({ x }) => x)).toEqual([1, 2, 3]);
});

test('keeps the stroke width on the screen at every zoom, and ignores a single point', () => {
  const drawing = {
    id: 's',
    tool: 'highlighter',
    color: '#ff0',
    brushSize: 4,
    zoom: 0.5,
    points: [
      { x: 0, y: 0 },
      { x: 9, y: -4 },
    ],
  } as const;
  const stroke = createFlowStroke(drawing);
  expect(stroke).toMatchObject({ size: 40, opacity: 0.35 });
  expect(stroke && strokeBounds(stroke)).toEqual({ x: 0, y: -4, width: 9, height: 4 });
  expect(
    createFlowStroke({
      ...drawing,
      points: [
        { x: 0, y: 0 },
        { x: Number.NaN, y: 1 },
      ],
    }),
  ).toBeNull();
});

import { expect, test } from 'vitest';
import { applyTo, boxAfter, IDENTITY, moveBy } from '../editor/transformLayer.ts';
import { draggedMatrix, measuresOf } from './transformMath.ts';

const box = { x: 10, y: 10, width: 100, height: 50 };
const drag = (handle: 'se' | 'w' | 'turn', from: [number, number], to: [number, number], keys = {}) => ({
  handle,
  shift: false,
  alt: false,
  ...keys,
  from: { x: from[0], y: from[1] },
  to: { x: to[0], y: to[1] },
  by: { x: to[0] - from[0], y: to[1] - from[1] },
});

test.each([
  ['a corner keeps the ratio', drag('se', [110, 60], [210, 60]), { x: 10, y: 10, width: 200, height: 100 }],
  ['Shift frees it', drag('se', [110, 60], [210, 60], { shift: true }), { x: 10, y: 10, width: 200, height: 50 }],
  ['a side keeps the other one', drag('w', [10, 35], [60, 35]), { x: 60, y: 10, width: 50, height: 50 }],
  [
    'Alt scales about the middle',
    drag('w', [10, 35], [35, 35], { alt: true }),
    { x: 35, y: 10, width: 50, height: 50 },
  ],
])('%s', (_, dragged, expected) => {
  expect(boxAfter(draggedMatrix(box, IDENTITY, dragged), box)).toEqual(expected);
});

test('rotates around the center, in fixed steps with Shift', () => {
  const matrix = draggedMatrix(box, moveBy(5, 0), drag('turn', [65, -20], [140, 30], { shift: true }));
  expect(measuresOf(matrix)).toEqual({ width: 100, height: 100, angle: 90 });
  const middle = applyTo(matrix, { x: 60, y: 35 });
  expect([Math.round(middle.x), Math.round(middle.y)]).toEqual([65, 35]);
});

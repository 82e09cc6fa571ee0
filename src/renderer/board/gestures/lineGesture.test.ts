// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { Point } from '../../../shared/board/model.ts';
import { createShapeNode } from '../../../shared/board/nodes/nodeFactories.ts';
import { growSelection } from '../actions/selectionEdits.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { createCanvas } from '../canvas/canvas.ts';
import { lineEndsOf } from '../nodes/shape/shapeOf.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { newArrow } from '../tools/newNodes.ts';
import type { Gesture } from './gesture.ts';
import { beginLineEnd, drawLineOr } from './lineGesture.ts';
import { placesNode } from './placeGesture.ts';

const press = (shiftKey = false) => new MouseEvent('pointerdown', { shiftKey }) as PointerEvent;

/** A board with a horizontal arrow from (100, 100) to (300, 100) in a frame. */
function openArrow() {
  const frame = {
    id: 'frame',
    type: 'frameNode',
    position: { x: 50, y: 50 },
    style: { width: 900, height: 900 },
    data: {},
  };
  const style = { width: 200, height: 24 };
  const arrow = {
    ...createShapeNode({ id: 'arrow', shape: 'arrow', position: { x: 50, y: 38 }, style }),
    parentId: 'frame',
  };
  const backEnd = createMemoryBackEnd({ boardId: 'board', body: { nodes: [frame, arrow] } });
  const board = createOpenBoard({ boardId: 'board', backEnd });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  canvas.select({ nodes: ['arrow'] });
  const ends = () => {
    const item = canvas.storedScene().items.at(-1);
    const line = item && lineEndsOf(item.node, item);
    return line && [line.from.x, line.from.y, line.to.x, line.to.y];
  };
  return { board, canvas, ends };
}

function drag(gesture: Gesture | null, to: Point, shiftKey = false): void {
  gesture?.move(to, press(shiftKey));
  gesture?.end(press(shiftKey));
}

test.each([
  ['to the pointer', { x: 300, y: 250 }, false, [200, 200, 300, 250]],
  ['exactly horizontally if it is almost horizontal', { x: 100, y: 202 }, false, [200, 200, 100, 200]],
  ['horizontally with Shift', { x: 600, y: 260 }, true, [200, 200, 600, 200]],
  ['diagonally with Shift', { x: 300, y: 120 }, true, [200, 200, 290, 110]],
])('draws an arrow %s', (_, to, shiftKey, expected) => {
  const { canvas, ends } = openArrow();
  const begin = drawLineOr(newArrow, placesNode(newArrow).gesture);
  drag(begin({ canvas, point: { x: 200, y: 200 }, event: press() }), to, shiftKey);
  expect(ends()).toEqual(expected);
});

test.each([
  ['from', { x: 150, y: 300 }, false, [150, 300, 300, 100]],
  ['to', { x: 250, y: 60 }, false, [100, 100, 250, 60]],
  ['to', { x: 290, y: 280 }, true, [100, 100, 285, 285]],
] as const)('moves only the end "%s" of an arrow, and undoes it in one step', (end, to, shiftKey, expected) => {
  const { board, canvas, ends } = openArrow();
  // The pointer doesn't hit the exact end of the line, which must not jump.
  const start = { x: (end === 'to' ? 300 : 100) + 3, y: 102 };
  drag(beginLineEnd(canvas, start, end), { x: to.x + 3, y: to.y + 2 }, shiftKey);
  expect(ends()).toEqual(expected);
  board.undo();
  expect(ends()).toEqual([100, 100, 300, 100]);
});

test('moves the end of an arrow with the keyboard', () => {
  const { canvas, ends } = openArrow();
  growSelection(canvas, { x: 0, y: 10 });
  expect(ends()).toEqual([100, 100, 300, 110]);
});

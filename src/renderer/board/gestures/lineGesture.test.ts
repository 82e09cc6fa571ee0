// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { Point } from '../../../shared/board/model.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { createCanvas } from '../canvas/canvas.ts';
import { lineEndsOf } from '../nodes/shape/shapeOf.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { newArrow } from '../tools/newNodes.ts';
import type { Gesture } from './gesture.ts';
import { drawLineOr } from './lineGesture.ts';
import { placesNode } from './placeGesture.ts';

/**
 * A plain mouse event is enough here, because the gestures under test read only `shiftKey` from
 * it.
 */
const press = (shiftKey = false) => new MouseEvent('pointerdown', { shiftKey }) as PointerEvent;

function openEmpty() {
  const board = createOpenBoard({ boardId: 'board', backEnd: createMemoryBackEnd({ boardId: 'board', body: {} }) });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  // Reads the stored nodes, not the draft, so a line shows up only after the gesture has ended and
  // added it.
  const ends = () => {
    const item = canvas.storedScene().items.at(-1);
    const line = item && lineEndsOf(item.node, item);
    return line && [line.from.x, line.from.y, line.to.x, line.to.y];
  };
  return { canvas, ends };
}

/**
 * The move computes the line and the end only stores it, so Shift must be held during the move to
 * have an effect.
 */
function drag(gesture: Gesture | null, to: Point, shiftKey = false): void {
  gesture?.move(to, press(shiftKey));
  gesture?.end(press(shiftKey));
}

// In the last row the pointer travels by (100, -80), about -39 degrees, which Shift rounds to -45.
// Projected onto that diagonal, the travel is about 127 long, or 90 on each axis, so the line ends
// at (290, 110).
test.each([
  ['to the pointer', { x: 300, y: 250 }, false, [200, 200, 300, 250]],
  ['exactly horizontally if it is almost horizontal', { x: 100, y: 202 }, false, [200, 200, 100, 200]],
  ['horizontally with Shift', { x: 600, y: 260 }, true, [200, 200, 600, 200]],
  ['diagonally with Shift', { x: 300, y: 120 }, true, [200, 200, 290, 110]],
])('draws an arrow %s', (_, to, shiftKey, expected) => {
  const { canvas, ends } = openEmpty();
  const begin = drawLineOr(newArrow, placesNode(newArrow).gesture);
  drag(begin({ canvas, point: { x: 200, y: 200 }, event: press() }), to, shiftKey);
  expect(ends()).toEqual(expected);
});

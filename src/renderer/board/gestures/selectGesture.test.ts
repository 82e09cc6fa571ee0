// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { createCanvas } from '../canvas/canvas.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { beginSelect } from './selectGesture.ts';

/**
 * Uses an in-memory back end and no features, so a test needs only its nodes and can read the
 * results from the canvas state and content.
 */
function openCanvas(nodes: BoardNode[]) {
  const backEnd = createMemoryBackEnd({ boardId: 'board', body: { nodes } });
  const board = createOpenBoard({ boardId: 'board', backEnd });
  return createCanvas({ board, assets: createMemoryAssets(), features: [] });
}

test('selects a frame with a click on its empty part, and adds or removes another one with Shift or Ctrl', () => {
  const nodes = ['left', 'right'].map((id, index) => {
    // The frames cover x 0 to 400 and 600 to 1000, so a click at 500 falls in the gap between
    // them.
    return { id, type: 'frameNode', position: { x: 600 * index, y: 0 }, style: { width: 400, height: 400 }, data: {} };
  });
  const canvas = openCanvas(nodes);
  // Begins and ends the gesture without a move, so `end` handles it as a click. The same event
  // supplies the modifier keys to both steps.
  const click = (x: number, keys: MouseEventInit = {}) => {
    const event = new MouseEvent('pointerdown', keys) as PointerEvent;
    beginSelect({ canvas, point: { x, y: 200 }, event })?.end(event);
    return [...canvas.state.getState().selection.nodes];
  };
  expect(click(200)).toEqual(['left']);
  expect(click(800, { shiftKey: true })).toEqual(['left', 'right']);
  // With Shift, a click in the gap keeps the selection. The last click, without a key, clears it.
  expect(click(500, { shiftKey: true })).toEqual(['left', 'right']);
  expect(click(200, { ctrlKey: true })).toEqual(['right']);
  expect(click(500)).toEqual([]);
});

// Each row gives the selected ids, the keys, the data of the inner frame and its expected x. The
// drag is 50 to the right, so 150 means that the inner frame itself has moved.
test.each([
  ['moves a selected frame', ['frame'], {}, {}, 150],
  ['moves a frame in a selected frame together with it', ['outer'], {}, {}, 100],
  ['draws a selection rectangle in a frame that is not selected', [], {}, {}, 100],
  ['draws a selection rectangle in a locked frame', ['frame'], {}, { locked: true }, 100],
  ['adds to the selection with Shift', ['frame'], { shiftKey: true }, {}, 100],
])('a drag from an empty spot %s', (_, selected, keys, data, x) => {
  const canvas = openCanvas([
    { id: 'outer', type: 'frameNode', position: { x: 0, y: 0 }, style: { width: 900, height: 900 }, data: {} },
    {
      id: 'frame',
      type: 'frameNode',
      parentId: 'outer',
      position: { x: 100, y: 100 },
      style: { width: 400, height: 400 },
      data,
    },
  ]);
  canvas.select({ nodes: selected });
  // A MouseEvent has no `pointerType`, so the gesture follows the mouse path and not the one for
  // fingers.
  const event = new MouseEvent('pointerdown', keys) as PointerEvent;
  const gesture = beginSelect({ canvas, point: { x: 300, y: 300 }, event });
  gesture?.move({ x: 350, y: 300 }, event);
  // Read before `end`, while the draft still exists. A selection rectangle sets `area` in the
  // draft and not `moving`.
  expect(Boolean(canvas.state.getState().draft?.moving)).toBe(x > 100 || selected.includes('outer'));
  gesture?.end(event);
  const [outer, frame] = canvas.content().nodes;
  // A position is relative to the parent. When the outer frame moves from 0 to 50, the inner one
  // goes along and its own x stays 100.
  expect([outer?.position.x, frame?.position.x]).toEqual([selected.includes('outer') ? 50 : 0, x]);
});

// @vitest-environment jsdom
import { expect, test } from 'vitest';
import {
  alignSelection,
  nudgeSelection,
  removeSelection,
  rotateSelection,
  selectAll,
  toggleLock,
} from '../actions/selectionEdits.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { type BoardCanvasCore, createCanvas } from '../canvas/canvas.ts';
import { duplicateSelection } from '../clipboard/copies.ts';
import { hitAt } from '../gestures/hitTest.ts';
import { beginResize } from '../gestures/resizeGesture.ts';
import type { ResizeHandle } from '../gestures/resizeRect.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { strokeBounds } from './flowStrokes.ts';

/** Creates two photos with a mark on the second one and a stroke on the board. */
function open(...selected: string[]) {
  const photo = (id: string, x: number, y: number) => {
    return { id, type: 'referenceNode', position: { x, y }, style: { width: 200, height: 100 }, data: {} };
  };
  const stroke = (id: string, x: number, y: number) => {
    return { id, points: [x, x + 20].map((one) => ({ x: one, y })) };
  };
  const body = {
    nodes: [photo('first', 0, 0), photo('second', 300, 200)],
    flowStrokes: [stroke('mark', 340, 220), stroke('free', 900, 900)],
  };
  const backEnd = createMemoryBackEnd({ boardId: 'board', body });
  const board = createOpenBoard({ boardId: 'board', backEnd });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  // Both strokes are selected even if no photo is, so a test without arguments has to choose its
  // own selection.
  canvas.select({ nodes: selected, strokes: ['mark', 'free'] });
  return canvas;
}

const strokesOf = (canvas: BoardCanvasCore) =>
  canvas.content().flowStrokes.map((stroke) => Object.values(strokeBounds(stroke)));

/**
 * The drag starts at (0, 0), so `x` and `y` are the distance by which the handle moves.
 */
const pull = (handle: ResizeHandle, x: number, y: number) => (canvas: BoardCanvasCore) => {
  const keys = { shiftKey: false, altKey: false, ctrlKey: false, metaKey: false };
  const gesture = beginResize(canvas, { x: 0, y: 0 }, handle);
  gesture?.move({ x, y }, keys);
  gesture?.end(keys);
};

// Each `place` is x, y, width and height of the mark. Aligning moves the second photo from x 300
// to 0, and the mark from 340 to 40. Rotating turns the point (340, 220) around the photo's center
// (400, 250) to (430, 190). Scaling doubles the photo, so the mark's offset of (40, 20) becomes
// (80, 40). Rearranging puts the second photo at (224, 0) without resizing it, and the mark keeps
// its offset.
test.each<[string, string[], (canvas: BoardCanvasCore) => void, number[]]>([
  ['aligned', ['first', 'second'], (canvas) => alignSelection(canvas, 'left'), [40, 220, 20, 0]],
  ['rotated', ['second'], rotateSelection, [430, 190, 0, 20]],
  ['scaled', ['second'], pull({ x: 1, y: 1 }, 200, 100), [380, 240, 40, 0]],
  ['rearranged', ['first', 'second'], pull({ x: 1, y: 0 }, 600, 0), [264, 20, 20, 0]],
])('a mark follows the photo that is %s with it, but a free stroke stays', (_case, selected, change, place) => {
  const canvas = open(...selected);
  const before = canvas.content();
  change(canvas);
  expect(strokesOf(canvas)).toEqual([place, [900, 900, 20, 0]]);
  // A single undo must restore the photos and the mark, so both have to change in the same step.
  canvas.board.undo();
  expect(canvas.content()).toEqual(before);
});

test('locks a mark with its photo, and unlocks both together', () => {
  const canvas = open('second');
  const markAt = () => hitAt(canvas, { x: 350, y: 220 }, null)?.id;
  toggleLock(canvas);
  // A locked mark can't be hit, so the same point now finds the photo below it.
  expect(markAt()).toBe('second');
  selectAll(canvas);
  nudgeSelection(canvas, { x: 10, y: 0 });
  removeSelection(canvas, async () => true);
  // Only the unlocked stroke is gone. The mark was neither moved nor removed with it.
  expect(strokesOf(canvas)).toEqual([[340, 220, 20, 0]]);
  canvas.select({ nodes: ['second'] });
  toggleLock(canvas);
  expect(markAt()).toBe('mark');
  // Only the photo was selected before unlocking, yet the mark moves from 340 to 350.
  nudgeSelection(canvas, { x: 10, y: 0 });
  expect(strokesOf(canvas)).toEqual([[350, 220, 20, 0]]);
});

test('copies a locked photo with its mark, and unlocks only the own mark of each photo', () => {
  const canvas = open();
  canvas.select({ nodes: ['second'], strokes: ['mark'] });
  toggleLock(canvas);
  duplicateSelection(canvas);
  expect(strokesOf(canvas)).toEqual([
    [340, 220, 20, 0],
    [900, 900, 20, 0],
    [364, 244, 20, 0],
  ]);
  // The copies are selected now. If the copied mark still named the original photo in
  // `lockedWith`, it would stay locked and the nudge would leave it at 364.
  toggleLock(canvas);
  nudgeSelection(canvas, { x: 10, y: 0 });
  expect(strokesOf(canvas)).toEqual([
    [340, 220, 20, 0],
    [900, 900, 20, 0],
    [374, 244, 20, 0],
  ]);
});

test('keeps a mark with its locked photo, whatever is selected', () => {
  const canvas = open();
  canvas.select({ nodes: ['second'], strokes: ['mark'] });
  toggleLock(canvas);
  toggleLock(canvas);
  // This locks both again, but the mark stays selected.
  canvas.board.undo();
  // The mark is selected and locked here, so both edits must check the lock and not rely on the
  // selection.
  nudgeSelection(canvas, { x: 10, y: 0 });
  removeSelection(canvas, async () => true);
  expect(strokesOf(canvas)[0]).toEqual([340, 220, 20, 0]);
});

test('locks a stroke that lies on no item, without covering what it surrounds', () => {
  const canvas = open();
  const points = [
    { x: 280, y: 190 },
    { x: 520, y: 310 },
  ];
  canvas.edit([{ type: 'strokes.add', strokes: [{ id: 'outline', points }] }]);
  canvas.select({ strokes: ['outline'] });
  toggleLock(canvas);
  // This point is inside the bounds of the outline but 70 units below its line, so the photo must
  // still be hit.
  expect(hitAt(canvas, { x: 320, y: 280 }, null)?.id).toBe('second');
  // The id comes from the hit because the locked outline is looked up among the nodes below, no
  // longer among the strokes.
  const outline = hitAt(canvas, { x: 280, y: 190 }, null)?.id ?? '';
  nudgeSelection(canvas, { x: 10, y: 0 });
  removeSelection(canvas, async () => true);
  expect(canvas.content().nodes.find(({ id }) => id === outline)?.data.locked).toBe(true);
});

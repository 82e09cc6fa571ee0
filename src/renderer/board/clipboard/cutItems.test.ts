// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { createCanvas } from '../canvas/canvas.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard, type OpenBoard } from '../store/openBoard.ts';
import { type BoardClip, clipSelection } from './boardClip.ts';
import { cutItems, forgetCut, idsOnlyOnClipboard, returnCutItems, untilCut } from './cutItems.ts';

const node = (id: string, more: Partial<BoardNode> = {}): BoardNode => ({
  id,
  type: 'textNode',
  position: { x: 0, y: 0 },
  data: {},
  ...more,
});

/**
 * Builds a board with two nodes, an arrow between them and a stroke, plus a handmade clip that
 * holds the node `cut` and the stroke. Each call creates a new board, but the last cut is module
 * state in cutItems.ts, so it outlives a test until another cut or `forgetCut` replaces it.
 */
function open() {
  const edges = [{ id: 'arrow', source: 'cut', target: 'other' }];
  const flowStrokes = [{ id: 'mark', points: [{ x: 0, y: 0 }] }];
  const body = { nodes: [node('cut'), node('other')], edges, flowStrokes };
  const board = createOpenBoard({ boardId: 'board', backEnd: createMemoryBackEnd({ boardId: 'board', body }) });
  // Reads the store anew on each call and sorts the ids, so that results can be compared with
  // `ALL` whatever order the items come back in.
  const ids = () => {
    const { nodes, edges: arrows, flowStrokes: strokes } = board.store.getState().content;
    return [...nodes, ...arrows, ...strokes].map(({ id }) => id).sort();
  };
  // The arrow is not in the clip, because its other end stays on the board. It still vanishes with
  // its node, which is why the tests expect only `other` after a cut. The cast is needed because
  // the clip has only some of its fields.
  const clip = { boardId: 'board', nodes: [node('cut')], edges: [], strokes: flowStrokes } as unknown as BoardClip;
  return { board, clip, ids };
}

const ALL = ['arrow', 'cut', 'mark', 'other'];

// The third value is the result of `returnCutItems`: true if the items are back, null if there is
// nothing to return, false if only the clipboard still has them.
test.each<[string, (board: OpenBoard) => void, boolean | null]>([
  ['the paste is refused', () => {}, true],
  ['the cut was undone before', (board) => board.undo(), null],
  ['another paste had worked', forgetCut, null],
  ['the board was closed, so that it would not be saved', (board) => board.close(), false],
])('returns cut items to their board if %s: %s', async (_case, change, isReturned) => {
  const { board, clip, ids } = open();
  await cutItems(board, clip);
  expect(ids()).toEqual(['other']);
  change(board);
  // Taken after the change, because null covers two different boards: after the undo all four
  // items are back already, after `forgetCut` only `other` is left. In both cases the call must
  // change nothing.
  const left = ids();
  expect(returnCutItems(clip)).toBe(isReturned);
  expect(ids()).toEqual(isReturned ? ALL : left);
});

test('removes the items only after the images of others were copied, and lets a paste wait for it', async () => {
  const { board, clip, ids } = open();
  const files = Promise.withResolvers<void>();
  void cutItems(board, clip, () => files.promise);
  // `untilCut` returns the promise of the latest cut at the time of the call, so it has to come
  // after `cutItems`. The ids are read only once that cut has settled.
  const paste = untilCut().then(ids);
  // Lets all queued promise callbacks run first. A removal that did not wait for the files would
  // have happened by then.
  await new Promise(setImmediate);
  expect(ids()).toEqual(ALL);
  files.resolve();
  expect(await paste).toEqual(['other']);
});

test('keeps the items on the board if the images of others could not be copied', async () => {
  const { board, clip, ids } = open();
  await expect(cutItems(board, clip, () => Promise.reject(new Error('offline')))).rejects.toThrow('offline');
  // This resolves although the cut failed, because the promise for pastes swallows the error. A
  // failed cut must not block later pastes.
  await untilCut();
  expect(ids()).toEqual(ALL);
});

test('a pasted node keeps its id only if neither board has it', async () => {
  const { board, clip } = open();
  await cutItems(board, clip);
  expect(idsOnlyOnClipboard(board)).toContain('cut');
  // The second board has a node `cut` of its own. Keeping the id there would give two nodes the
  // same id.
  expect(idsOnlyOnClipboard(open().board)).not.toContain('cut');
  // The cut is still remembered after this undo, but the id is on the source board again and is
  // therefore subtracted.
  board.undo();
  expect(idsOnlyOnClipboard(board)).not.toContain('cut');
});

test('cuts a frame without the placeholder of an AI job, because its result would be lost', async () => {
  const inFrame = { parentId: 'frame' };
  const nodes = [node('frame', { type: 'frameNode' }), node('inside', inFrame)];
  // Only the ghost is left out of the clip. The locked node is cut along with its frame.
  nodes.push(
    node('waiting', { ...inFrame, data: { isGhost: true } }),
    node('fixed', { ...inFrame, data: { locked: true } }),
  );
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: { nodes } }) });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  canvas.select({ nodes: ['frame'] });
  const clip = clipSelection(canvas);
  expect(clip?.nodes.map(({ id }) => id)).toEqual(['frame', 'inside', 'fixed']);
  if (clip) await cutItems(board, clip);
  // The ghost stays behind without a parent, since its frame is gone from the board.
  expect(canvas.content().nodes.map(({ id, parentId }) => [id, parentId])).toEqual([['waiting', undefined]]);
  expect(clip && returnCutItems(clip)).toBe(true);
  expect(canvas.content().nodes.map(({ id }) => id)).toEqual(expect.arrayContaining(['frame', 'inside', 'fixed']));
});

test('copies items at their stored position while another user drags them', () => {
  const { board } = open();
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  // The drag shows the node at x 300, while the store still has x 0. The copy has to use the
  // stored value.
  const dragged = { nodeId: 'cut', x: 300, y: 0, baseX: 0, baseY: 0 };
  canvas.setParticipants([{ sessionId: 'jun', drag: { sequence: 1, released: false, nodes: [dragged] } }]);
  canvas.select({ nodes: ['cut'] });
  expect(clipSelection(canvas)?.nodes).toMatchObject([{ id: 'cut', position: { x: 0, y: 0 } }]);
});

// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { createCanvas } from '../canvas/canvas.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard, type OpenBoard } from '../store/openBoard.ts';
import { type BoardClip, clipSelection } from './boardClip.ts';
import {
  cutItems,
  forgetCut,
  isCutFromClosedBoard,
  nodeIdsOnlyOnClipboard,
  returnCutItems,
  untilCut,
} from './cutItems.ts';
import { cancelAddition, startAddition } from './pendingAdditions.ts';

const node = (id: string, more: Partial<BoardNode> = {}): BoardNode => ({
  id,
  type: 'textNode',
  position: { x: 0, y: 0 },
  data: {},
  ...more,
});

function open() {
  const edges = [{ id: 'arrow', source: 'cut', target: 'other' }];
  const flowStrokes = [{ id: 'mark', points: [{ x: 0, y: 0 }] }];
  const body = { nodes: [node('cut'), node('other')], edges, flowStrokes };
  const board = createOpenBoard({ boardId: 'board', backEnd: createMemoryBackEnd({ boardId: 'board', body }) });
  const ids = () => {
    const { nodes, edges: arrows, flowStrokes: strokes } = board.store.getState().content;
    return [...nodes, ...arrows, ...strokes].map(({ id }) => id).sort();
  };
  const clip = { boardId: 'board', nodes: [node('cut')], edges: [], strokes: flowStrokes } as unknown as BoardClip;
  return { board, clip, ids };
}

const ALL = ['arrow', 'cut', 'mark', 'other'];

test.each<[string, (board: OpenBoard) => void, boolean, boolean?]>([
  ['the paste is refused', () => {}, true],
  ['the cut was undone before', (board) => board.undo(), false],
  ['another paste had worked', forgetCut, false],
  ['the board was closed, so that it would not be saved', (board) => board.close(), false, true],
])('returns cut items to their board if %s: %s', async (_case, change, isReturned, isLost = false) => {
  const { board, clip, ids } = open();
  await cutItems(board, clip);
  expect(ids()).toEqual(['other']);
  change(board);
  const left = ids();
  expect(isCutFromClosedBoard(clip)).toBe(isLost);
  expect(returnCutItems(clip)).toBe(isReturned);
  expect(ids()).toEqual(isReturned ? ALL : left);
});

test('returns cut items although their frame and a connected item were deleted since', async () => {
  const { board, clip, ids } = open();
  const frame = node('frame', { type: 'frameNode', position: { x: 100, y: 50 } });
  const patches = [{ id: 'cut', set: { parentId: 'frame', position: { x: 10, y: 20 } } }];
  board.edit([
    { type: 'nodes.add', nodes: [frame] },
    { type: 'nodes.patch', patches },
  ]);
  await cutItems(board, clip);
  board.edit([{ type: 'nodes.remove', ids: ['frame', 'other'] }]);
  expect(returnCutItems(clip)).toBe(true);
  expect(ids()).toEqual(['cut', 'mark']);
  expect(board.store.getState().content.nodes).toMatchObject([{ id: 'cut', position: { x: 110, y: 70 } }]);
});

test('lets undo cancel a newer addition first after a slow cut', async () => {
  const { board, clip, ids } = open();
  const files = Promise.withResolvers<void>();
  const cut = cutItems(board, clip, () => files.promise);
  const newer = startAddition(board);
  files.resolve();
  await cut;
  expect([cancelAddition(board), newer.isCanceled(), ids()]).toEqual([true, true, ['other']]);
});

const patch = (board: OpenBoard, id: string) =>
  board.edit([{ type: 'nodes.patch', patches: [{ id, set: { data: { textHtml: 'new' } } }] }]);

test.each<[string, (board: OpenBoard, clip: BoardClip) => unknown, string[], string | null]>([
  ['nothing else happens', () => {}, ['other'], null],
  ['another item changes', (board) => patch(board, 'other'), ['other'], null],
  ['the keys are pressed again', pressAgain, ['other'], null],
  ['an item changes, because the clipboard lacks the change', (board) => patch(board, 'cut'), ALL, 'board_cut_changed'],
  [
    'an item changes and is cut again',
    (board, clip) => patch(board, 'cut') && pressAgain(board, clip),
    ['other'],
    null,
  ],
  ['something else is copied', () => dispatchEvent(new Event('copy')), ALL, 'board_cut_replaced'],
  ['it is undone', (board) => cancelAddition(board), ALL, null],
  ['the board becomes read-only', (board) => board.setAccess('read-only'), ALL, 'board_read_only'],
])('handles a slow cut if %s', async (_case, change, left, code) => {
  const { board, clip, ids } = open();
  const files = Promise.withResolvers<void>();
  const cut = cutItems(board, clip, () => files.promise).then(
    () => null,
    (error: Error) => error.message,
  );
  change(board, clip);
  let isPasting = false;
  const paste = untilCut().then(() => {
    isPasting = true;
  });
  await new Promise(setImmediate);
  expect([ids(), isPasting]).toEqual([ALL, false]);
  files.resolve();
  expect(await cut).toBe(code);
  await paste;
  expect(ids()).toEqual(left);
});

function pressAgain(board: OpenBoard, clip: BoardClip): void {
  dispatchEvent(new Event('cut'));
  void cutItems(board, clip);
}

test('cuts the items of a copied board, which have the same ids, during a slow cut', async () => {
  const [source, copy] = [open(), open()];
  const files = Promise.withResolvers<void>();
  const first = cutItems(source.board, source.clip, () => files.promise);
  await cutItems(copy.board, copy.clip);
  files.resolve();
  await first;
  expect([source.ids(), copy.ids()]).toEqual([['other'], ['other']]);
});

test('a pasted node keeps its id only if neither board has it', async () => {
  const { board, clip } = open();
  await cutItems(board, clip);
  expect([nodeIdsOnlyOnClipboard(board), nodeIdsOnlyOnClipboard(open().board)]).toEqual([new Set(['cut']), new Set()]);
  board.undo();
  expect(nodeIdsOnlyOnClipboard(board)).toEqual(new Set());
});

test('cuts a frame without the placeholder of an AI job, because its result would be lost', async () => {
  const inFrame = { parentId: 'frame' };
  const nodes = [node('frame', { type: 'frameNode' }), node('inside', inFrame)];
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
  expect(canvas.content().nodes.map(({ id, parentId }) => [id, parentId])).toEqual([['waiting', undefined]]);
  expect(clip && returnCutItems(clip)).toBe(true);
  expect(canvas.content().nodes.map(({ id }) => id)).toEqual(expect.arrayContaining(['frame', 'inside', 'fixed']));
});

test.each([
  [
    'a locked frame with its content, but keeps both',
    ['locked', 'inside'],
    ['free', 'locked', 'inside', 'onFree', 'onLocked'],
  ],
  ['a frame with a locked frame in it, and removes both', ['free', 'locked', 'inside'], []],
])('copies %s on a cut', async (_case, copied, left) => {
  const style = { width: 200, height: 200 };
  const nodes = [
    node('free', { type: 'frameNode', style: { width: 800, height: 400 } }),
    node('locked', { type: 'frameNode', style, parentId: 'free', data: { locked: true } }),
    node('inside', { parentId: 'locked' }),
  ];
  const strokeAt = (id: string, x: number) => ({
    id,
    points: [
      { x, y: 50 },
      { x: x + 50, y: 90 },
    ],
  });
  const body = { nodes, flowStrokes: [strokeAt('onFree', 500), strokeAt('onLocked', 50)] };
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body }) });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  canvas.select({ nodes: copied.slice(0, 1) });
  const clip = clipSelection(canvas) as BoardClip;
  expect(clip.nodes.map(({ id }) => id)).toEqual(copied);
  expect(clip.strokes.map(({ id }) => id)).toContain('onLocked');
  await cutItems(board, clip);
  const { nodes: others, flowStrokes } = canvas.content();
  expect([...others, ...flowStrokes].map(({ id }) => id)).toEqual(left);
});

test('copies items at their stored position while another user drags them', () => {
  const { board } = open();
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  const dragged = { nodeId: 'cut', x: 300, y: 0, baseX: 0, baseY: 0 };
  canvas.setParticipants([{ sessionId: 'jun', drag: { sequence: 1, released: false, nodes: [dragged] } }]);
  canvas.select({ nodes: ['cut'] });
  expect(clipSelection(canvas)?.nodes).toMatchObject([{ id: 'cut', position: { x: 0, y: 0 } }]);
});

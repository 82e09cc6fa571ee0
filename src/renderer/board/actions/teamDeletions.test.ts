// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { InvokeMain } from '../../bridge/index.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { createCanvas } from '../canvas/canvas.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { removeSelection } from './selectionEdits.ts';
import { canDeleteNodes } from './teamDeletions.ts';

// Checks that a deletion shows at once and is taken back only when a team board's server refuses
// it. The first test plays through the answers, including a failed request, which leaves the items
// deleted, and a board without a team, where a refusal has no effect. The second covers a frame
// with content and the undo history afterwards.
test.for([
  ['teamboard_1', 'kept', { success: true, allowed: false }],
  ['teamboard_1', 'deleted', { success: true, allowed: true }],
  ['teamboard_1', 'deleted', { success: false, error: 'network_unavailable' }],
  ['board_1', 'deleted', { success: true, allowed: false }],
] as const)('on %s, items are %s after the answer %j', async ([boardId, outcome, answer]) => {
  const textNode = (id: string) => ({ id, type: 'textNode', position: { x: 0, y: 0 }, data: {} });
  const nodes = ['wall', 'floor', 'of a colleague'].map(textNode);
  const body = { nodes, edges: [{ id: 'arrow', source: 'wall', target: 'floor' }] };
  const board = createOpenBoard({ boardId, backEnd: createMemoryBackEnd({ boardId, body }) });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  const ids = () => [...canvas.content().nodes, ...canvas.content().edges].map(({ id }) => id).sort();

  // The answer is held back, so that the board can be examined and edited while the check is still
  // pending.
  const answered = Promise.withResolvers<unknown>();
  const invoke = (() => answered.promise) as unknown as InvokeMain;
  canvas.select({ nodes: ['wall'] });
  removeSelection(canvas, (id, nodeIds) => canDeleteNodes(id, nodeIds, invoke));
  // Only the wall was selected, but the arrow attached to it must go as well.
  expect(ids(), 'at once').toEqual(['floor', 'of a colleague']);
  // This edit falls between the deletion and its reversal. The reversal looks for its own merge
  // key, so the colleague's item must stay deleted even when the wall returns.
  board.edit([{ type: 'nodes.remove', ids: ['of a colleague'] }], 'none');
  answered.resolve(answer);
  // An immediate runs after the pending promise callbacks, so the answer has been handled by then.
  await new Promise(setImmediate);
  expect(ids()).toEqual(outcome === 'kept' ? ['arrow', 'floor', 'wall'] : ['floor']);
});

test('undo does not delete returned items again, and frames keep their content', async () => {
  const frame = { id: 'frame', type: 'frameNode', position: { x: 100, y: 50 }, data: {} };
  const inside = { id: 'inside', type: 'textNode', parentId: 'frame', position: { x: 10, y: 20 }, data: {} };
  const boardId = 'teamboard_1';
  const board = createOpenBoard({
    boardId,
    backEnd: createMemoryBackEnd({ boardId, body: { nodes: [frame, inside], edges: [] } }),
  });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  canvas.select({ nodes: ['frame'] });
  removeSelection(canvas, async () => false);
  // The item leaves the frame without moving on the board: 100 + 10 = 110 and 50 + 20 = 70.
  expect(canvas.content().nodes).toMatchObject([{ id: 'inside', position: { x: 110, y: 70 } }]);
  await new Promise(setImmediate);
  const returned = canvas.content().nodes;
  expect(returned).toContainEqual(expect.objectContaining({ id: 'frame', position: { x: 100, y: 50 } }));
  expect(returned).toContainEqual(expect.objectContaining({ parentId: 'frame', position: { x: 10, y: 20 } }));
  // The refusal has already undone the deletion, so a further undo must find nothing that changes
  // the nodes.
  board.undo();
  expect(canvas.content().nodes).toEqual(returned);
});

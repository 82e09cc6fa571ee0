/*
 * Checks on a board in memory that Undo respects an unrelated edit made between two parts of one
 * addition.
 */
import { expect, test } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { cancelAddition, startAddition } from './pendingAdditions.ts';

const photo = (id: string): BoardNode => ({ id, type: 'referenceNode', position: { x: 0, y: 0 }, data: {} });

test('undo reverts an edit that was made during an addition, although the next part has started since', () => {
  const board = createOpenBoard({ boardId: 'board', backEnd: createMemoryBackEnd({ boardId: 'board', body: null }) });
  const ids = () => board.store.getState().content.nodes.map(({ id }) => id);
  const pages = startAddition(board);
  board.edit([{ type: 'nodes.add', nodes: [photo('page 1')] }], pages.undo);
  board.edit([{ type: 'nodes.add', nodes: [photo('later')] }]);
  // This part takes over `before` from the first one. The step of "later" is neither that nor one
  // with this merge key, so nothing can be canceled until it is undone.
  startAddition(board, { merge: pages.merge });
  expect(cancelAddition(board)).toBe(false);
  board.undo();
  expect(ids()).toEqual(['page 1']);
  expect(cancelAddition(board)).toBe(true);
  expect(ids()).toEqual([]);
});

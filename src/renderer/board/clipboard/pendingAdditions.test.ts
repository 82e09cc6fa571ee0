import { expect, test } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { cancelAddition, resumeAddition, startAddition } from './pendingAdditions.ts';

const photo = (id: string): BoardNode => ({ id, type: 'referenceNode', position: { x: 0, y: 0 }, data: {} });

test('redo brings back what was undone during an addition, but nothing from before', () => {
  const board = createOpenBoard({ boardId: 'board', backEnd: createMemoryBackEnd({ boardId: 'board', body: null }) });
  const canRedo = () => board.store.getState().canRedo;
  const addAndUndo = () => {
    board.edit([{ type: 'nodes.add', nodes: [photo('sofa')] }]);
    board.undo();
  };
  addAndUndo();
  const pages = startAddition(board);
  expect(canRedo()).toBe(false);
  addAndUndo();
  startAddition(board, { merge: pages.merge });
  expect(canRedo()).toBe(true);
});

test('undo reverts an edit that was made during an addition, although the next part has started since', () => {
  const board = createOpenBoard({ boardId: 'board', backEnd: createMemoryBackEnd({ boardId: 'board', body: null }) });
  const ids = () => board.store.getState().content.nodes.map(({ id }) => id);
  const pages = startAddition(board);
  board.edit([{ type: 'nodes.add', nodes: [photo('page 1')] }], pages.undo);
  board.edit([{ type: 'nodes.add', nodes: [photo('later')] }]);
  startAddition(board, { merge: pages.merge });
  expect(cancelAddition(board)).toBe(false);
  board.undo();
  expect(ids()).toEqual(['page 1']);
  expect(cancelAddition(board)).toBe(true);
  expect(ids()).toEqual([]);
});

test('redo continues all additions that were canceled one after the other', () => {
  const board = createOpenBoard({ boardId: 'board', backEnd: createMemoryBackEnd({ boardId: 'board', body: null }) });
  const ids = () => board.store.getState().content.nodes.map(({ id }) => id);
  const importPhotos = (name: string) => {
    const add = (part: number, { undo } = addition) =>
      board.edit([{ type: 'nodes.add', nodes: [photo(`${name} ${part}`)] }], undo);
    const onRedo = () => void add(3, startAddition(board, { keepsRedo: true }));
    const addition = startAddition(board, { onRedo });
    return { ...addition, add };
  };
  const [hall, kitchen, bath] = [importPhotos('hall'), importPhotos('kitchen'), importPhotos('bath')];
  kitchen.add(1);
  cancelAddition(board);
  cancelAddition(board);
  expect(ids()).toEqual([]);
  hall.add(1);
  for (const { add, undoLatePart, finish } of [kitchen, bath]) {
    add(2);
    undoLatePart();
    finish();
  }
  expect(ids()).toEqual(['hall 1']);
  while (resumeAddition(board));
  expect(ids().toSorted()).toEqual(['bath 2', 'bath 3', 'hall 1', 'kitchen 1', 'kitchen 2', 'kitchen 3']);
});

import { expect, test } from 'vitest';
import { changesCanvas } from '../../../shared/board/editing/history.ts';
import { createMemoryBackEnd } from '../../board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../board/store/openBoard.ts';
import { isToastShown } from '../../ui/index.ts';
import { stepPlanHistory } from './planHistory.ts';

test('undo on the schedule page only reverts changes of the schedule', () => {
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: {} }) });
  const note = { id: 'note', type: 'textNode', position: { x: 0, y: 0 }, data: {} };
  const before = board.store.getState().content.planning;
  board.edit([{ type: 'nodes.add', nodes: [note] }]);
  expect(board.store.getState()).toMatchObject({ canUndo: true, canUndoPlanning: false });
  board.edit([{ type: 'planning.set', planning: { tasks: [{ id: 'task' }] } }]);
  board.edit([{ type: 'nodes.add', nodes: [{ ...note, id: 'result of an AI tool' }] }], { keepsRedo: true });

  stepPlanHistory(board, 'undo');
  expect(board.store.getState().content.planning).toEqual(before);
  stepPlanHistory(board, 'undo');
  expect(board.store.getState().content.nodes).toHaveLength(2);
});

test('undo on the board leaves the schedule as it is', () => {
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: {} }) });
  const note = { id: 'note', type: 'textNode', position: { x: 0, y: 0 }, data: {} };
  board.edit([{ type: 'nodes.add', nodes: [note] }]);
  board.edit([{ type: 'planning.set', planning: { tasks: [{ id: 'task' }] } }]);
  const { planning } = board.store.getState().content;

  board.undo(changesCanvas);
  expect(board.store.getState()).toMatchObject({
    content: { nodes: [], planning },
    canUndo: false,
    canUndoPlanning: true,
  });
});

test('says why undo keeps a name that somebody else has changed since', () => {
  const backEnd = createMemoryBackEnd({ boardId: 'b', body: {} });
  const board = createOpenBoard({ boardId: 'b', backEnd });
  const planOf = (text: string) => ({ ganttTasks: [{ id: 'task', text }] });
  board.edit([{ type: 'planning.set', planning: planOf('Tiles') }]);
  board.edit([{ type: 'planning.set', planning: planOf('Floor tiles') }]);
  backEnd.adopt({ ...board.store.getState().content, planning: planOf('Wall tiles') });

  stepPlanHistory(board, 'undo');
  expect(board.store.getState().content.planning).toMatchObject(planOf('Wall tiles'));
  expect(isToastShown('canvas:notices.changedSince')).toBe(true);
});

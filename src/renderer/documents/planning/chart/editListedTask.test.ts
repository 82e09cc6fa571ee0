import { expect, test } from 'vitest';
import { changeStoredPlanning, normalizeBoardPlanning } from '../../../../shared/pages/planning/boardPlanning.ts';
import { createQuickTask } from '../../../../shared/pages/planning/planningTask.ts';
import { deleteTask } from '../../../../shared/pages/planning/taskEdits.ts';
import { applyTaskEdit } from '../../../../shared/pages/planning/taskTree.ts';
import { createMemoryBackEnd } from '../../../board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../../board/store/openBoard.ts';
import type { ChangePlanning } from '../usePlanning.ts';
import { editListedTask } from './editListedTask.ts';

test('undo brings back what the user typed in a task that somebody else has deleted meanwhile', () => {
  const tasks = ['Walls', 'Tiles', 'Paint'].map((text) =>
    createQuickTask({ text, start: new Date(2027, 2, 5), days: 2 }),
  );
  const body = { planning: { ganttTasks: tasks } } as never;
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body }) });
  const change: ChangePlanning = (update, undo) => {
    const { planning } = board.store.getState().content;
    return board.edit([{ type: 'planning.set', planning: changeStoredPlanning(planning, update) }], undo).ok;
  };
  const listed = () =>
    normalizeBoardPlanning(board.store.getState().content.planning).ganttTasks.map(
      ({ text, assignee }) => text + assignee,
    );
  const taskId = tasks[1]?.id ?? '';
  change(deleteTask(taskId), 'none');

  expect(editListedTask(change, { tasks, taskId, update: applyTaskEdit(taskId, { assignee: ': Kim' }, 0) })).toBe(
    false,
  );
  expect(listed()).toEqual(['Walls', 'Paint']);
  board.undo();
  expect(listed()).toEqual(['Walls', 'Tiles: Kim', 'Paint']);
});

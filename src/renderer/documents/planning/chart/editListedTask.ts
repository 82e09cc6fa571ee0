import type { PlanningUpdate } from '../../../../shared/pages/planning/boardPlanning.ts';
import type { PlanningTask } from '../../../../shared/pages/planning/planningTask.ts';
import { deleteTask } from '../../../../shared/pages/planning/taskEdits.ts';
import type { ChangePlanning } from '../usePlanning.ts';

interface ListedEdit {
  /** The tasks that were shown while the user was typing. */
  tasks: readonly PlanningTask[];
  taskId: string;
  update: PlanningUpdate;
}

/**
 * Edits a task. Returns false if somebody else has deleted it while the user was typing. It stays deleted then, but undo brings
 * it back with the edit. Otherwise, nobody could restore what was typed.
 */
export function editListedTask(change: ChangePlanning, { tasks, taskId, update }: ListedEdit): boolean {
  let isDeleted = false;
  change((plan) => {
    isDeleted = !plan.ganttTasks.some(({ id }) => id === taskId);
    return isDeleted ? plan : update(plan);
  });
  const place = tasks.findIndex(({ id }) => id === taskId);
  const task = tasks[place];
  if (!isDeleted || !task) return true;
  change((plan) => update({ ...plan, ganttTasks: plan.ganttTasks.toSpliced(place, 0, task) }), 'none');
  change(deleteTask(taskId));
  return false;
}

/** The edits that users can make to tasks. */
import type { PlanningUpdate } from './boardPlanning.ts';
import type { PlanningTask, PlanningTaskForm, PlanningTaskType } from './planningTask.ts';
import { rescheduleTask, taskDays, withDays } from './taskSchedule.ts';
import { applyTaskEdit, insertPlanningTask, mergeEditedTask, moveTaskSubtree, subtreeOf } from './taskTree.ts';

export interface TaskEdit extends PlanningTaskForm {
  color: string;
  progress: number;
  status: string;
}

export function moveTask(taskId: string, wanted: { start?: string; days?: number }): PlanningUpdate {
  return (planning) => ({ ...planning, ganttTasks: rescheduleTask(planning.ganttTasks, taskId, wanted) });
}

/** Also removes all tasks below it. */
export function deleteTask(taskId: string): PlanningUpdate {
  return (planning) => {
    const deletedIds = new Set(subtreeOf(planning.ganttTasks, taskId).map(({ id }) => id));
    return { ...planning, ganttTasks: planning.ganttTasks.filter(({ id }) => !deletedIds.has(id)) };
  };
}

/** Moves the task into the group of the task before it, as the last one. */
export function indentTask(taskId: string): PlanningUpdate {
  return (planning) => {
    const [previous] = neighborsOf(planning.ganttTasks, taskId);
    if (!previous || previous.type === 'milestone') return planning;
    return applyTaskEdit(taskId, {}, previous.id)(planning);
  };
}

export function outdentTask(taskId: string): PlanningUpdate {
  return (planning) => {
    const task = planning.ganttTasks.find(({ id }) => id === taskId);
    const parent = planning.ganttTasks.find(({ id }) => id === task?.parent);
    if (!parent) return planning;
    // Place the task directly after the group that it leaves.
    return {
      ...planning,
      ganttTasks: moveTaskSubtree(planning.ganttTasks, taskId, parent.id, 'after', parent.parent).tasks,
    };
  };
}

/** Swaps the task with the one above or below it in the same group. */
export function shiftTaskRow(taskId: string, direction: 'up' | 'down'): PlanningUpdate {
  return (planning) => {
    const [previous, next] = neighborsOf(planning.ganttTasks, taskId);
    const target = direction === 'up' ? previous : next;
    if (!target) return planning;
    const position = direction === 'up' ? 'before' : 'after';
    return { ...planning, ganttTasks: moveTaskSubtree(planning.ganttTasks, taskId, target.id, position).tasks };
  };
}

export function neighborsOf(
  tasks: readonly PlanningTask[],
  taskId: string,
): [previous: PlanningTask | undefined, next: PlanningTask | undefined] {
  const ids = new Set(tasks.map(({ id }) => id));
  const groupOf = ({ parent }: PlanningTask) => (ids.has(String(parent)) ? parent : 0);
  const task = tasks.find(({ id }) => id === taskId);
  const siblings = task ? tasks.filter((other) => groupOf(other) === groupOf(task)) : [];
  const place = siblings.findIndex(({ id }) => id === taskId);
  return [siblings[place - 1], siblings[place + 1]];
}

/** Adds a new task from its form. */
export function addEditedTask(form: TaskEdit, task: PlanningTask): PlanningUpdate {
  return (planning) => saveTask(form, task)(insertPlanningTask(task, form.parent)(planning));
}

/**
 * Applies the form of an existing task. `before` is the task when the form was opened. Changes that others have made
 * since are kept.
 */
export function saveTask(form: TaskEdit, before: PlanningTask): PlanningUpdate {
  return (planning) => {
    const type: PlanningTaskType = form.milestone ? 'milestone' : before.type === 'milestone' ? 'task' : before.type;
    const days = form.milestone ? 1 : form.duration;
    const current = taskDays(before);
    const isMoved = current.start !== form.startKey || current.days !== days;
    const { assignee, description, color, progress, status } = form;
    const texts = { text: form.text.trim(), assignee: assignee.trim(), description };
    // The type has to be set before the days, because a milestone always has one day.
    const fields = { ...before, ...texts, color, progress, status, type };
    const edited = isMoved ? withDays(fields, form.startKey, days) : fields;
    const ganttTasks = mergeEditedTask(planning.ganttTasks, edited, before);
    const parent = form.parent === String(before.parent) ? parentOf(ganttTasks, before) : form.parent;
    return applyTaskEdit(before.id, type === before.type ? {} : { type }, parent)({ ...planning, ganttTasks });
  };
}

function parentOf(tasks: readonly PlanningTask[], { id, parent }: PlanningTask): string | 0 {
  return tasks.find((task) => task.id === id)?.parent ?? parent;
}

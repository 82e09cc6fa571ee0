/** The edits that users can make to tasks. Each one also updates groups and successors. */
import type { PlanningUpdate } from './boardPlanning.ts';
import { createLink, idsMovedBy, linkRefusal, type PlanningLink, possibleLinks } from './planningLinks.ts';
import type { PlanningTask, PlanningTaskForm, PlanningTaskType } from './planningTask.ts';
import { pullFollowers, rescheduleDependents, rescheduleTask, taskDays, withDays } from './taskSchedule.ts';
import { applyTaskEdit, insertPlanningTask, mergeEditedTask, moveTaskSubtree, subtreeOf } from './taskTree.ts';

export interface TaskEdit extends PlanningTaskForm {
  color: string;
  progress: number;
  status: string;
  /** The ids of the tasks that have to end first. */
  predecessors: readonly string[];
  /** The predecessors when the form was opened. */
  earlierPredecessors: readonly string[];
}

export function addTask(task: PlanningTask, parentId: string | 0 = 0): PlanningUpdate {
  return withUpdatedSchedule(insertPlanningTask(task, parentId));
}

export function moveTask(taskId: string, wanted: { start?: string; days?: number }): PlanningUpdate {
  return (planning) => ({
    ...planning,
    ganttTasks: rescheduleTask(planning.ganttTasks, planning.ganttLinks, taskId, wanted),
  });
}

/**
 * Also removes all tasks below it. The tasks before and after it are linked, so that a delay still moves everything behind
 * it.
 */
export function deleteTask(taskId: string): PlanningUpdate {
  return withUpdatedSchedule((planning) => {
    const deletedIds = new Set(subtreeOf(planning.ganttTasks, taskId).map(({ id }) => id));
    const ganttTasks = planning.ganttTasks.filter(({ id }) => !deletedIds.has(id));
    const followers = planning.ganttLinks.filter(({ source }) => deletedIds.has(source));
    const bridges = planning.ganttLinks
      .filter(({ source, target }) => deletedIds.has(target) && !deletedIds.has(source))
      .flatMap(({ source, target }) => {
        const moved = idsMovedBy(planning.ganttTasks, followers, target);
        return followers.filter((link) => moved.has(link.target)).map((link) => createLink(source, link.target));
      });
    const links = [...planning.ganttLinks, ...bridges].filter(
      ({ source, target }) => !deletedIds.has(source) && !deletedIds.has(target),
    );
    const isLinked = planning.ganttLinks.some(({ source, target }) => deletedIds.has(source) || deletedIds.has(target));
    return { ...planning, ganttTasks, ...(isLinked && { ganttLinks: possibleLinks(ganttTasks, links) }) };
  });
}

/** Moves the task into the group of the task before it, as the last one. */
export function indentTask(taskId: string): PlanningUpdate {
  return withUpdatedSchedule((planning) => {
    const [previous] = neighborsOf(planning.ganttTasks, taskId);
    if (!previous || previous.type === 'milestone') return planning;
    const next = applyTaskEdit(taskId, {}, previous.id)(planning);
    return { ...next, ganttLinks: possibleLinks(next.ganttTasks, next.ganttLinks) };
  });
}

export function outdentTask(taskId: string): PlanningUpdate {
  return withUpdatedSchedule((planning) => {
    const task = planning.ganttTasks.find(({ id }) => id === taskId);
    const parent = planning.ganttTasks.find(({ id }) => id === task?.parent);
    if (!parent) return planning;
    // Place the task directly after the group that it leaves.
    return {
      ...planning,
      ganttTasks: moveTaskSubtree(planning.ganttTasks, taskId, parent.id, 'after', parent.parent).tasks,
    };
  });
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

/** After this, the target can't start before the source has ended. */
export function linkTasks(source: string, target: string): PlanningUpdate {
  return withUpdatedSchedule((planning) =>
    linkRefusal(planning.ganttTasks, planning.ganttLinks, source, target)
      ? planning
      : { ...planning, ganttLinks: [...planning.ganttLinks, createLink(source, target)] },
  );
}

/**
 * Moves the second task after the first one if it starts too early. That happens if the user has moved it there, or if two
 * people have changed linked tasks at the same time. Other tasks that depend on the first one stay where they are.
 */
export function delayTarget(link: PlanningLink): PlanningUpdate {
  // Only the targets of new dependencies are moved.
  return (planning) => withUpdatedSchedule(() => planning)(unlinkTasks(link.id)(planning));
}

export function unlinkTasks(linkId: string): PlanningUpdate {
  return (planning) => ({ ...planning, ganttLinks: planning.ganttLinks.filter(({ id }) => id !== linkId) });
}

/** Adds a new task from its form. */
export function addEditedTask(form: TaskEdit, task: PlanningTask): PlanningUpdate {
  // Only update the schedule for the days of the form. The proposed ones could delay other tasks.
  return withUpdatedSchedule((planning) => applyTaskForm(form, task)(insertPlanningTask(task, form.parent)(planning)));
}

/**
 * Applies the form of an existing task. `before` is the task when the form was opened. Changes that others have made
 * since are kept.
 */
export function saveTask(form: TaskEdit, before: PlanningTask): PlanningUpdate {
  const apply = applyTaskForm(form, before);
  const { start, days } = taskDays(before);
  if (form.startKey === start && form.duration === days) return withUpdatedSchedule(apply);
  return withUpdatedSchedule((planning) => {
    const next = apply(planning);
    return { ...next, ganttTasks: pullFollowers(planning.ganttTasks, next.ganttTasks, next.ganttLinks) };
  });
}

function applyTaskForm(form: TaskEdit, before: PlanningTask): PlanningUpdate {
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
    const patch = type === before.type ? {} : { type };
    const next = applyTaskEdit(before.id, patch, parent)({ ...planning, ganttTasks });
    const added = form.predecessors.filter((id) => !form.earlierPredecessors.includes(id));
    const removed = form.earlierPredecessors.filter((id) => !form.predecessors.includes(id));
    const links = next.ganttLinks.filter(({ source, target }) => target !== before.id || !removed.includes(source));
    const hasMoved = parentOf(next.ganttTasks, before) !== parentOf(ganttTasks, before);
    const kept = hasMoved ? possibleLinks(next.ganttTasks, links) : links;
    return added.reduce((plan, source) => linkTasks(source, before.id)(plan), {
      ...next,
      ...(kept.length < next.ganttLinks.length && { ganttLinks: kept }),
    });
  };
}

function parentOf(tasks: readonly PlanningTask[], { id, parent }: PlanningTask): string | 0 {
  return tasks.find((task) => task.id === id)?.parent ?? parent;
}

function withUpdatedSchedule(update: PlanningUpdate): PlanningUpdate {
  return (planning) => {
    const next = update(planning);
    return next === planning ? planning : { ...next, ganttTasks: rescheduleDependents(planning, next) };
  };
}

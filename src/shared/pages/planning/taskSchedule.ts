/**
 * Schedules tasks. Tasks last whole days and are stored with date keys. Planning from other programs can contain times,
 * which are treated as local days until the task is moved.
 */
import { nextWorkingDay } from './holidays.ts';
import { addDaysToKey, dayOf, daysBetween } from './planningDates.ts';
import { type PlanningLink, possibleLinks } from './planningLinks.ts';
import { type PlanningTask, storedTaskFromChart } from './planningTask.ts';
import { createTreeIndex } from './taskTree.ts';

export interface TaskDays {
  start: string;
  /** The day after the last one. */
  end: string;
  days: number;
}

type TaskList = readonly PlanningTask[];

/** A task with several predecessors is moved a few times. If it is moved this often, look for a circle of dependencies. */
const SUSPICIOUS_MOVES = 20;

export function taskDays({ start, duration }: Pick<PlanningTask, 'start' | 'duration'>): TaskDays {
  const [first, days] = [dayOf(start), Math.max(1, Math.ceil(duration))];
  return { start: first, end: addDaysToKey(first, days), days };
}

export function lastDayOf(task: Pick<PlanningTask, 'start' | 'duration'>): string {
  return addDaysToKey(taskDays(task).end, -1);
}

export function withDays(task: PlanningTask, start: string, days: number, now = new Date()): PlanningTask {
  return storedTaskFromChart({ id: task.id, start, end: addDaysToKey(start, days), duration: days }, task, now);
}

/** Returns the ids of tasks that contain others. Their duration is that of their tasks. */
export function groupIdsOf(tasks: TaskList): ReadonlySet<string> {
  const ids = new Set(tasks.map(({ id }) => id));
  return new Set(tasks.map(({ parent }) => String(parent)).filter((parent) => ids.has(parent)));
}

/** Moves or resizes a task. A group moves together with its tasks, and successors are moved if necessary. */
export function rescheduleTask(
  tasks: TaskList,
  links: readonly PlanningLink[],
  taskId: string,
  wanted: { start?: string | undefined; days?: number | undefined },
  now = new Date(),
): TaskList {
  const task = tasks.find(({ id }) => id === taskId);
  if (!task) return tasks;
  const current = taskDays(task);
  const { start = current.start, days = current.days } = wanted;
  const isGroup = groupIdsOf(tasks).has(taskId);
  const moved = isGroup
    ? shiftSubtree(tasks, links, taskId, daysBetween(current.start, start), now)
    : tasks.map((other) => (other === task ? withDays(other, start, days, now) : other));
  return rescheduleDependents(moved, links, [taskId], now);
}

/** Updates groups and successors after the given tasks have changed. Never moves a task to an earlier day. */
export function rescheduleDependents(
  tasks: TaskList,
  links: readonly PlanningLink[],
  changedIds: readonly string[],
  now = new Date(),
): TaskList {
  const { subtreeIds, ancestorIds } = createTreeIndex(tasks);
  const groups = groupIdsOf(tasks);
  let settled = withGroupDays(tasks, groups, now);
  /** Groups whose days are outdated. They are only updated when needed, because that reads all tasks in them. */
  const outdated = new Set<string>();
  const updateGroups = () => {
    settled = withGroupDays(settled, outdated, now);
    outdated.clear();
  };
  const waiting = [...changedIds];
  const moves = new Map<string, number>();
  let isChecked = false;
  // No task can be moved beyond the year 9999. Without a limit, one that has reached it would be moved again and again.
  let movesLeft = (tasks.length + SUSPICIOUS_MOVES) * (links.length + 1);
  for (let id = waiting.shift(); id !== undefined && movesLeft > 0; id = waiting.shift()) {
    const affected = ancestorIds(id).union(subtreeIds(id));
    for (const { source, target } of links.filter((link) => affected.has(link.source))) {
      if (outdated.has(source) || outdated.has(target)) updateGroups();
      const delay = delayOf(settled, source, target);
      if (delay <= 0) continue;
      const count = (moves.get(target) ?? 0) + 1;
      moves.set(target, count);
      movesLeft -= 1;
      if (count === SUSPICIOUS_MOVES && !isChecked) {
        isChecked = true;
        // Two people who link tasks at the same time can create a circle, which would move its tasks by years.
        const possible = possibleLinks(tasks, links);
        if (possible !== links) return rescheduleDependents(tasks, possible, changedIds, now);
      }
      const moved = subtreeIds(target);
      settled = shiftSubtree(settled, links, target, toWorkingDay(settled, target, delay), now);
      for (const groupId of ancestorIds(target).union(moved)) if (groups.has(groupId)) outdated.add(groupId);
      waiting.push(target);
    }
  }
  updateGroups();
  return settled;
}

/** Returns by how many days the target starts too early. A milestone may be on the last day of the previous task. */
export function delayOf(tasks: TaskList, sourceId: string, targetId: string): number {
  const [source, target] = [sourceId, targetId].map((id) => tasks.find((task) => task.id === id));
  if (!source || !target) return 0;
  const { start, end } = taskDays(source);
  const isSameDayEnough = source.type === 'milestone' || target.type === 'milestone';
  const earliest = source.type === 'milestone' ? start : isSameDayEnough ? addDaysToKey(end, -1) : end;
  return daysBetween(taskDays(target).start, earliest);
}

/** Increases the delay if the task would otherwise start on a day off. */
function toWorkingDay(tasks: TaskList, taskId: string, delay: number): number {
  const task = tasks.find(({ id }) => id === taskId);
  const day = task ? addDaysToKey(taskDays(task).start, delay) : '';
  return day ? delay + daysBetween(day, nextWorkingDay(day)) : delay;
}

/**
 * Moves a task with all tasks below it. Those that depend on each other skip days off. Otherwise, the tasks of a group
 * would start on a Sunday when the group is moved by a few days.
 */
function shiftSubtree(
  tasks: TaskList,
  links: readonly PlanningLink[],
  taskId: string,
  days: number,
  now: Date,
): TaskList {
  const { subtreeIds } = createTreeIndex(tasks);
  const ids = subtreeIds(taskId);
  let shifted = shiftTasks(tasks, ids, days, now);
  if (ids.size === 1 || days === 0) return shifted;
  for (const { source, target } of links) {
    if (!ids.has(source) || !ids.has(target)) continue;
    shifted = shiftTasks(shifted, subtreeIds(target), toWorkingDay(shifted, target, 0), now);
  }
  return shifted;
}

function shiftTasks(tasks: TaskList, ids: ReadonlySet<string>, days: number, now: Date): TaskList {
  if (days === 0) return tasks;
  return tasks.map((task) => {
    if (!ids.has(task.id)) return task;
    const { start, days: length } = taskDays(task);
    return withDays(task, addDaysToKey(start, days), length, now);
  });
}

/** Updates the days of the given groups to those of their tasks. */
function withGroupDays(tasks: TaskList, groupIds: ReadonlySet<string>, now: Date): TaskList {
  if (!groupIds.size) return tasks;
  const groups = groupIdsOf(tasks);
  const { subtreeIds } = createTreeIndex(tasks);
  return tasks.map((task) => {
    if (!groupIds.has(task.id)) return task;
    const below = subtreeIds(task.id);
    const leaves = tasks.filter(({ id }) => below.has(id) && id !== task.id && !groups.has(id));
    const spans = leaves.map(taskDays);
    const start = spans.map((span) => span.start).toSorted()[0];
    const end = spans
      .map((span) => span.end)
      .toSorted()
      .at(-1);
    if (!start || !end) return task;
    const days = daysBetween(start, end);
    const current = taskDays(task);
    return current.start === start && current.days === days ? task : withDays(task, start, days, now);
  });
}

export function ancestorsOf(tasks: TaskList, taskId: string): string[] {
  return [...createTreeIndex(tasks).ancestorIds(taskId)];
}

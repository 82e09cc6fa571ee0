/**
 * Schedules tasks. Tasks last whole days and are stored with date keys. Planning from other programs can contain times,
 * which are treated as local days until the task is moved.
 */
import { dateKeyOf } from '../../records/dateKeys.ts';
import type { BoardPlanning } from './boardPlanning.ts';
import { nextWorkingDay } from './holidays.ts';
import { addDaysToKey, dayOf, daysBetween } from './planningDates.ts';
import { type PlanningLink, possibleLinks } from './planningLinks.ts';
import { type PlanningTask, storedTaskFromChart } from './planningTask.ts';
import { createTreeIndex, subtreeOf } from './taskTree.ts';

export interface TaskDays {
  start: string;
  /** The day after the last one. */
  end: string;
  days: number;
}

type TaskList = readonly PlanningTask[];

type Schedule = Pick<BoardPlanning, 'ganttTasks' | 'ganttLinks'>;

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

/**
 * Returns the start for a new task: the next working day after the last task of the group, or of the whole project if there
 * is no such group. Returns today if there are no tasks.
 */
export function nextStart(tasks: TaskList, groupId: string | 0): string {
  const group = subtreeOf(tasks, String(groupId));
  const ends = (group.length > 0 ? group : tasks).map((task) => taskDays(task).end);
  return nextWorkingDay(ends.toSorted().at(-1) ?? dateKeyOf(new Date()));
}

/** Returns the ids of tasks that contain others. Their duration is that of their tasks. */
export function groupIdsOf(tasks: TaskList): ReadonlySet<string> {
  const ids = new Set(tasks.map(({ id }) => id));
  return new Set(tasks.map(({ parent }) => String(parent)).filter((parent) => ids.has(parent)));
}

/**
 * Moves or resizes a task. A group moves together with its tasks. Successors are moved if necessary, and those right behind
 * the task stay right behind it.
 */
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
  const ganttTasks = pullFollowers(tasks, moved, links, now);
  return rescheduleDependents({ ganttTasks: tasks, ganttLinks: links }, { ganttTasks, ganttLinks: links }, now);
}

/**
 * Updates groups and successors after an edit. Only moves the targets of dependencies that are new or whose source ends
 * later than before: users may place other tasks too early. Never moves a task to an earlier day.
 */
export function rescheduleDependents(before: Schedule, after: Schedule, now = new Date()): TaskList {
  const { ganttTasks: tasks, ganttLinks: links } = after;
  const { subtreeIds, ancestorIds } = createTreeIndex(tasks);
  const groups = groupIdsOf(tasks);
  const tasksBefore = withGroupDays(before.ganttTasks, groupIdsOf(before.ganttTasks), now);
  const linksBefore = new Set(before.ganttLinks.map(({ id }) => id));
  let settled = withGroupDays(withOwnDays(before.ganttTasks, tasks, now), groups, now);
  /** Groups whose days are outdated. They are only updated when needed, because that reads all tasks in them. */
  const outdated = new Set<string>();
  const updateGroups = () => {
    settled = withGroupDays(settled, outdated, now);
    outdated.clear();
  };
  const isAffected = ({ id, source, target }: PlanningLink, delay: number): boolean => {
    const [from, to] = [source, target].map((taskId) => settled.find((task) => task.id === taskId));
    const fromBefore = tasksBefore.find((task) => task.id === source);
    if (!from || !to || !fromBefore || !linksBefore.has(id)) return true;
    const endsLater = earliestStartAfter(from, to) > earliestStartAfter(fromBefore, to);
    // If both have moved by the same number of days, for example with their group, the user's distance is kept.
    return endsLater && delay > delayOf(tasksBefore, source, target);
  };
  const waiting = [...links];
  const moves = new Map<string, number>();
  let isChecked = false;
  // No task can be moved beyond the year 9999. Without a limit, one that has reached it would be moved again and again.
  let movesLeft = (tasks.length + SUSPICIOUS_MOVES) * (links.length + 1);
  for (let link = waiting.shift(); link && movesLeft > 0; link = waiting.shift()) {
    const { source, target } = link;
    if (outdated.has(source) || outdated.has(target)) updateGroups();
    const delay = delayOf(settled, source, target);
    if (delay <= 0 || !isAffected(link, delay)) continue;
    // The source may move again, and the target has to follow it from now on.
    linksBefore.delete(link.id);
    const count = (moves.get(target) ?? 0) + 1;
    moves.set(target, count);
    movesLeft -= 1;
    if (count === SUSPICIOUS_MOVES && !isChecked) {
      isChecked = true;
      // Two people who link tasks at the same time can create a circle, which would move its tasks by years.
      const possible = possibleLinks(tasks, links);
      if (possible !== links) return rescheduleDependents(before, { ...after, ganttLinks: possible }, now);
    }
    settled = shiftSubtree(settled, links, target, toWorkingDay(settled, target, delay), now);
    const moved = ancestorIds(target).union(subtreeIds(target));
    for (const id of moved) if (groups.has(id)) outdated.add(id);
    waiting.push(...links.filter((next) => moved.has(next.source)));
  }
  updateGroups();
  return settled;
}

/**
 * Moves tasks that were right behind one that now ends earlier. Otherwise, they would stay late when the user drags a task
 * away and back. A gap can be an appointment, and tasks that have begun stay where they are.
 */
export function pullFollowers(
  before: TaskList,
  after: TaskList,
  links: readonly PlanningLink[],
  now = new Date(),
): TaskList {
  const find = (tasks: TaskList, taskId: string) => tasks.find(({ id }) => id === taskId);
  const endsEarlier = (taskId: string) => {
    const [earlier, now] = [find(before, taskId), find(tasks, taskId)];
    return earlier && now && taskDays(now).end < taskDays(earlier).end;
  };
  /** The first day after all predecessors. */
  const firstDay = (tasks: TaskList, target: PlanningTask) =>
    links
      .filter((link) => link.target === target.id)
      .flatMap(({ source }) => find(tasks, source) ?? [])
      .map((source) => nextWorkingDay(earliestStartAfter(source, target)))
      .toSorted()
      .at(-1) ?? '';
  let tasks = withGroupDays(after, groupIdsOf(after), now);
  // Each round reaches at least the next task of a chain.
  for (let round = 0; round < links.length; round += 1) {
    const settled = tasks;
    for (const { source, target } of links) {
      const [earlier, task] = [find(before, target), find(tasks, target)];
      if (!earlier || !task || !endsEarlier(source)) continue;
      const hasBegun = subtreeOf(tasks, target).some(({ progress, status }) => progress > 0 || status === 'done');
      const day = firstDay(tasks, task);
      if (hasBegun || day >= taskDays(task).start || taskDays(earlier).start !== firstDay(before, earlier)) continue;
      tasks = shiftSubtree(tasks, links, target, daysBetween(taskDays(task).start, day), now);
    }
    if (tasks === settled) break;
    tasks = withGroupDays(tasks, groupIdsOf(tasks), now);
  }
  return tasks;
}

/** Returns by how many days the target starts too early. */
export function delayOf(tasks: TaskList, sourceId: string, targetId: string): number {
  const [source, target] = [sourceId, targetId].map((id) => tasks.find((task) => task.id === id));
  return source && target ? daysBetween(taskDays(target).start, earliestStartAfter(source, target)) : 0;
}

/** A milestone may be on the last day of the previous task. */
function earliestStartAfter(source: PlanningTask, target: PlanningTask): string {
  const { start, end } = taskDays(source);
  if (source.type === 'milestone') return start;
  return target.type === 'milestone' ? addDaysToKey(end, -1) : end;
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
    const moved = withDays(task, addDaysToKey(start, days), length, now);
    return task.ownStart ? { ...moved, ownStart: addDaysToKey(task.ownStart, days) } : moved;
  });
}

/** Saves the days of tasks that have got their first subtask, and restores those of tasks that have lost their last one. */
function withOwnDays(before: TaskList, after: TaskList, now: Date): TaskList {
  const groups = groupIdsOf(after);
  const changed = groups.symmetricDifference(groupIdsOf(before));
  if (!changed.size) return after;
  return after.map((task) => {
    if (!changed.has(task.id)) return task;
    const { ownStart, ownDuration } = task;
    if (!groups.has(task.id)) return ownStart && ownDuration ? withDays(task, ownStart, ownDuration, now) : task;
    const { start, days } = taskDays(before.find(({ id }) => id === task.id) ?? task);
    return { ...task, ownStart: start, ownDuration: days };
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

/**
 * The days of tasks. Tasks last whole days and are stored with date keys. Planning from other programs can contain times,
 * which are treated as local days until the task is moved.
 */
import { dateKeyOf } from '../../records/dateKeys.ts';
import { addDaysToKey, dayOf, daysBetween } from './planningDates.ts';
import { type PlanningTask, storedTaskFromChart } from './planningTask.ts';
import { createTreeIndex, subtreeOf } from './taskTree.ts';

export interface TaskDays {
  start: string;
  /** The day after the last one. */
  end: string;
  days: number;
}

type TaskList = readonly PlanningTask[];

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

/** Returns the day after the last task of the group, or of the whole project if there is no such group. */
export function nextStart(tasks: TaskList, groupId: string | 0): string {
  const group = subtreeOf(tasks, String(groupId));
  const ends = (group.length > 0 ? group : tasks).map((task) => taskDays(task).end);
  return ends.toSorted().at(-1) ?? dateKeyOf(new Date());
}

/** Returns the ids of tasks that contain others. */
export function groupIdsOf(tasks: TaskList): ReadonlySet<string> {
  const ids = new Set(tasks.map(({ id }) => id));
  return new Set(tasks.map(({ parent }) => String(parent)).filter((parent) => ids.has(parent)));
}

/** Gives each group the days from the start of its first task to the end of its last one. */
export function withGroupDays(tasks: TaskList): TaskList {
  const groups = groupIdsOf(tasks);
  const { ancestorIds } = createTreeIndex(tasks);
  const spans = new Map<string, { start: string; end: string }>();
  for (const task of tasks) {
    if (groups.has(task.id)) continue;
    const { start, end } = taskDays(task);
    for (const id of ancestorIds(task.id)) {
      const span = spans.get(id) ?? { start, end };
      if (start < span.start) span.start = start;
      if (end > span.end) span.end = end;
      spans.set(id, span);
    }
  }
  return tasks.map((task) => {
    const span = spans.get(task.id);
    return span ? { ...task, ...span, duration: daysBetween(span.start, span.end) } : task;
  });
}

/** Moves or resizes a task. A group moves together with its tasks. */
export function rescheduleTask(
  tasks: TaskList,
  taskId: string,
  wanted: { start?: string | undefined; days?: number | undefined },
): TaskList {
  const task = tasks.find(({ id }) => id === taskId);
  if (!task) return tasks;
  const moved = wanted.start ? daysBetween(taskDays(task).start, wanted.start) : 0;
  const ids = createTreeIndex(tasks).subtreeIds(taskId);
  return tasks.map((other) => {
    if (!ids.has(other.id)) return other;
    const { start, days } = taskDays(other);
    return withDays(other, addDaysToKey(start, moved), (other === task && wanted.days) || days);
  });
}

export function ancestorsOf(tasks: TaskList, taskId: string): string[] {
  return [...createTreeIndex(tasks).ancestorIds(taskId)];
}

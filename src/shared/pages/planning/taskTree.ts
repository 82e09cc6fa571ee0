/**
 * The tasks are stored in one list, in which every task comes before the tasks below it. These functions keep that
 * order.
 */
import type { PlanningUpdate } from './boardPlanning.ts';
import { hasSameSchedule, isSameTask, normalizePlanningTask, type PlanningTask } from './planningTask.ts';

type TaskList = readonly PlanningTask[];

const ROOT = '0';

/** Returns the task and everything below it, in list order. Tasks with an unknown parent are at the top level. */
export function subtreeOf(tasks: TaskList, taskId: string): PlanningTask[] {
  const ids = createTreeIndex(tasks).subtreeIds(taskId);
  return tasks.filter(({ id }) => ids.has(id));
}

/** Use it for many tasks of the same list, because creating it reads the whole list. */
export function createTreeIndex(tasks: TaskList) {
  const parents = new Map(tasks.map(({ id, parent }) => [id, String(parent)]));
  const children = Map.groupBy(tasks, ({ parent }) => String(parent));
  return {
    /** Returns the ids of the task and everything below it. */
    subtreeIds(taskId: string): ReadonlySet<string> {
      const ids = new Set(parents.has(taskId) ? [taskId] : []);
      // The set grows during the loop. It also prevents endless loops if a task is its own ancestor.
      for (const id of ids) for (const child of children.get(id) ?? []) ids.add(child.id);
      return ids;
    },
    /** Returns the ids of the groups that contain the task, the innermost one first. */
    ancestorIds(taskId: string): ReadonlySet<string> {
      const ids = new Set<string>();
      for (let id = parents.get(taskId); id && parents.has(id) && !ids.has(id); id = parents.get(id)) ids.add(id);
      return ids;
    },
  };
}

export function moveTaskSubtree(
  tasks: TaskList,
  taskId: string,
  targetId: string,
  position: 'before' | 'after',
  parent?: string | 0,
  now = new Date(),
): { tasks: TaskList; moved: boolean } {
  const subtree = subtreeOf(tasks, taskId);
  const rest = tasks.filter((task) => !subtree.includes(task));
  const target = rest.findIndex(({ id }) => id === targetId);
  if (subtree.length === 0 || target < 0) return { tasks, moved: false };
  const at = position === 'before' ? target : endOfSubtree(rest, targetId);
  const adopted = subtree.map((task) =>
    task.id === taskId && parent !== undefined ? normalizePlanningTask({ ...task, parent }, now) : task,
  );
  return { tasks: rest.toSpliced(at, 0, ...adopted), moved: true };
}

/** Sets fields of a task and moves it, with everything below it, to another parent. */
export function applyTaskEdit(
  taskId: string,
  patch: Partial<PlanningTask>,
  parentId: string | 0,
  now = new Date(),
): PlanningUpdate {
  return (planning) => {
    const updatedAt = now.toISOString();
    const task = planning.ganttTasks.find(({ id }) => id === taskId);
    const tasks = planning.ganttTasks.map((other) =>
      other === task ? { ...other, ...patch, id: taskId, updatedAt } : other,
    );
    const wanted = patch.type === 'milestone' ? ROOT : String(parentId);
    const present = String(task?.parent);
    if (!task || present === wanted) return { ...planning, ganttTasks: tasks };
    // When a task leaves its parent, place it directly after that parent.
    const target = wanted === ROOT ? present : wanted;
    const parent = wanted === ROOT ? 0 : wanted;
    return { ...planning, ganttTasks: moveTaskSubtree(tasks, taskId, target, 'after', parent, now).tasks };
  };
}

/** Adds the task as the last child of its parent. Milestones are always at the top level. */
export function insertPlanningTask(task: PlanningTask, parentId: string | 0, now = new Date()): PlanningUpdate {
  return (planning) => {
    const tasks = planning.ganttTasks;
    const parent: string | 0 = task.type === 'milestone' || String(parentId) === ROOT ? 0 : String(parentId);
    const added = { ...task, parent, createdAt: now.toISOString(), updatedAt: now.toISOString() };
    const at = tasks.some(({ id }) => id === parent) ? endOfSubtree(tasks, String(parent)) : tasks.length;
    return { ...planning, ganttTasks: tasks.toSpliced(at, 0, added) };
  };
}

/** If `before` is given, applies only the changed fields, because others may have changed the rest since. */
export function mergeEditedTask(
  tasks: TaskList | null | undefined,
  edited: PlanningTask | null | undefined,
  before?: PlanningTask | null,
): PlanningTask[] {
  const list = [...(tasks ?? [])];
  if (!edited) return list;
  const index = list.findIndex(({ id }) => String(id) === String(edited.id));
  const stored = list[index];
  if (!stored) return [...list, { ...edited }];
  const { start, end, duration } = edited;
  const fields = EDITED_FIELDS.filter((field) => edited[field] !== before?.[field]);
  const isRescheduled = before && !hasSameSchedule(before, edited);
  const schedule = isRescheduled ? { start, end, duration } : {};
  return list.with(index, { ...stored, ...Object.fromEntries(fields.map((key) => [key, edited[key]])), ...schedule });
}

const EDITED_FIELDS = ['text', 'description', 'color', 'progress', 'status', 'assignee'] as const;

/** Returns null if the lists differ only in the time of the last change. */
export function diffTaskLists(before: TaskList, after: TaskList): { before: TaskList; after: TaskList } | null {
  const isSame =
    before.length === after.length &&
    before.every((task, index) => {
      const other = after[index];
      return other !== undefined && isSameTask(task, other);
    });
  return isSame ? null : { before, after };
}

/** Returns the first two visible tasks, without summaries and milestones. */
export function firstVisibleTaskIds(tasks: TaskList): string[] {
  const ids = new Set(tasks.map(({ id }) => id));
  const children = Map.groupBy(tasks, ({ parent }) => (ids.has(String(parent)) ? String(parent) : ROOT));
  const waiting = (children.get(ROOT) ?? []).toReversed();
  const found: string[] = [];
  for (let task = waiting.pop(); task && found.length < 2; task = waiting.pop()) {
    if (task.type === 'task') found.push(task.id);
    if (task.open) waiting.push(...(children.get(task.id) ?? []).toReversed());
    // Damaged planning can contain the same id twice. Visit its children only once.
    children.delete(task.id);
  }
  return found;
}

function endOfSubtree(tasks: TaskList, taskId: string): number {
  const subtree = new Set(subtreeOf(tasks, taskId));
  return tasks.findLastIndex((task) => subtree.has(task)) + 1;
}

/** Dependencies between tasks: the target starts after the source has ended. */
import { recordOf } from '../../records/looseValues.ts';
import type { PlanningTask } from './planningTask.ts';
import { planningIdOf } from './planningValues.ts';
import { createTreeIndex } from './taskTree.ts';

export interface PlanningLink {
  id: string;
  source: string;
  target: string;
}

type TaskList = readonly PlanningTask[];

export type LinkRefusal = 'same' | 'exists' | 'related' | 'circle';

export function readPlanningLinks(list: unknown): PlanningLink[] {
  if (!Array.isArray(list)) return [];
  return list.flatMap((item) => {
    const { source, target } = recordOf(item);
    const [from, to] = [planningIdOf(source), planningIdOf(target)];
    return from && to && from !== to ? [createLink(from, to)] : [];
  });
}

/** The id is derived from the two tasks. If two people link the same tasks, there is still only one dependency. */
export function createLink(source: string, target: string): PlanningLink {
  return { id: `${source}>${target}`, source, target };
}

/** Returns the reason why the tasks can't be linked, or null if they can. */
export function linkRefusal(
  tasks: TaskList,
  links: readonly PlanningLink[],
  source: string,
  target: string,
): LinkRefusal | null {
  return createLinkCheck(tasks, links, target)(source);
}

/** Like `linkRefusal`, for many sources of the same target. */
export function createLinkCheck(
  tasks: TaskList,
  links: readonly PlanningLink[],
  target: string,
): (source: string) => LinkRefusal | null {
  const { subtreeIds } = createTreeIndex(tasks);
  const own = subtreeIds(target);
  const moved = idsMovedBy(tasks, links, target);
  return (source) => {
    if (source === target) return 'same';
    if (links.some((link) => link.source === source && link.target === target)) return 'exists';
    const ofSource = subtreeIds(source);
    if (own.has(source) || ofSource.has(target)) return 'related';
    // A group ends with its tasks, so none of them may wait for the target either.
    return moved.isDisjointFrom(ofSource) ? null : 'circle';
  };
}

/**
 * Removes dependencies that became impossible when a task was moved into a group. For example, a task can't wait for the end
 * of its own group: both would be moved again and again, by years.
 */
export function possibleLinks(tasks: TaskList, links: readonly PlanningLink[]): readonly PlanningLink[] {
  const possible: PlanningLink[] = [];
  for (const link of links) if (linkRefusal(tasks, possible, link.source, link.target) === null) possible.push(link);
  return possible.length < links.length ? possible : links;
}

/** Returns the ids of all tasks that could move with the given one. A group starts and ends with its tasks. */
export function idsMovedBy(tasks: TaskList, links: readonly PlanningLink[], taskId: string): ReadonlySet<string> {
  const { subtreeIds, ancestorIds } = createTreeIndex(tasks);
  const successors = Map.groupBy(links, ({ source }) => source);
  const moved = new Set([taskId]);
  // The set grows during the loop.
  for (const id of moved) {
    for (const below of subtreeIds(id)) moved.add(below);
    // Only successors of the groups themselves are affected, not their other tasks.
    for (const source of [id, ...ancestorIds(id)]) {
      for (const { target } of successors.get(source) ?? []) moved.add(target);
    }
  }
  return moved;
}

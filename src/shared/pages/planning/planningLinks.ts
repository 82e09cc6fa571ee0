/** Dependencies between tasks: the target starts after the source has ended. */
import { recordOf } from '../../records/looseValues.ts';
import type { PlanningTask } from './planningTask.ts';
import { planningIdOf } from './planningValues.ts';
import { subtreeOf } from './taskTree.ts';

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
  if (source === target) return 'same';
  if (links.some((link) => link.source === source && link.target === target)) return 'exists';
  const isWithin = (id: string, groupId: string) => subtreeOf(tasks, groupId).some((task) => task.id === id);
  if (isWithin(source, target) || isWithin(target, source)) return 'related';
  return leadsTo(tasks, links, target, source) ? 'circle' : null;
}

/** Returns whether moving one task could move the other. A group starts and ends with its tasks. */
function leadsTo(tasks: TaskList, links: readonly PlanningLink[], from: string, to: string): boolean {
  const parents = new Map(tasks.map(({ id, parent }) => [id, String(parent)]));
  const reached = new Set([from]);
  // The set grows during the loop.
  for (const id of reached) {
    for (const task of subtreeOf(tasks, id)) reached.add(task.id);
    for (const link of links) if (link.source === id) reached.add(link.target);
    for (let parent = parents.get(id); parent && parents.has(parent) && !reached.has(parent); ) {
      // Only successors of the group itself are affected, not its other tasks.
      for (const link of links) if (link.source === parent) reached.add(link.target);
      parent = parents.get(parent);
    }
  }
  return reached.has(to);
}

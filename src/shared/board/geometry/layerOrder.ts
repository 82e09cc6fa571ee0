/**
 * Determines which nodes cover others. The stored order of nodes never changes, so each node has a layer number in its
 * data. Nodes with the same layer are drawn in their stored order.
 */
import { overlaps, type Rect } from './rects.ts';

export type LayerMove = 'front' | 'forward' | 'backward' | 'back';

export interface LayeredNode {
  id: string;
  layer: number;
  rect: Rect;
}

/**
 * Returns the new layers of all nodes that need one. "forward" and "backward" move past the next overlapping node only.
 * The order of all other overlapping nodes stays the same.
 */
export function changeLayerOrder(
  nodes: readonly LayeredNode[],
  movedIds: ReadonlySet<string>,
  move: LayerMove,
): Map<string, number> {
  const up = move === 'front' || move === 'forward';
  const ranked = nodes.map(({ id, layer, rect }, place): Ranked => {
    const sign = up ? 1 : -1;
    return { id, rect, level: layer * sign, place: place * sign };
  });
  ranked.sort(byRank);
  const changed = move === 'front' || move === 'back' ? toTheEnd(ranked, movedIds) : oneStep(ranked, movedIds);
  return new Map([...changed].map(([id, level]) => [id, up ? level : -level]));
}

/** A node's position in the layer order. For moves to the back, the order is reversed. */
interface Ranked {
  id: string;
  rect: Rect;
  level: number;
  place: number;
}

function toTheEnd(ranked: readonly Ranked[], movedIds: ReadonlySet<string>): Map<string, number> {
  const moved = ranked.filter(({ id }) => movedIds.has(id));
  const isThere = ranked.slice(ranked.length - moved.length).every(({ id }) => movedIds.has(id));
  const highest = ranked.findLast(({ id }) => !movedIds.has(id))?.level ?? 0;
  return new Map(isThere ? [] : moved.map(({ id }, index) => [id, Math.floor(highest) + 1 + index]));
}

function oneStep(ranked: readonly Ranked[], movedIds: ReadonlySet<string>): Map<string, number> {
  const changed = new Map<string, number>();
  const moved = ranked.filter(({ id }) => movedIds.has(id));
  const lowest = ranked.findIndex(({ id }) => movedIds.has(id));
  const passed = ranked.findIndex(
    ({ id, rect }, index) => index > lowest && !movedIds.has(id) && moved.some((other) => overlaps(other.rect, rect)),
  );
  if (passed < 0) return changed;
  const raised = [ranked[passed] as Ranked];
  for (const node of [...moved, ...ranked.slice(passed + 1).filter(({ id }) => !movedIds.has(id))]) {
    const below = raised.filter((other) => overlaps(other.rect, node.rect) || movedIds.has(node.id));
    const highest = below.toSorted(byRank).at(-1);
    if (!highest || byRank(highest, node) < 0) continue;
    const level = highest.place < node.place ? highest.level : highest.level + 1;
    changed.set(node.id, level);
    raised.push({ ...node, level });
  }
  return changed;
}

function byRank(first: Ranked, second: Ranked): number {
  return first.level - second.level || first.place - second.place;
}

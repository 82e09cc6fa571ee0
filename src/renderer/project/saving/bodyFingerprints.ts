/**
 * Finds out whether the server's content comes from this window or from somebody else. The revision is not enough: it also
 * increases when the row is starred, when another of its boards is edited, or when we saved and the response was lost.
 */

import { type RowEdits, withRowEdits } from '../../../shared/board/collaboration/collaborationCommits.ts';
import { itemsOf as planningItemsOf } from '../../../shared/board/collaboration/mergePlanning.ts';
import { boardBodyFingerprint, valueFingerprint } from '../../../shared/board/content/fingerprint.ts';
import { isSameValue } from '../../../shared/board/content/plainValues.ts';
import { PLANNING_LISTS } from '../../../shared/board/content/planningFields.ts';
import { toBoardContent } from '../../../shared/board/content/storedForm.ts';
import type { BoardContent } from '../../../shared/board/model.ts';
import type { ProjectId } from '../../../shared/ids.ts';

/** All boards of a row share its planning, so it has its own fingerprint. */
export interface BodyFingerprint {
  canvas: string;
  planning: string;
}

const MOST_ANCESTORS = 24;

export type Reconciled =
  /** The server has no changes by others, so this content may overwrite it. */
  | { kind: 'own' }
  /** Each side changed different things; `content` has both changes. */
  | { kind: 'joined'; content: BoardContent }
  | { kind: 'conflict' };

export function fingerprintOf(boardId: ProjectId, content: BoardContent): BodyFingerprint {
  return { canvas: boardBodyFingerprint(boardId, content), planning: valueFingerprint(content.planning) };
}

/** Always keeps the first one, which is the server's last known content. */
export function withAncestor(
  [first, ...later]: readonly BodyFingerprint[],
  fingerprint: BodyFingerprint,
): BodyFingerprint[] {
  return first ? [first, ...later.slice(1 - MOST_ANCESTORS), fingerprint] : [];
}

export function isSameFingerprint(fingerprint: BodyFingerprint, other: BodyFingerprint | undefined): boolean {
  return fingerprint.canvas === other?.canvas && fingerprint.planning === other.planning;
}

/** Returns the edits that the server doesn't have. Copies of earlier releases don't contain the server's content. */
export function unsyncedEditsOf(
  boardId: ProjectId,
  {
    content,
    base,
    ancestors,
  }: { content: BoardContent; base: BoardContent | null; ancestors: readonly BodyFingerprint[] },
): RowEdits {
  return base ? { mine: content, base } : { mine: editedParts(boardId, content, ancestors), base };
}

/**
 * Returns only the parts that were edited since the server's last known content. Merging the others would undo what other
 * people have changed there.
 */
function editedParts(boardId: ProjectId, content: BoardContent, [stored]: readonly BodyFingerprint[]): BoardContent {
  const { canvas, planning } = fingerprintOf(boardId, content);
  return toBoardContent({
    ...(canvas !== stored?.canvas && content),
    planning: planning === stored?.planning ? {} : content.planning,
  });
}

/** The first ancestor is the server's last known content. The others were sent since, without a response. */
export function reconcileBody(input: {
  boardId: ProjectId;
  mine: BoardContent;
  theirs: BoardContent;
  ancestors: readonly BodyFingerprint[];
  /** The server's last known content, if this computer still has it. */
  base: BoardContent | null;
}): Reconciled {
  const { boardId, mine, theirs, ancestors, base } = input;
  const [my, their] = [fingerprintOf(boardId, mine), fingerprintOf(boardId, theirs)];
  const isForeign = (part: keyof BodyFingerprint) =>
    their[part] !== my[part] && !ancestors.some((ancestor) => ancestor[part] === their[part]);
  const isUntouched = (part: keyof BodyFingerprint) => my[part] === ancestors[0]?.[part];

  const foreign = (['canvas', 'planning'] as const).filter(isForeign);
  if (foreign.length === 0) return { kind: 'own' };
  if (!foreign.every(isUntouched)) {
    const content = base && joinIndependentEdits(boardId, { base, mine, theirs });
    return content ? { kind: 'joined', content } : { kind: 'conflict' };
  }
  const canvas = foreign.includes('canvas') ? theirs : mine;
  const { planning } = foreign.includes('planning') ? theirs : mine;
  return { kind: 'joined', content: Object.freeze({ ...canvas, planning }) };
}

/**
 * Merges the edits of both sides. Returns null if both changed the same thing: then the result would depend on whose edits
 * are applied last.
 */
function joinIndependentEdits(
  boardId: ProjectId,
  { base, mine, theirs }: Record<'base' | 'mine' | 'theirs', BoardContent>,
): BoardContent | null {
  if (hasDeletedEditedItem(base, mine, theirs) || hasDeletedEditedItem(base, theirs, mine)) return null;
  const joined = withRowEdits(theirs, { base, mine });
  const reversed = withRowEdits(mine, { base, mine: theirs });
  const [one, other] = [joined, reversed].map((content) => fingerprintOf(boardId, inFixedOrder(content)));
  return one && isSameFingerprint(one, other) ? Object.freeze(joined) : null;
}

/**
 * Returns the content of the other side with the edits of this one, which win if both changed the same thing. The user
 * never saw the other version, so everything else in it has to stay.
 */
export function preferEdits({
  base,
  mine,
  theirs,
}: Record<'mine' | 'theirs', BoardContent> & { base: BoardContent | null }): BoardContent {
  const left = new Set(itemsOf(theirs).map(({ id }) => id));
  const edited = editedItemIds({ base, mine });
  // Edited items that the other side has deleted are merged like new ones. Otherwise, they would stay deleted.
  const isKnown = ({ id }: { id: string }) => left.has(id) || !edited.has(id);
  const known = base && {
    ...base,
    nodes: base.nodes.filter(isKnown),
    edges: base.edges.filter(isKnown),
    flowStrokes: base.flowStrokes.filter(isKnown),
  };
  return withRowEdits(theirs, { base: known, mine });
}

/** Returns the ids of the items that were added or changed, with their frames and the ends of their connectors. */
export function editedItemIds({ base, mine }: RowEdits): ReadonlySet<string> {
  const before = new Map(base && itemsOf(base).map((item) => [item.id, item]));
  const isEdited = (item: { id: string }) => !isSameValue(before.get(item.id), item);
  const parents = new Map(mine.nodes.map(({ id, parentId }) => [id, parentId]));
  const ids = new Set([
    ...itemsOf(mine)
      .filter(isEdited)
      .map(({ id }) => id),
    ...mine.edges.filter(isEdited).flatMap(({ source, target }) => [source, target]),
  ]);
  // The loop also visits the ids that it adds.
  for (const id of ids) {
    const parentId = parents.get(id);
    if (parentId) ids.add(parentId);
  }
  return ids;
}

/** A merge would delete the item in either order, and the edits of the other side would be lost without a question. */
function hasDeletedEditedItem(base: BoardContent, deleting: BoardContent, editing: BoardContent): boolean {
  const left = new Set(itemsOf(deleting).map(({ id }) => id));
  const edited = new Map(itemsOf(editing).map((item) => [item.id, item]));
  return itemsOf(base).some((item) => {
    const now = left.has(item.id) ? undefined : edited.get(item.id);
    return now !== undefined && !isSameValue(item, now);
  });
}

const itemsOf = ({ nodes, edges, flowStrokes }: BoardContent) => [...nodes, ...edges, ...flowStrokes];

/**
 * Sorts the items, because new ones come after the others, and their order depends on whose edits are applied last. So does the
 * time of the last change of a task.
 */
function inFixedOrder({ nodes, edges, flowStrokes, planning, ...content }: BoardContent): BoardContent {
  const sorted = <Item extends { id: string | number }>(items: readonly Item[]) =>
    items.toSorted((a, b) => (a.id < b.id ? -1 : Number(a.id > b.id)));
  const lists = PLANNING_LISTS.map((key) => {
    return [key, sorted(planningItemsOf(planning[key] ?? [])).map((item) => ({ ...item, updatedAt: null }))];
  });
  return {
    ...content,
    nodes: sorted(nodes),
    edges: sorted(edges),
    flowStrokes: sorted(flowStrokes),
    planning: { ...planning, ...Object.fromEntries(lists) },
  };
}

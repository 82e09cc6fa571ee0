/**
 * Describes the changes of an editing step and how to undo them. Others may have edited the board in the meantime, so
 * only values that haven't changed since the step are restored. The rest is reported as skipped.
 */

import { canMergeField, mergeBaseOf, mergeField } from '../collaboration/mergeFields.ts';
import { mergePlanningLists } from '../collaboration/mergePlanning.ts';
import { cloneBoardValue, isPlainRecord, isSameValue } from '../content/plainValues.ts';
import { PLANNING_LISTS } from '../content/planningFields.ts';
import { normalizeBoardEdge, normalizeBoardNode, normalizeFlowStroke } from '../content/storedForm.ts';
import type { BoardContent, BoardEdge, BoardNode, PlainRecord, PlainValue, Point } from '../model.ts';
import { nodeKindOf } from '../nodes/nodeKinds.ts';
import { boardPositionOf, repairParents } from '../nodes/nodeTree.ts';
import type { ChangePath, CollectionKey, StoredRecord } from './changes.ts';
import { removeNodes } from './commands.ts';

/**
 * One entry for each changed record. They refer to the records of the board itself, so a step uses very little memory.
 */
export type BoardStep = readonly RecordChange[];

export interface RevertedStep {
  content: BoardContent;
  /** What wasn't undone because somebody else has changed it since. */
  skipped: readonly ChangePath[];
}

interface RecordChange {
  list: CollectionKey | 'shared';
  id: string;
  before: StoredRecord | null;
  after: StoredRecord | null;
  /** For a removed record: the id of the record before it. */
  behind?: string | null;
  /** For a node in a frame: its position on the board, in case the frame no longer exists. */
  boardPosition?: Point | undefined;
}

interface ListStep {
  changes: readonly RecordChange[];
  skip: (...path: string[]) => void;
}

/** Everything that isn't a list of records is treated as one record, whose maps are compared key by key. */
const SHARED = 'shared';
export const SHARED_MAPS: ReadonlySet<string> = new Set(['planning', 'drawStrokesMap', 'objectAnalysis']);
/** Positions are not listed here, because x and y must only be restored together. */
export const RECORD_MAPS: ReadonlySet<string> = new Set(['style', 'data']);
const NO_MAPS: ReadonlySet<string> = new Set();

export function describeStep(before: BoardContent, after: BoardContent): BoardStep {
  const [was, is] = [sharedRecord(before), sharedRecord(after)];
  return [
    ...withBoardPositions(listChanges('nodes', before.nodes, after.nodes), before.nodes),
    ...listChanges('edges', before.edges, after.edges),
    ...listChanges('flowStrokes', before.flowStrokes, after.flowStrokes),
    ...(isSameValue(was, is) ? [] : [{ list: SHARED, id: SHARED, before: was, after: is } as const]),
  ];
}

/**
 * Combines two steps, for example while typing. Returns null if a record was restored, or if somebody else has edited a
 * record that the first step added.
 */
export function joinSteps(first: BoardStep, second: BoardStep): BoardStep | null {
  const keyOf = ({ list, id }: RecordChange) => `${list}:${id}`;
  const joined = new Map(first.map((change) => [keyOf(change), change]));
  for (const change of second) {
    const earlier = joined.get(keyOf(change));
    const before = earlier ? recordBeforeBoth(earlier, change) : change.before;
    if (before === undefined) return null;
    joined.set(keyOf(change), { ...change, before, boardPosition: (earlier ?? change).boardPosition });
  }
  return [...joined.values()].filter(({ before, after }) => !isSameValue(before, after));
}

/**
 * Returns the record without both changes, but with what somebody else has edited in between. Otherwise, each undo would
 * remove only a few letters while a colleague types in another cell of the table.
 */
function recordBeforeBoth(first: RecordChange, second: RecordChange): StoredRecord | null | undefined {
  if (!first.after || !second.before) return undefined;
  if (isSameValue(first.after, second.before)) return first.before;
  if (!first.before) return undefined;
  const merge = { nodes: mergeNode, edges: mergeRecord, flowStrokes: mergeRecord, shared: mergeShared }[first.list];
  const [before, after] = [first.before as PlainRecord, first.after as PlainRecord];
  return merge(second.before as PlainRecord, before, after, () => {}) as StoredRecord;
}

/**
 * Applies a later change to the records that the step has added. Otherwise, undo would keep them, as if somebody else had
 * edited them.
 */
export function withLaterChange(step: BoardStep, later: BoardStep): BoardStep {
  return step.map((added) => {
    const change = later.find(({ list, id }) => list === added.list && id === added.id);
    if (added.before || !added.after || !change?.before || !change.after) return added;
    const [was, is] = [change.before as PlainRecord, change.after as PlainRecord];
    // Reverting the opposite change applies it.
    const after = revertFields(added.after as PlainRecord, is, was, RECORD_MAPS, () => {});
    return { ...added, after: after as StoredRecord };
  });
}

export function revertStep(content: BoardContent, step: BoardStep): RevertedStep {
  const skipped: ChangePath[] = [];
  const changesOf = (list: RecordChange['list']): ListStep => ({
    changes: step.filter((change) => change.list === list),
    skip: (...path) => void skipped.push([list, ...path]),
  });
  const [nodes, edges, strokes] = [changesOf('nodes'), changesOf('edges'), changesOf('flowStrokes')];
  let next: BoardContent = { ...content, nodes: revertNodes(content.nodes, nodes) };
  next = { ...next, edges: withoutAdded(next.edges, edges) };
  next = { ...next, edges: revertEdges(next, edges) };
  // Edges and content that are still connected to the step's new nodes belong to somebody else.
  next = removeAddedNodes(next, nodes);
  const flowStrokes = withoutAdded(next.flowStrokes, strokes);
  next = { ...next, flowStrokes: revertRecords(flowStrokes, strokes, normalizeFlowStroke) };
  return { content: revertShared(next, changesOf(SHARED)), skipped };
}

function listChanges(list: CollectionKey, before: readonly StoredRecord[], after: readonly StoredRecord[]) {
  if (before === after) return [];
  // Fast path for the usual case: a few of thousands of records were moved or edited.
  if (before.length === after.length && before.every(({ id }, index) => id === after[index]?.id)) {
    return before.flatMap((record, index): RecordChange[] =>
      record === after[index] ? [] : [{ list, id: record.id, before: record, after: after[index] ?? null }],
    );
  }
  const [was, is] = [byId(before), byId(after)];
  const changed = before.flatMap((record, index): RecordChange[] => {
    const next = is.get(record.id) ?? null;
    if (next === record) return [];
    const change = { list, id: record.id, before: record, after: next };
    return next ? [change] : [{ ...change, behind: before[index - 1]?.id ?? null }];
  });
  const added = after.filter(({ id }) => !was.has(id));
  return [...changed, ...added.map((record): RecordChange => ({ list, id: record.id, before: null, after: record }))];
}

function withBoardPositions(changes: readonly RecordChange[], nodes: readonly BoardNode[]): readonly RecordChange[] {
  if (!changes.some(({ before }) => before?.parentId)) return changes;
  const nodesById = byId(nodes);
  const removed = new Set(changes.filter(({ after }) => !after).map(({ id }) => id));
  return changes.map((change) => {
    const node = nodesById.get(change.id);
    // Undo restores frames that are removed together with their content.
    return node?.parentId && !removed.has(node.parentId)
      ? { ...change, boardPosition: boardPositionOf(node, nodesById) }
      : change;
  });
}

/** Returns the added records that nobody has edited since. Only these are removed by undo. */
function untouchedAdditions(records: readonly StoredRecord[], { changes, skip }: ListStep): Set<string> {
  const added = new Map(changes.filter(({ before }) => !before).map(({ id, after }) => [id, after]));
  const untouched = new Set<string>();
  for (const record of added.size ? records : []) {
    if (!added.has(record.id)) continue;
    if (isSameValue(record, added.get(record.id))) untouched.add(record.id);
    else skip(record.id);
  }
  return untouched;
}

function withoutAdded<Item extends StoredRecord>(records: readonly Item[], step: ListStep): readonly Item[] {
  const untouched = untouchedAdditions(records, step);
  return untouched.size ? records.filter(({ id }) => !untouched.has(id)) : records;
}

function removeAddedNodes(content: BoardContent, step: ListStep): BoardContent {
  const untouched = untouchedAdditions(content.nodes, step);
  if (!untouched.size) return content;
  for (const id of content.edges.flatMap(({ source, target }) => [source, target])) {
    if (untouched.delete(id)) step.skip(id);
  }
  return removeNodes(content, untouched);
}

function revertNodes(nodes: readonly BoardNode[], step: ListStep): readonly BoardNode[] {
  if (!step.changes.length) return nodes;
  const present = new Set([...nodes, ...step.changes.filter(({ after }) => !after)].map(({ id }) => id));
  const changes = step.changes.map((change): RecordChange => {
    const frame = change.before?.parentId;
    if (typeof frame !== 'string' || present.has(frame)) return change;
    const { parentId: _, ...free } = change.before as BoardNode;
    return { ...change, before: { ...free, position: change.boardPosition ?? free.position } };
  });
  return repairParents(revertRecords(nodes, { ...step, changes }, normalizeBoardNode, { merge: mergeNode }));
}

const mergeNode: Merge = (record, before, after, skip) => {
  const [is, was, left] = [withFrameInPlace(record), withFrameInPlace(before), withFrameInPlace(after)];
  const [size, earlierSize, ownSize] = [sizeOf(record), sizeOf(before), sizeOf(after)];
  const isResizedByOthers = !isSameValue(size, ownSize) && !isSameValue(size, earlierSize);
  // Size and place are restored only together. Otherwise, an image that somebody has cropped since would lose another part.
  const isImage = nodeKindOf(record.type)?.media && assetOf(before) === assetOf(after);
  const keepsPlace = isImage && !isSameValue(earlierSize, ownSize) && isResizedByOthers;
  if (keepsPlace) skip('style');
  const { rotation } = (left.data ?? {}) as PlainRecord;
  const data = { ...(was.data as PlainRecord), ...(rotation !== undefined && { rotation }) };
  const restored = keepsPlace ? { ...was, position: left.position, style: left.style, data } : was;
  return withoutFrameInPlace(revertFields(is, restored as PlainRecord, left, RECORD_MAPS, skip));
};

/** A crop replaces the image. */
const assetOf = ({ data }: PlainRecord) => ((data ?? {}) as PlainRecord).assetId;

function sizeOf({ style, data }: PlainRecord): PlainRecord {
  const { width = null, height = null } = (style ?? {}) as PlainRecord;
  return { width, height, rotation: ((data ?? {}) as PlainRecord).rotation ?? 0 };
}

/** A position is relative to its frame, so both have to be compared and restored together. */
function withFrameInPlace({ position, parentId, ...fields }: PlainRecord): PlainRecord {
  return { ...fields, position: { ...(position as Point), ...(parentId && { parentId }) } };
}

function withoutFrameInPlace({ position, ...fields }: PlainRecord): PlainRecord {
  const { parentId, ...point } = position as PlainRecord;
  return { ...fields, position: point, ...(parentId && { parentId }) };
}

function revertEdges({ nodes, edges }: BoardContent, step: ListStep): readonly BoardEdge[] {
  if (!step.changes.length) return edges;
  const nodeIds = new Set(nodes.map(({ id }) => id));
  const fits = ({ source, target }: BoardEdge) => nodeIds.has(source) && nodeIds.has(target);
  return revertRecords(edges, step, normalizeBoardEdge, { fits });
}

type Merge = (record: PlainRecord, before: PlainRecord, after: PlainRecord, skip: ListStep['skip']) => PlainRecord;

/** Restores removed records at their old position and the old fields of changed records. */
function revertRecords<Item extends StoredRecord>(
  records: readonly Item[],
  { changes, skip }: ListStep,
  normalize: (record: unknown) => Item,
  { merge = mergeRecord, fits = () => true }: { merge?: Merge; fits?: (record: Item) => boolean } = {},
): readonly Item[] {
  const current = changes.length ? byId(records) : new Map<string, Item>();
  const changed = new Map<string, Item>();
  const returning: { record: Item; behind: string | null }[] = [];
  for (const { id, before, after, behind = null } of changes) {
    if (!before) continue;
    const present = current.get(id);
    const skipField = (...path: string[]) => skip(id, ...path);
    const record =
      after && present
        ? normalize(merge(present as PlainRecord, before as PlainRecord, after as PlainRecord, skipField))
        : normalize(before);
    if (Boolean(after) !== Boolean(present) || !fits(record)) skip(id);
    else if (!after) returning.push({ record, behind });
    else if (!isSameValue(record, present)) changed.set(id, record);
  }
  const merged = changed.size ? records.map((record) => changed.get(record.id) ?? record) : records;
  return returning.length ? insertAtOldPlaces(merged, returning) : merged;
}

/** Records whose neighbor no longer exists are added at the end. */
function insertAtOldPlaces<Item extends StoredRecord>(
  records: readonly Item[],
  returning: readonly { record: Item; behind: string | null }[],
): Item[] {
  const followers = Map.groupBy(returning, ({ behind }) => behind);
  const placed: Item[] = [];
  const placeAfter = (id: string | null) => {
    const waiting = followersOf(id);
    for (let next = waiting.pop(); next; next = waiting.pop()) {
      placed.push(next.record);
      waiting.push(...followersOf(next.record.id));
    }
  };
  const followersOf = (id: string | null) => {
    const found = followers.get(id) ?? [];
    followers.delete(id);
    return found.toReversed();
  };
  placeAfter(null);
  for (const record of records) {
    placed.push(record);
    placeAfter(record.id);
  }
  return [...placed, ...[...followers.values()].flat().map(({ record }) => record)];
}

function revertShared(content: BoardContent, { changes, skip }: ListStep): BoardContent {
  const [change] = changes;
  if (!change?.before || !change.after) return content;
  const [before, after] = [change.before as PlainRecord, change.after as PlainRecord];
  const { id: _, ...fields } = mergeShared(sharedRecord(content), before, after, skip);
  return { ...content, ...(cloneBoardValue(fields) as Partial<BoardContent>) };
}

function sharedRecord({ planning, drawStrokesMap, objectAnalysis, globalReferences }: BoardContent) {
  return { id: SHARED, planning, drawStrokesMap, objectAnalysis, globalReferences: globalReferences as PlainValue[] };
}

const mergeRecord: Merge = (record, before, after, skip) => revertFields(record, before, after, RECORD_MAPS, skip);
const mergeShared: Merge = (record, before, after, skip) => revertFields(record, before, after, SHARED_MAPS, skip);

/** Restores the old value of every field that the step changed, unless it has been changed again since. */
function revertFields(
  record: PlainRecord,
  before: PlainRecord,
  after: PlainRecord,
  maps: ReadonlySet<string>,
  skip: ListStep['skip'],
): PlainRecord {
  const result = { ...record };
  for (const field of new Set([...Object.keys(before), ...Object.keys(after)])) {
    const [was, left, is] = [before[field], after[field], record[field]];
    if (isSameValue(was, left) || isSameValue(is, was)) continue;
    if (maps.has(field) && isPlainRecord(was) && isPlainRecord(left) && isPlainRecord(is)) {
      result[field] = revertFields(is, was, left, NO_MAPS, (...path) => skip(field, ...path));
    } else if (PLANNING_LISTS.some((list) => list === field)) {
      // Others may have changed other tasks and events in the meantime. Merge them to keep these changes.
      result[field] = mergePlanningLists(left ?? [], was ?? [], is ?? []);
      if (isSameValue(result[field], is)) skip(field);
    } else if (!isSameValue(is, left)) {
      // Somebody else may have edited another cell or word. Without merging, nobody could restore a deleted table row.
      const [from, to, now] = [left, was, is].map((value) => mergeBaseOf(field, value));
      const isMergeable = canMergeField(field) && from !== undefined && to !== undefined && now !== undefined;
      const merged = isMergeable ? mergeField(field, from, to, now) : null;
      if (merged !== null) result[field] = merged;
      // Others have changed the same words. Without a message, the user would press undo again and lose earlier work.
      if (!isMergeable || isSameValue(result[field], is)) skip(field);
    } else if (was === undefined) {
      delete result[field];
    } else {
      result[field] = was;
    }
  }
  return result;
}

function byId<Item extends { id: string }>(records: readonly Item[]): Map<string, Item> {
  return new Map(records.map((record) => [record.id, record]));
}

/** Applies local edits to a shared board: commands, planning, undo and redo. Each is written as one transaction. */
import { codedError, codeOf } from '../../errors/codedError.ts';
import { cloneBoardRecord, isPlainRecord, isSameValue } from '../content/plainValues.ts';
import { PLANNING_LISTS } from '../content/planningFields.ts';
import { toBoardContent } from '../content/storedForm.ts';
import {
  type ChangePath,
  type ChangeSet,
  collectChangePaths,
  diffCollectionList,
  type StoredRecord,
} from '../editing/changes.ts';
import { applyBoardCommands, removeNodes } from '../editing/commands.ts';
import type { EntryFilter, HistoryMove } from '../editing/history.ts';
import { describeStep, RECORD_MAPS, revertStep, SHARED_MAPS } from '../editing/steps.ts';
import type { BoardContent, BoardEnvelope, BoardNode, CommitRefusal, PlainRecord, PlainValue } from '../model.ts';
import { followTableCells } from '../table/mergeTables.ts';
import { EMPTY_CELL, normalizeTable } from '../table/tableModel.ts';
import { assertCollaborationDocumentIdentity, type CollaborationBinding } from './collaborationBinding.ts';
import type { ConcurrentTexts } from './concurrentTexts.ts';
import { normalizeBoundedId } from './contractError.ts';
import { COLLECTIONS } from './documentLayout.ts';
import { assertStoredValue } from './documentValidation.ts';
import { writeChangeSet } from './documentWriting.ts';
import { MERGED_DATA_KEYS, TEXT_FIELDS } from './mergeFields.ts';
import { mergePlanningLists } from './mergePlanning.ts';
import { writePlanningEdit } from './planningDocument.ts';

export type EnvelopeOutcome =
  | { ok: true; changed: boolean; commandIds: readonly string[]; snapshot: BoardContent }
  | { ok: false; reason: CommitRefusal; commandId?: string | undefined; snapshot: BoardContent };

export function commitCollaborationEnvelope(
  binding: CollaborationBinding,
  { boardId, commands, undo = {} }: Pick<BoardEnvelope, 'boardId' | 'commands' | 'undo'>,
): EnvelopeOutcome {
  const { snapshot } = binding;
  if (boardId !== binding.boardId) return { ok: false, reason: 'board-mutation-board-changed', snapshot };
  const outcome = applyBoardCommands(snapshot, commands, boardId);
  if (!outcome.ok) return { ...outcome, snapshot };
  try {
    const paths = writeContent(binding, outcome.content);
    if (undo === 'with-addition') binding.undoManager.recordWithAddition(snapshot, outcome.content);
    else if (undo !== 'none') binding.undoManager.record(snapshot, outcome.content, { ...undo, paths });
    const commandIds = commands.map(({ commandId }) => commandId);
    return { ok: true, changed: paths.length > 0, commandIds, snapshot: binding.snapshot };
  } catch (error) {
    const reason = (codeOf(error) ?? 'collaboration-envelope-commit-failed') as CommitRefusal;
    return { ok: false, reason, snapshot };
  }
}

/** Changes the planning as a separate undo step. */
export function commitPlanningChange(binding: CollaborationBinding, input: unknown) {
  assertCollaborationDocumentIdentity(binding);
  const { snapshot } = binding;
  const planning = cloneBoardRecord(input);
  for (const [field, value] of Object.entries(planning)) {
    normalizeBoundedId(field, 'planning_field');
    assertStoredValue(value, `planning_${field}`);
  }
  if (isSameValue(planning, snapshot.planning)) return { changed: false, snapshot };
  const next = { ...snapshot, planning };
  const paths = writeContent(binding, next);
  binding.undoManager.record(snapshot, next, { paths });
  return { changed: true, snapshot: binding.snapshot };
}

/** Unsaved edits of a board whose content has since moved from the row to the shared document, or back. */
export interface RowEdits {
  mine: BoardContent;
  /** The content before the edits, or null if it is unknown. */
  base: BoardContent | null;
  /** The texts that this computer has written on a shared board. With them, newer words of others are kept. */
  texts?: WrittenTexts;
}

type WrittenTexts = Pick<ConcurrentTexts, 'hasWritten'>;

/** A shared board has no conflicts that the user could resolve, so newer words of others are always kept. */
export function mergeRowEdits(binding: CollaborationBinding, edits: RowEdits): void {
  const { texts = findWrittenTexts(edits) } = edits;
  writeContent(binding, withRowEdits(binding.snapshot, { ...edits, texts }));
}

/**
 * For edits of a row or of an earlier session. They don't tell which words had arrived before the connection was lost, but if
 * the latest text has all letters of the other one, replacing that one loses nothing. In a table, this has to be true for each
 * edited cell, and the others must be unchanged.
 */
export function findWrittenTexts({ base, mine }: Pick<RowEdits, 'base' | 'mine'>): WrittenTexts {
  const [earlier, latest] = [base, mine].map((content) => new Map(content?.nodes.map(({ id, data }) => [id, data])));
  return {
    hasWritten(nodeId, key, value) {
      const data = latest?.get(nodeId);
      if (!data || key === 'layerStack') return false;
      if (key === 'textStyle') return true;
      const [base, latestValue] = [earlier?.get(nodeId)?.[key], data[key]];
      // Others have added or removed rows or columns.
      if (isSameSize(base, latestValue) && !isSameSize(latestValue, value)) return false;
      const [before, own] = [partsOf(base, value), partsOf(latestValue, value)];
      return partsOf(value, value).every((part, index) => {
        const latestPart = own[index];
        // This window has removed the row or column.
        if (latestPart === undefined) return part !== undefined && isSameValue(part, before[index]);
        if (isSameValue(latestPart, before[index])) return isSameValue(part, latestPart);
        return containsLetters(textOfPart(latestPart), textOfPart(part));
      });
    },
  };
}

function isSameSize(value: PlainValue | undefined, other: PlainValue | undefined): boolean {
  if (!isPlainRecord(value) || !isPlainRecord(other)) return true;
  return isSameValue(value.rows, other.rows) && isSameValue(value.columns, other.columns);
}

/** Returns the text, or the cells of a table in the order of the other version, which may have other rows and columns. */
function partsOf(value: PlainValue | undefined, other: PlainValue | undefined): readonly (PlainValue | undefined)[] {
  if (!isPlainRecord(value)) return [value];
  if (isSameSize(value, other)) return Array.isArray(value.cells) ? value.cells : [];
  try {
    return followTableCells(normalizeTable(other), normalizeTable(value));
  } catch {
    // A newer version has created the table.
    return [];
  }
}

const textOfPart = (part: PlainValue | undefined) => String((isPlainRecord(part) ? part.text : part) ?? '');

/** Returns whether the text contains the letters in the same order. */
function containsLetters(text: string, letters: string): boolean {
  let at = 0;
  for (const letter of letters) {
    const found = text.indexOf(letter, at);
    if (found < 0) return false;
    at = found + letter.length;
  }
  return true;
}

/**
 * Applies the edits to the newer content. If both changed the same thing, the edits win: usually the newer content only
 * contains an earlier version of them, whose confirmation was lost. With `texts`, we know whether it does: words of others
 * are merged, and texts with newer words are not deleted.
 */
export function withRowEdits(newer: BoardContent, edits: RowEdits): BoardContent {
  const { mine, texts } = edits;
  if (!edits.base) return withRecordsOf(newer, mine);
  const base = texts ? withArrivedTexts(newer, { base: edits.base, mine, texts }) : edits.base;
  const content = withEdits(newer, { base, mine }, texts ? ALL_MERGED : NONE_MERGED);
  const deletedIds = texts ? findDeletedTexts(newer, { base, mine }) : [];
  return deletedIds.length ? revertStep(content, describeStep(newer, removeNodes(newer, deletedIds))).content : content;
}

/** Otherwise, earlier words of this window that the newer content contains would be merged with the latest ones. */
function withArrivedTexts(
  newer: BoardContent,
  { base, mine, texts }: { base: BoardContent; mine: BoardContent; texts: WrittenTexts },
): BoardContent {
  const dataOf = ({ nodes }: BoardContent) => new Map(nodes.map(({ id, data }) => [id, data]));
  const [newerData, ownData] = [dataOf(newer), dataOf(mine)];
  const nodes = base.nodes.map((node) => {
    const data = newerData.get(node.id) ?? {};
    const own = ownData.get(node.id);
    const arrived = MERGED_DATA_KEYS.filter((key) => {
      // Skip fields without unsaved edits. Otherwise, their old value would count as an edit and replace that of others.
      const isEdited = !own || !isSameValue(node.data[key], own[key]);
      return isEdited && !isSameValue(node.data[key], data[key]) && texts.hasWritten(node.id, key, data[key]);
    });
    if (!arrived.length) return node;
    return { ...node, data: { ...node.data, ...Object.fromEntries(arrived.map((key) => [key, data[key] ?? null])) } };
  });
  return { ...base, nodes };
}

/** Returns the ids of texts that are deleted in `mine`, but edited in `newer`. */
export function findDeletedTexts(
  newer: BoardContent,
  { base, mine }: { base: BoardContent; mine: BoardContent },
): string[] {
  const ownIds = new Set(mine.nodes.map(({ id }) => id));
  const deleted = new Map(base.nodes.flatMap(({ id, data }) => (ownIds.has(id) ? [] : [[id, data]])));
  const isEdited = ({ id, data }: BoardNode) => {
    const before = deleted.get(id);
    return before !== undefined && TEXT_FIELDS.some((field) => !isSameValue(before[field], data[field]));
  };
  return newer.nodes.filter(isEdited).map(({ id }) => id);
}

/**
 * Applies the changes of others to the server's content that this window knows. In texts that both have changed, `mine` also
 * has the unsynced words of this window, so only the words of others are added.
 */
export function withChangesOfOthers(stored: BoardContent, changes: RowEdits): BoardContent {
  return withEdits(stored, changes, ALL_MERGED);
}

/** `merged` are the fields of which both versions are merged. In others, the edits replace the newer content. */
function withEdits(newer: BoardContent, { mine, base }: RowEdits, merged: ReadonlySet<string>): BoardContent {
  if (!base) return withRecordsOf(newer, mine);
  const lists = COLLECTIONS.map(({ key }) => [key, updatedBase(base[key], mine[key], newer[key], merged)]);
  const rest = updatedFields({ ...base }, { ...mine }, { ...newer }, merged, SHARED_MAPS);
  // This merges by undoing: `rest` is treated as a step after `mine`, and that step is reverted.
  return revertStep(newer, describeStep(mine, { ...rest, ...Object.fromEntries(lists) })).content;
}

/** Returns the base, updated with the other side's version wherever the edits changed something. */
function updatedBase(
  base: readonly StoredRecord[],
  mine: readonly StoredRecord[],
  theirs: readonly StoredRecord[],
  merged: ReadonlySet<string>,
) {
  const byId = (records: readonly StoredRecord[]) => new Map(records.map((record) => [record.id, record]));
  const [before, own, other] = [byId(base), byId(mine), byId(theirs)];
  const arrived = theirs.filter(({ id }) => own.has(id) && !before.has(id));
  const known = base.map((record) => {
    const [edited, there] = [own.get(record.id), other.get(record.id)];
    if (!there || edited === record) return record;
    return edited ? updatedFields(record, edited, there, merged, RECORD_MAPS) : there;
  });
  return [...known, ...arrived];
}

type Fields = Readonly<Record<string, unknown>>;

const NONE_MERGED: ReadonlySet<string> = new Set();
const ALL_MERGED: ReadonlySet<string> = new Set(MERGED_DATA_KEYS);
/** The fields of the node data that are maps themselves. */
const DATA_MAPS: ReadonlySet<string> = new Set(['textStyle']);

function updatedFields(
  base: Fields,
  mine: Fields,
  theirs: Fields,
  merged: ReadonlySet<string>,
  maps?: ReadonlySet<string>,
): Fields {
  const fields = Object.keys({ ...base, ...mine }).map((field) => {
    const [before, own, other] = [base[field], mine[field], theirs[field]];
    if (isSameValue(before, own)) return [field, before];
    // Compare the entries of a list one by one. Otherwise, the edits would remove the tasks that others have added.
    if (PLANNING_LISTS.some((list) => list === field)) {
      return [field, updatedBase(entriesOf(before), entriesOf(own), entriesOf(other), merged)];
    }
    // These are merged when the step is reverted.
    if (merged.has(field)) return [field, before];
    if (field === 'table') return [field, updatedTable(before, own, other)];
    if (field === 'layerStack') return [field, updatedLayers(before, own, other)];
    const isMap = maps?.has(field) && isPlainRecord(before) && isPlainRecord(own) && isPlainRecord(other);
    return [field, isMap ? updatedFields(before, own, other, merged, DATA_MAPS) : other];
  });
  return Object.fromEntries(fields.filter(([, value]) => value !== undefined));
}

/** Like `updatedBase`, but for the cells of a table. */
function updatedTable(base: unknown, mine: unknown, theirs: unknown): unknown {
  if (!base || !mine || !theirs) return theirs;
  try {
    const before = normalizeTable(base);
    const [own, other] = [normalizeTable(mine), normalizeTable(theirs)].map((table) => followTableCells(before, table));
    const cells = before.cells.map((cell, index) => {
      // Undefined if the row or column was removed.
      const [edited, there] = [own?.[index], other?.[index]];
      if (there === undefined || isSameValue(edited, cell)) return cell;
      if (edited === undefined) return there;
      return updatedFields(cell ?? EMPTY_CELL, edited ?? EMPTY_CELL, there ?? EMPTY_CELL, NONE_MERGED);
    });
    return { ...before, cells };
  } catch {
    // A newer version has created the table.
    return theirs;
  }
}

/** Like `updatedBase`, but for the settings of the layers of an image. */
function updatedLayers(base: unknown, mine: unknown, theirs: unknown): unknown {
  if (!isPlainRecord(base) || !isPlainRecord(mine) || !isPlainRecord(theirs)) return base;
  const [own, other] = [mine, theirs].map(({ layers }) => {
    return new Map(entriesOf(layers).map((layer): [unknown, Fields] => [layer.layerId, layer]));
  });
  const layers = entriesOf(base.layers).map((layer) => {
    const [edited, there] = [own?.get(layer.layerId), other?.get(layer.layerId)];
    return edited && there ? updatedFields(layer, edited, there, NONE_MERGED) : layer;
  });
  return { ...base, layers };
}

const entriesOf = (list: unknown) => (Array.isArray(list) ? (list as StoredRecord[]) : []);

/** Removes nothing, because records that are missing on one side may be new on the other. */
function withRecordsOf(content: BoardContent, mine: BoardContent): BoardContent {
  const lists = COLLECTIONS.map(({ key }) => {
    const own = new Map<string, StoredRecord>(mine[key].map((record) => [record.id, record]));
    const known = content[key].map((record) => own.get(record.id) ?? record);
    const ids = new Set(content[key].map(({ id }) => id));
    return [key, [...known, ...mine[key].filter(({ id }) => !ids.has(id))]] as const;
  });
  const schedule = PLANNING_LISTS.filter((key) => mine.planning[key]).map((key) => [
    key,
    mergePlanningLists([], content.planning[key] ?? [], mine.planning[key] ?? []),
  ]);
  const planning = { ...content.planning, ...mine.planning, ...Object.fromEntries(schedule) };
  return toBoardContent({ ...content, ...Object.fromEntries(lists), planning });
}

/** Returns null if there is nothing to undo. */
export function undoCollaborationStep(binding: CollaborationBinding, isMeant?: EntryFilter): HistoryMove | null {
  return binding.undoManager.undo(binding.snapshot, (content) => writeContent(binding, content), isMeant);
}

export function redoCollaborationStep(binding: CollaborationBinding, isMeant?: EntryFilter): HistoryMove | null {
  return binding.undoManager.redo(binding.snapshot, (content) => writeContent(binding, content), isMeant);
}

/** Writes the difference between the snapshot and the new content to the document. Returns the changed paths. */
function writeContent(binding: CollaborationBinding, next: BoardContent): ChangePath[] {
  const { doc, localOrigin, snapshot, types } = binding;
  const changes = COLLECTIONS.map(({ key, label }) => {
    const diff = diffCollectionList<StoredRecord>(snapshot[key], next[key], label);
    if (!diff.ok) throw codedError(diff.reason);
    return [key, diff.change] as const;
  });
  const planningKeys = changedKeys(snapshot.planning, next.planning);
  const metadata = (['drawStrokesMap', 'globalReferences', 'objectAnalysis'] as const).filter(
    (field) => !isSameValue(snapshot[field], next[field]),
  );
  const paths = [
    ...collectChangePaths(Object.fromEntries(changes)),
    ...planningKeys.map((key) => ['planning', key]),
    ...metadata.map((field) => ['metadata', field]),
  ];
  if (!paths.length) return paths;
  doc.transact(() => {
    for (const [key, change] of changes) writeChangeSet(types.collections[key], change as ChangeSet);
    if (planningKeys.length) writePlanningEdit(types.planning, planningKeys, next.planning);
    for (const field of metadata) types.metadata.set(field, next[field]);
  }, localOrigin);
  binding.hasPlanned ||= planningKeys.length > 0;
  binding.texts.noteEdits(types, paths, snapshot);
  binding.snapshot = next;
  return paths;
}

function changedKeys(before: PlainRecord, after: PlainRecord): string[] {
  const keys = new Set([...Object.keys(before), ...Object.keys(after)]);
  return [...keys].filter((key) => !isSameValue(before[key], after[key]));
}

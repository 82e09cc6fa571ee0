/** Local edits of a shared board: commands, planning, undo and redo, each written as one transaction. */
import { codedError, codeOf } from '../../errors/codedError.ts';
import { cloneBoardRecord, isPlainRecord, isSameValue } from '../content/plainValues.ts';
import { toBoardContent } from '../content/storedForm.ts';
import {
  type ChangePath,
  type ChangeSet,
  collectChangePaths,
  diffCollectionList,
  type StoredRecord,
} from '../editing/changes.ts';
import { applyBoardCommands } from '../editing/commands.ts';
import type { HistoryMove } from '../editing/history.ts';
import { describeStep, RECORD_MAPS, revertStep, SHARED_MAPS } from '../editing/steps.ts';
import type { BoardContent, BoardEnvelope, CommitRefusal, PlainRecord } from '../model.ts';
import { assertCollaborationDocumentIdentity, type CollaborationBinding } from './collaborationBinding.ts';
import { normalizeBoundedId } from './contractError.ts';
import { COLLECTIONS } from './documentLayout.ts';
import { assertStoredValue } from './documentValidation.ts';
import { writeChangeSet, writeFields } from './documentWriting.ts';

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
    if (undo !== 'none') binding.undoManager.record(snapshot, outcome.content, { ...undo, paths });
    const commandIds = commands.map(({ commandId }) => commandId);
    return { ok: true, changed: paths.length > 0, commandIds, snapshot: binding.snapshot };
  } catch (error) {
    const reason = (codeOf(error) ?? 'collaboration-envelope-commit-failed') as CommitRefusal;
    return { ok: false, reason, snapshot };
  }
}

/** The planning of a board is one step of undo of its own, whatever was edited before or after it. */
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

/** Edits that one side of a board's body has not stored, while the other side has taken over: the row, or the document. */
export interface RowEdits {
  mine: BoardContent;
  /** What they were made on; null when nobody knows any more. */
  base: BoardContent | null;
}

export function mergeRowEdits(binding: CollaborationBinding, edits: RowEdits): void {
  writeContent(binding, withRowEdits(binding.snapshot, edits));
}

/**
 * Where both sides have changed the same thing, the edits count: mostly the other side only holds an earlier one of them,
 * whose answer never came.
 */
export function withRowEdits(content: BoardContent, { mine, base }: RowEdits): BoardContent {
  if (!base) return withRecordsOf(content, mine);
  const lists = COLLECTIONS.map(({ key }) => [key, caughtUp(base[key], mine[key], content[key])]);
  const rest = caughtUpFields({ ...base }, { ...mine }, { ...content }, SHARED_MAPS);
  // Seen from the edited body, the one before it is a step that can be taken back.
  return revertStep(content, describeStep(mine, { ...rest, ...Object.fromEntries(lists) })).content;
}

/** The base, but as the other side has it wherever the edits have touched it. */
function caughtUp(base: readonly StoredRecord[], mine: readonly StoredRecord[], theirs: readonly StoredRecord[]) {
  const byId = (records: readonly StoredRecord[]) => new Map(records.map((record) => [record.id, record]));
  const [before, own, other] = [byId(base), byId(mine), byId(theirs)];
  const arrived = theirs.filter(({ id }) => own.has(id) && !before.has(id));
  const known = base.map((record) => {
    const [edited, there] = [own.get(record.id), other.get(record.id)];
    if (!there || edited === record) return record;
    return edited ? caughtUpFields(record, edited, there, RECORD_MAPS) : there;
  });
  return [...known, ...arrived];
}

type Fields = Readonly<Record<string, unknown>>;

function caughtUpFields(base: Fields, mine: Fields, theirs: Fields, maps?: ReadonlySet<string>): Fields {
  const fields = Object.keys({ ...base, ...mine }).map((field) => {
    const [before, own, other] = [base[field], mine[field], theirs[field]];
    if (isSameValue(before, own)) return [field, before];
    const isMap = maps?.has(field) && isPlainRecord(before) && isPlainRecord(own) && isPlainRecord(other);
    return [field, isMap ? caughtUpFields(before, own, other) : other];
  });
  return Object.fromEntries(fields.filter(([, value]) => value !== undefined));
}

/** Nothing is removed: what one side lacks may be new on the other. */
function withRecordsOf(content: BoardContent, mine: BoardContent): BoardContent {
  const lists = COLLECTIONS.map(({ key }) => {
    const own = new Map<string, StoredRecord>(mine[key].map((record) => [record.id, record]));
    const known = content[key].map((record) => own.get(record.id) ?? record);
    const ids = new Set(content[key].map(({ id }) => id));
    return [key, [...known, ...mine[key].filter(({ id }) => !ids.has(id))]] as const;
  });
  return toBoardContent({ ...content, ...Object.fromEntries(lists) });
}

/** Null when there is nothing to take back. */
export function undoCollaborationStep(binding: CollaborationBinding): HistoryMove | null {
  return binding.undoManager.undo(binding.snapshot, (content) => writeContent(binding, content));
}

export function redoCollaborationStep(binding: CollaborationBinding): HistoryMove | null {
  return binding.undoManager.redo(binding.snapshot, (content) => writeContent(binding, content));
}

/** Brings the working document from its snapshot to the new content, and answers the paths that it wrote. */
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
    if (planningKeys.length) writeFields(types.planning, next.planning);
    for (const field of metadata) types.metadata.set(field, next[field]);
  }, localOrigin);
  binding.texts.noteEdits(types, paths, snapshot);
  binding.snapshot = next;
  return paths;
}

function changedKeys(before: PlainRecord, after: PlainRecord): string[] {
  const keys = new Set([...Object.keys(before), ...Object.keys(after)]);
  return [...keys].filter((key) => !isSameValue(before[key], after[key]));
}

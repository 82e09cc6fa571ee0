/**
 * Writes plain content to a shared document. Existing records are updated field by field and key by key, so that
 * simultaneous changes of others to the same record aren't lost.
 */

import * as Y from 'yjs';
import type { ProjectId } from '../../ids.ts';
import { isPlainRecord, isSameValue } from '../content/plainValues.ts';
import type { ChangeSet } from '../editing/changes.ts';
import type { BoardContent, PlainRecord, PlainValue } from '../model.ts';
import { NESTED_FIELDS } from '../nodes/nodeKinds.ts';
import {
  BOARD_COLLABORATION_DOCUMENT_SCHEMA_VERSION,
  BOARD_COLLABORATION_SNAPSHOT_SCHEMA_VERSION,
  COLLECTIONS,
  type CollectionTypes,
  documentTypes,
  type RecordMap,
} from './documentLayout.ts';
import { canBeMissing } from './mergeFields.ts';

/** Creates the first document of a board from its content. `documentId` must be "board_collab_" followed by a UUID. */
export function createBoardCollaborationDocument({
  boardId,
  documentId,
  content,
}: {
  boardId: ProjectId;
  documentId: string;
  content: BoardContent;
}): Y.Doc {
  const document = new Y.Doc();
  const { metadata, planning, collections } = documentTypes(document);
  document.transact(() => {
    const { drawStrokesMap, globalReferences, objectAnalysis } = content;
    const fields = {
      documentSchemaVersion: BOARD_COLLABORATION_DOCUMENT_SCHEMA_VERSION,
      documentId,
      boardId,
      boardSnapshotSchemaVersion: BOARD_COLLABORATION_SNAPSHOT_SCHEMA_VERSION,
      drawStrokesMap,
      globalReferences: [...globalReferences],
      objectAnalysis,
    };
    for (const [field, value] of Object.entries(fields)) metadata.set(field, value);
    for (const [field, value] of Object.entries(content.planning)) planning.set(field, value);
    for (const { key } of COLLECTIONS) {
      writeChangeSet(collections[key], { upsert: content[key], patches: [], deleteIds: [] });
    }
  });
  return document;
}

/** Must be called inside a transaction. */
export function writeChangeSet({ records, order }: CollectionTypes, change: ChangeSet): void {
  deleteFromOrder(order, new Set(change.deleteIds));
  for (const id of change.deleteIds) records.delete(id);
  const appended: string[] = [];
  // Read once: reading the order again for each restored record would block the page for a large board.
  const ids = change.placeAfter?.size ? order.toArray() : [];
  for (const record of change.upsert) {
    const shared = records.get(record.id);
    if (shared) {
      writeRecord(shared, record as PlainRecord);
      continue;
    }
    records.set(record.id, sharedRecord(record as PlainRecord));
    if (!change.placeAfter?.has(record.id)) {
      appended.push(record.id);
      continue;
    }
    const index = indexBehind(ids, change.placeAfter.get(record.id) ?? null);
    order.insert(index, [record.id]);
    ids.splice(index, 0, record.id);
  }
  if (appended.length) order.push(appended);
  for (const { id, patch } of change.patches) {
    const shared = records.get(id);
    for (const [field, value] of Object.entries(shared ? patch : {})) patchField(shared as RecordMap, field, value);
  }
}

/** Replaces the fields of a shared map. Values that haven't changed are not written again. */
export function writeFields(shared: Y.Map<unknown>, fields: PlainRecord): void {
  for (const field of [...shared.keys()]) {
    if (Object.hasOwn(fields, field)) continue;
    // Yjs deletes only the value that this window knows. Then others can't find out which of their layers it had received.
    if (canBeMissing(field)) shared.set(field, null);
    shared.delete(field);
  }
  for (const [field, value] of Object.entries(fields)) {
    if (!isSameValue(shared.get(field), value)) shared.set(field, value);
  }
}

/** Removes all occurrences of the ids. */
export function deleteFromOrder(order: Y.Array<string>, ids: ReadonlySet<string>): void {
  if (!ids.size) return;
  for (const [index, id] of [...order.toArray().entries()].reverse()) {
    if (ids.has(id)) order.delete(index);
  }
}

/** Returns the end of the order if the other record no longer exists. */
function indexBehind(ids: readonly string[], behind: string | null): number {
  if (behind === null) return 0;
  return ids.indexOf(behind) + 1 || ids.length;
}

function sharedRecord(record: PlainRecord): RecordMap {
  return new Y.Map(Object.entries(record).map(([field, value]) => [field, sharedValue(field, value)]));
}

function sharedValue(field: string, value: PlainValue): unknown {
  return NESTED_FIELDS.has(field) && isPlainRecord(value) ? new Y.Map(Object.entries(value)) : value;
}

/** Doesn't remove the `selected` field of older versions, because special rules apply to that change. */
function writeRecord(shared: RecordMap, record: PlainRecord): void {
  for (const field of [...shared.keys()]) {
    if (field !== 'selected' && !Object.hasOwn(record, field)) shared.delete(field);
  }
  for (const [field, value] of Object.entries(record)) {
    const current = shared.get(field);
    if (current instanceof Y.Map && isPlainRecord(value)) writeFields(current, value);
    else if (!isSameValue(current, value)) shared.set(field, sharedValue(field, value));
  }
}

/** Patches a field. A nested field that was stored as one value is converted to a shared map. */
function patchField(shared: RecordMap, field: string, value: PlainValue): void {
  const current = shared.get(field);
  if (!NESTED_FIELDS.has(field) || !isPlainRecord(value)) shared.set(field, value);
  else if (current instanceof Y.Map) for (const [key, item] of Object.entries(value)) current.set(key, item);
  else
    shared.set(field, sharedValue(field, isPlainRecord(current) ? { ...(current as PlainRecord), ...value } : value));
}

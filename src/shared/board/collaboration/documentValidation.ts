/** Validates a shared document. The error code names the first rule that is broken. */

import * as Y from 'yjs';
import type { ProjectId } from '../../ids.ts';
import { isPlainRecord } from '../content/plainValues.ts';
import { isOwnDocument, refersOnlyToBoard } from '../content/recordRules.ts';
import type { CollectionKey } from '../editing/changes.ts';
import type { BoardEdge, PlainRecord } from '../model.ts';
import { contractError, normalizeBoundedId } from './contractError.ts';
import {
  BOARD_COLLABORATION_DOCUMENT_SCHEMA_VERSION,
  BOARD_COLLABORATION_MAX_RECORDS,
  BOARD_COLLABORATION_SNAPSHOT_SCHEMA_VERSION,
  COLLECTIONS,
  type CollectionDescriptor,
  type CollectionTypes,
  type DocumentTypes,
  documentTypes,
  EXPECTED_TOP_LEVEL_TYPES,
  METADATA_FIELDS,
  normalizeBoardCollaborationDocumentId,
  orderedRecordIds,
} from './documentLayout.ts';

export interface DocumentExpectation {
  boardId: ProjectId;
  /** If missing, any document id is accepted. */
  expectedDocumentId?: string | null;
}

/**
 * Each list follows the order given by orderedRecordIds, and each record is the plain result of
 * toJSON, not a shared map.
 */
export type CollectionRecords = Record<CollectionKey, readonly (PlainRecord & { id: string })[]>;

/**
 * `types` are the live shared types of the document, while `records` were read during validation.
 * Later edits to the document show up in the first but not in the second.
 */
export interface CollaborationDocumentReading {
  boardId: ProjectId;
  documentId: string;
  documentSchemaVersion: number;
  boardSnapshotSchemaVersion: number;
  recordCount: number;
  types: DocumentTypes;
  records: CollectionRecords;
}

/** The maximum nesting depth of a value. */
const MAX_DEPTH = 100;

export function validateBoardCollaborationDocument(
  document: Y.Doc,
  { boardId, expectedDocumentId }: DocumentExpectation,
): CollaborationDocumentReading {
  normalizeBoundedId(boardId, 'board_id');
  // Yjs also lists top-level types here that came with an update and that no code has requested
  // yet. Only unknown names fail; an absent one passes this check.
  if ([...document.share.keys()].some((name) => !EXPECTED_TOP_LEVEL_TYPES.has(name))) {
    throw contractError('board_collaboration_top_level_types_invalid');
  }
  const types = documentTypes(document);
  assertPlanning(types.planning);
  const documentId = assertMetadata(types.metadata, { boardId, expectedDocumentId });
  const collections = COLLECTIONS.map((descriptor) => {
    return [descriptor.key, readCollection(descriptor, types.collections[descriptor.key], boardId)] as const;
  });
  // Object.fromEntries loses the key names for the type checker. The empty lists supply the three
  // required keys, and the lists just read replace them.
  const records: CollectionRecords = { nodes: [], edges: [], flowStrokes: [], ...Object.fromEntries(collections) };
  // readCollection limits each collection alone, but the limit also holds for their sum: two
  // collections at 60 % of it pass there and fail here. Planning entries aren't counted.
  const recordCount = collections.reduce((count, [, list]) => count + list.length, 0);
  if (recordCount > BOARD_COLLABORATION_MAX_RECORDS) throw contractError('board_collaboration_record_limit_exceeded');
  assertEdgeEnds(records);
  return {
    boardId,
    documentId,
    documentSchemaVersion: BOARD_COLLABORATION_DOCUMENT_SCHEMA_VERSION,
    boardSnapshotSchemaVersion: BOARD_COLLABORATION_SNAPSHOT_SCHEMA_VERSION,
    recordCount,
    types,
    records,
  };
}

/** Throws unless the value consists of null, strings, booleans, finite numbers, lists and plain records. */
export function assertStoredValue(value: unknown, label: string): void {
  // Holds only the containers around the current item. An object that appears twice side by side
  // is therefore accepted, while one that contains itself is not.
  const path = new Set<unknown>();
  const assert = (item: unknown, depth: number): void => {
    // The outermost value has depth 0, so a string inside 100 lists passes and one inside 101
    // fails. A cycle longer than this limit is reported as too deep, not as circular.
    if (depth > MAX_DEPTH) throw contractError(`board_collaboration_${label}_too_deep`);
    // Number.isFinite doesn't convert its argument. NaN, Infinity and undefined get past this line
    // and end as invalid below.
    if (item === null || typeof item === 'string' || typeof item === 'boolean' || Number.isFinite(item)) return;
    if (item instanceof Y.AbstractType) throw contractError(`board_collaboration_${label}_shared_type_forbidden`);
    const isList = Array.isArray(item);
    // A list that contains itself is reported as circular, a record that does so as invalid.
    if (path.has(item)) throw contractError(`board_collaboration_${label}_${isList ? 'circular' : 'invalid'}`);
    if (!isList && !isPlainRecord(item)) throw contractError(`board_collaboration_${label}_invalid`);
    path.add(item);
    for (const member of isList ? item : Object.values(item)) assert(member, depth + 1);
    path.delete(item);
  };
  assert(value, 0);
}

/** Returns one record as plain data. Throws if it is invalid. */
export function readSharedRecord(
  { label, boundToBoard }: CollectionDescriptor,
  shared: unknown,
  id: string,
  boardId: ProjectId,
): PlainRecord & { id: string } {
  if (!(shared instanceof Y.Map)) throw contractError(`board_collaboration_invalid_${label}_record_type`);
  // toJSON also turns nested shared maps into plain records, so the following checks see the same
  // shape whether a field is stored as one value or as a map.
  const record: unknown = shared.toJSON();
  // The id inside the record must equal the key under which it is stored, since other code looks
  // records up by that key.
  if (!isPlainRecord(record) || record.id !== id) throw contractError(`board_collaboration_invalid_${label}_record`);
  assertStoredValue(record, `${label}_record`);
  if (boundToBoard && !refersOnlyToBoard(record, boardId)) {
    throw contractError(`board_collaboration_${label}_board_mismatch`);
  }
  if (label === 'node' && !isOwnDocument(record)) throw contractError('board_collaboration_invalid_node_record');
  return record as PlainRecord & { id: string };
}

function assertPlanning(planning: Y.Map<unknown>): void {
  // Planning has its own check against the limit, before any of its values is walked.
  if (planning.size > BOARD_COLLABORATION_MAX_RECORDS) throw contractError('board_collaboration_record_limit_exceeded');
  for (const [field, value] of planning.entries()) {
    normalizeBoundedId(field, 'planning_field');
    assertStoredValue(value, `planning_${field}`);
  }
}

/** Validates the metadata and returns the document's id. */
function assertMetadata(metadata: Y.Map<unknown>, { boardId, expectedDocumentId }: DocumentExpectation): string {
  // Both conditions are needed: the size rejects an additional field, and the lookup rejects a map
  // of the right size in which one field has been replaced by another.
  if (metadata.size !== METADATA_FIELDS.length || !METADATA_FIELDS.every((field) => metadata.has(field))) {
    throw contractError('board_collaboration_metadata_fields_invalid');
  }
  for (const field of METADATA_FIELDS) assertStoredValue(metadata.get(field), `metadata_${field}`);
  if (metadata.get('documentSchemaVersion') !== BOARD_COLLABORATION_DOCUMENT_SCHEMA_VERSION) {
    throw contractError('board_collaboration_document_schema_invalid');
  }
  const documentId = normalizeBoardCollaborationDocumentId(metadata.get('documentId'));
  // Null and a missing id both fall back to the document's own id, so the comparison holds. A
  // given id is compared with the normalized one.
  if ((expectedDocumentId ?? documentId) !== documentId) {
    throw contractError('board_collaboration_document_id_mismatch');
  }
  if (metadata.get('boardId') !== boardId) throw contractError('board_collaboration_document_board_mismatch');
  if (metadata.get('boardSnapshotSchemaVersion') !== BOARD_COLLABORATION_SNAPSHOT_SCHEMA_VERSION) {
    throw contractError('board_collaboration_snapshot_schema_invalid');
  }
  // Only the outer shape is checked here. The values inside have already passed assertStoredValue.
  const isValid =
    isPlainRecord(metadata.get('drawStrokesMap')) &&
    Array.isArray(metadata.get('globalReferences')) &&
    isPlainRecord(metadata.get('objectAnalysis'));
  if (!isValid) throw contractError('board_collaboration_static_metadata_invalid');
  return documentId;
}

function readCollection(descriptor: CollectionDescriptor, types: CollectionTypes, boardId: ProjectId) {
  // Counts entries of the order, repeated ids included, before any record is converted.
  if (types.order.length > BOARD_COLLABORATION_MAX_RECORDS) {
    throw contractError('board_collaboration_record_limit_exceeded');
  }
  const ids = orderedRecordIds(types, (words) => contractError(`board_collaboration_${words}`));
  return ids.map((id) => readSharedRecord(descriptor, types.records.get(id), id, boardId));
}

/**
 * Needs the complete node list, so it runs after all collections are read. An edge without a
 * source or target fails too, because undefined is never among the ids.
 */
function assertEdgeEnds({ nodes, edges }: CollectionRecords): void {
  const nodeIds = new Set<unknown>(nodes.map(({ id }) => id));
  for (const { source, target } of edges as readonly Partial<BoardEdge>[]) {
    if (!nodeIds.has(source) || !nodeIds.has(target)) throw contractError('board_collaboration_orphan_edge');
  }
}

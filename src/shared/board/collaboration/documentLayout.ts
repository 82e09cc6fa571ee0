/** The structure of a board's shared document. The server uses the same structure, limits and error codes. */
import type * as Y from 'yjs';
import type { CollectionKey, CollectionLabel } from '../editing/changes.ts';
import { contractError, normalizeBoundedId } from './contractError.ts';

export const BOARD_COLLABORATION_DOCUMENT_SCHEMA_VERSION = 1;
export const BOARD_COLLABORATION_SNAPSHOT_SCHEMA_VERSION = 1;
export const BOARD_COLLABORATION_MAX_STATE_BYTES = 16 * 1024 * 1024;
export const BOARD_COLLABORATION_MAX_RECORDS = 100_000;
export const BOARD_COLLABORATION_DOCUMENT_ID_PATTERN =
  /^board_collab_[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;

/** These fields never change after the document has been created. */
export const STATIC_METADATA_FIELDS = [
  'documentSchemaVersion',
  'documentId',
  'boardId',
  'boardSnapshotSchemaVersion',
] as const;

export const METADATA_FIELDS = [
  ...STATIC_METADATA_FIELDS,
  'drawStrokesMap',
  'globalReferences',
  'objectAnalysis',
] as const;

export interface CollectionDescriptor {
  key: CollectionKey;
  /** Used in error codes. */
  label: CollectionLabel;
  mapName: string;
  orderName: string;
  /** Always empty. Older versions of the program expect it. */
  activityName: string;
  /** If true, records must not refer to another board. */
  boundToBoard: boolean;
}

export const COLLECTIONS: readonly CollectionDescriptor[] = [
  collection('nodes', 'node', 'boardNode', true),
  collection('edges', 'edge', 'boardEdge', true),
  collection('flowStrokes', 'stroke', 'boardFlowStroke', false),
];

export const EXPECTED_TOP_LEVEL_TYPES: ReadonlySet<string> = new Set([
  'boardMetadata',
  'boardPlanning',
  ...COLLECTIONS.flatMap(({ mapName, orderName, activityName }) => [mapName, orderName, activityName]),
]);

export type RecordMap = Y.Map<unknown>;

export interface CollectionTypes {
  label: CollectionLabel;
  records: Y.Map<RecordMap>;
  order: Y.Array<string>;
  activity: Y.Map<unknown>;
}

export interface DocumentTypes {
  metadata: Y.Map<unknown>;
  planning: Y.Map<unknown>;
  collections: Record<CollectionKey, CollectionTypes>;
}

/** Throws if one of the names is already used for another type. */
export function documentTypes(document: Y.Doc): DocumentTypes {
  const planningCode = 'board_collaboration_planning_type_invalid';
  const metadata = readType(() => document.getMap('boardMetadata'), 'board_collaboration_metadata_type_invalid');
  const planning = readType(() => document.getMap('boardPlanning'), planningCode);
  const collections = COLLECTIONS.map(({ key, label, mapName, orderName, activityName }) => {
    const read = (): CollectionTypes => ({
      label,
      records: document.getMap(mapName),
      order: document.getArray(orderName),
      activity: document.getMap(activityName),
    });
    const types = readType(read, `board_collaboration_${label}_types_invalid`);
    if (types.activity.size) throw contractError(`board_collaboration_${label}_activity_forbidden`);
    return [key, types] as const;
  });
  return { metadata, planning, collections: Object.fromEntries(collections) as DocumentTypes['collections'] };
}

/**
 * A document gets its id when it is created. If a later update writes an id, it comes from another document of the board:
 * sharing has ended and started again while a computer was asleep. Merging both would bring back deleted records, and Yjs
 * may keep either id.
 */
export function writesDocumentId({ doc, changed }: Y.Transaction): boolean {
  const metadata = doc.share.get('boardMetadata');
  return [...changed].some(([type, fields]) => type === metadata && fields.has('documentId'));
}

/** Returns whether the transaction deletes nodes of the board. */
export function deletesNodes({ changed }: Y.Transaction, { collections }: DocumentTypes): boolean {
  const { records } = collections.nodes;
  const ids = (changed as ReadonlyMap<unknown, ReadonlySet<string | null>>).get(records) ?? [];
  return [...ids].some((id) => id !== null && !records.has(id));
}

/** Returns the record ids in board order. Throws if the order and the records don't match. */
export function orderedRecordIds({ label, records, order }: CollectionTypes, refuse: (words: string) => Error) {
  const ids = new Set<string>();
  for (const entry of order.toArray()) {
    const id = normalizeBoundedId(entry, `${label}_id`);
    if (ids.has(id)) throw refuse(`duplicate_${label}_order_id`);
    if (!records.has(id)) throw refuse(`missing_${label}_order_record`);
    ids.add(id);
  }
  if (ids.size !== records.size) throw refuse(`incomplete_${label}_order`);
  return [...ids];
}

/** Returns the id of the board. Everything after the prefix belongs to it, even if it contains colons. */
export function parseBoardCollaborationDocumentName(name: unknown): string {
  if (typeof name !== 'string' || !name.startsWith('board:')) {
    throw contractError('board_collaboration_document_name_invalid', 'collaboration-access-denied');
  }
  return normalizeBoundedId(name.slice('board:'.length), 'board_id');
}

export function normalizeBoardCollaborationDocumentId(value: unknown): string {
  if (typeof value === 'string' && BOARD_COLLABORATION_DOCUMENT_ID_PATTERN.test(value)) return value;
  throw contractError('board_collaboration_document_id_invalid');
}

function collection(
  key: CollectionKey,
  label: CollectionLabel,
  prefix: string,
  boundToBoard: boolean,
): CollectionDescriptor {
  const names = { mapName: `${prefix}s`, orderName: `${prefix}Order`, activityName: `${prefix}Activity` };
  return { key, label, ...names, boundToBoard };
}

function readType<Type>(read: () => Type, code: string): Type {
  try {
    return read();
  } catch {
    throw contractError(code);
  }
}

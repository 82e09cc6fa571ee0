/** Checks the encoded states and updates of shared boards before they are read, stored or applied. */
import * as Y from 'yjs';
import { type CollectionKey, idsOf, keepsOrder } from '../editing/changes.ts';
import { contractError } from './contractError.ts';
import {
  BOARD_COLLABORATION_MAX_STATE_BYTES,
  COLLECTIONS,
  documentTypes,
  STATIC_METADATA_FIELDS,
  writesDocumentId,
} from './documentLayout.ts';
import { repairMergedDocument } from './documentRepair.ts';
import {
  type CollaborationDocumentReading,
  type DocumentExpectation,
  validateBoardCollaborationDocument,
} from './documentValidation.ts';
import { watchSelection } from './selectionRules.ts';

/**
 * A summary of a validated document, which makes it unnecessary to validate the document again. It doesn't refer to the
 * document, so it can outlive it.
 */
export interface CollaborationDocumentBaseline {
  metadata: Readonly<Record<(typeof STATIC_METADATA_FIELDS)[number], unknown>>;
  orders: Readonly<Record<CollectionKey, readonly string[]>>;
}

/**
 * The bytes to store, together with the content read from exactly these bytes. They are one value, so that the content
 * of one document can't be stored with the state of another.
 */
export interface DurableCollaborationDocument {
  readonly stateBytes: Uint8Array;
  /** Missing if the update changed nothing. */
  readonly contract?: CollaborationDocumentReading & { stateByteLength: number };
}

export interface CollaborationUpdatePreview {
  changed: boolean;
  /** A copy of the document with the update applied. The caller must destroy it. */
  document: Y.Doc;
  durable: DurableCollaborationDocument;
  /** Additional changes from `mend`. Apply them after the update and send them to everybody, including the author. */
  repair: Uint8Array | null;
}

export interface PreviewOptions {
  /** The encoded state of the current document. */
  currentStateBytes?: Uint8Array | undefined;
  /** The result of the last validation of the current document. */
  currentBaseline?: CollaborationDocumentBaseline | undefined;
  /**
   * Set this when merging edits of several people. Conflicts between valid edits are then repaired instead of rejected.
   */
  mend?: boolean;
}

const sealed = new WeakSet<object>();

export function decodeBoardCollaborationDocument(bytes: unknown, expected: DocumentExpectation) {
  assertStateBytes(bytes);
  const document = new Y.Doc();
  return orDestroy(document, () => {
    Y.applyUpdate(document, bytes);
    return { document, contract: validateBoardCollaborationDocument(document, expected) };
  });
}

export function encodeBoardCollaborationDocument(document: Y.Doc, expected: DocumentExpectation) {
  const contract = validateBoardCollaborationDocument(document, expected);
  const stateBytes = Y.encodeStateAsUpdate(document);
  assertStateBytes(stateBytes);
  return { contract, stateBytes };
}

/** Checks whether the update may be applied, without changing the document. Throws if it may not. */
export function previewBoardCollaborationUpdate(
  document: Y.Doc,
  update: unknown,
  expected: DocumentExpectation,
  { currentStateBytes, currentBaseline, mend = false }: PreviewOptions = {},
): CollaborationUpdatePreview {
  assertStateBytes(update);
  const currentBytes = currentStateBytes === undefined ? Y.encodeStateAsUpdate(document) : currentStateBytes;
  assertByteArray(currentBytes);
  const copy = new Y.Doc();
  return orDestroy(copy, () => {
    if (currentBytes.length) Y.applyUpdate(copy, currentBytes);
    const effectiveUpdate = Y.diffUpdate(update, Y.encodeStateVector(copy));
    const selection = watchSelection(copy);
    let isReplaced = false;
    copy.once('afterTransaction', (transaction: Y.Transaction) => {
      isReplaced = currentBytes.length > EMPTY_STATE_BYTES && writesDocumentId(transaction);
    });
    try {
      Y.applyUpdate(copy, update);
    } finally {
      selection.stop();
    }
    const { repair, mendedIds } = mend ? repairOf(copy) : { repair: null, mendedIds: new Set<string>() };
    const stateBytes = Y.encodeStateAsUpdate(copy);
    assertStateBytes(stateBytes);
    if (haveSameBytes(stateBytes, currentBytes)) {
      return { changed: false, document: copy, durable: seal({ stateBytes }), repair };
    }
    const contract = validateBoardCollaborationDocument(copy, expected);
    if (isReplaced) throw contractError('board_collaboration_metadata_mismatch');
    selection.assertAllowed(effectiveUpdate, document);
    const baseline = currentBaseline ?? baselineOf(document, currentBytes, expected);
    if (baseline) assertCompatible(baseline, createBoardCollaborationDocumentBaseline(contract), mendedIds);
    const durable = seal({ stateBytes, contract: { ...contract, stateByteLength: stateBytes.length } });
    return { changed: true, document: copy, durable, repair };
  });
}

export function createBoardCollaborationDocumentBaseline(
  reading: CollaborationDocumentReading,
): CollaborationDocumentBaseline {
  const { types, records } = reading ?? {};
  const metadata = STATIC_METADATA_FIELDS.map((field) => [field, types?.metadata?.get(field)] as const);
  // Objects and lists are not allowed here, because they would remain connected to the document.
  const isPlain = metadata.every(
    ([, value]) => value === null || ['string', 'number', 'boolean'].includes(typeof value),
  );
  if (!isPlain || !COLLECTIONS.every(({ key }) => Array.isArray(records?.[key]))) throw invalidBaseline();
  return Object.freeze({
    metadata: Object.freeze(Object.fromEntries(metadata)) as CollaborationDocumentBaseline['metadata'],
    orders: Object.freeze({
      nodes: Object.freeze(idsOf(records.nodes)),
      edges: Object.freeze(idsOf(records.edges)),
      flowStrokes: Object.freeze(idsOf(records.flowStrokes)),
    }),
  });
}

export function readBoardCollaborationDurableDocument(value: unknown): DurableCollaborationDocument {
  const document = value as DurableCollaborationDocument | null | undefined;
  if (!document || !sealed.has(document) || !(document.stateBytes instanceof Uint8Array)) {
    throw contractError('board_collaboration_durable_document_unsealed');
  }
  return document;
}

function repairOf(document: Y.Doc) {
  const repairs: Uint8Array[] = [];
  const keep = (update: Uint8Array) => void repairs.push(update);
  document.on('update', keep);
  const mendedIds = document.transact(() => repairMergedDocument(documentTypes(document)));
  document.off('update', keep);
  return { repair: repairs[0] ?? null, mendedIds };
}

/** Returns null for an empty document: there is no earlier content that the update could contradict. */
function baselineOf(document: Y.Doc, currentBytes: Uint8Array, expected: DocumentExpectation) {
  const isEmpty = currentBytes.length <= EMPTY_STATE_BYTES;
  return isEmpty
    ? null
    : createBoardCollaborationDocumentBaseline(validateBoardCollaborationDocument(document, expected));
}

const EMPTY_STATE_BYTES = 2;

function assertCompatible(
  current: CollaborationDocumentBaseline,
  next: CollaborationDocumentBaseline,
  mendedIds: ReadonlySet<string>,
): void {
  if (!current.metadata || !COLLECTIONS.every(({ key }) => Array.isArray(current.orders?.[key]))) {
    throw invalidBaseline();
  }
  if (STATIC_METADATA_FIELDS.some((field) => current.metadata[field] !== next.metadata[field])) {
    throw contractError('board_collaboration_metadata_mismatch');
  }
  // If a record is listed twice, one of the entries is removed, which changes the order for somebody.
  const unmended = (ids: readonly string[]) => (mendedIds.size ? ids.filter((id) => !mendedIds.has(id)) : ids);
  if (!COLLECTIONS.every(({ key }) => keepsOrder(unmended(current.orders[key]), unmended(next.orders[key])))) {
    throw contractError('board_collaboration_order_mismatch');
  }
}

function invalidBaseline() {
  return contractError('board_collaboration_document_baseline_invalid');
}

function seal(document: DurableCollaborationDocument): DurableCollaborationDocument {
  sealed.add(Object.freeze(document));
  return document;
}

function orDestroy<Result>(document: Y.Doc, use: () => Result): Result {
  try {
    return use();
  } catch (error) {
    document.destroy();
    throw error;
  }
}

function assertByteArray(value: unknown): asserts value is Uint8Array {
  if (!(value instanceof Uint8Array)) throw contractError('board_collaboration_state_bytes_invalid');
}

function assertStateBytes(value: unknown): asserts value is Uint8Array {
  assertByteArray(value);
  if (!value.length || value.length > BOARD_COLLABORATION_MAX_STATE_BYTES) {
    throw contractError('board_collaboration_state_size_invalid');
  }
}

function haveSameBytes(first: Uint8Array, second: Uint8Array): boolean {
  if (first.length !== second.length) return false;
  for (let index = 0; index < first.length; index += 1) {
    if (first[index] !== second[index]) return false;
  }
  return true;
}

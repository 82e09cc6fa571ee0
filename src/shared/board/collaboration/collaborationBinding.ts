/**
 * A window's working copy of a shared board. Incoming updates are first applied to a second document, so that invalid
 * ones never reach the document that is being edited. All changes whose origin isn't `REMOTE_ORIGIN` have to be sent to
 * the server.
 */
import * as Y from 'yjs';
import { codedError } from '../../errors/codedError.ts';
import type { ProjectId } from '../../ids.ts';
import { refersOnlyToBoard } from '../content/recordRules.ts';
import { type BoardHistory, createBoardHistory, type UndoEntry } from '../editing/history.ts';
import type { BoardContent } from '../model.ts';
import { type ConcurrentTexts, createConcurrentTexts, type Reconnection, type TextMerge } from './concurrentTexts.ts';
import { contractError, normalizeBoundedId } from './contractError.ts';
import {
  BOARD_COLLABORATION_DOCUMENT_SCHEMA_VERSION,
  COLLECTIONS,
  type DocumentTypes,
  documentTypes,
  normalizeBoardCollaborationDocumentId,
} from './documentLayout.ts';
import { RECORD_NORMALIZERS, readBoardDocument, rereadBoardDocument, watchDocument } from './documentReading.ts';
import { repairMergedDocument } from './documentRepair.ts';
import { joinReplacedLists, type PlanningLists, readPlanningLists, writePlanningLists } from './planningDocument.ts';

export interface CollaborationBinding {
  readonly boardId: ProjectId;
  /** The id that the connection reported. */
  documentId?: string | undefined;
  readonly doc: Y.Doc;
  readonly types: DocumentTypes;
  validationDoc: Y.Doc;
  validationTypes: DocumentTypes;
  /** Applies every update of the working document to the validation document. */
  readonly validationMirrorHandler: (update: Uint8Array) => void;
  readonly undoManager: BoardHistory;
  readonly undoEntries: readonly UndoEntry[];
  readonly redoEntries: readonly UndoEntry[];
  readonly localOrigin: object;
  readonly texts: ConcurrentTexts;
  /** Whether this window has edited the planning. Then it restores what Yjs drops from simultaneous edits. */
  hasPlanned: boolean;
  /** The content of the working document as plain data. It is always up to date. */
  snapshot: BoardContent;
}

export const REMOTE_ORIGIN = 'board-collaboration-remote';
/** The origin of repairs after a merge. They are sent to the server, but can't be undone. */
export const REPAIR_ORIGIN = 'board-collaboration-mending';

export function createCollaborationBinding({
  boardId,
  documentId,
  state,
}: {
  boardId: ProjectId;
  documentId?: string;
  state: Uint8Array;
}): CollaborationBinding {
  const doc = documentOf(state);
  const validationDoc = documentOf(state);
  const types = documentTypes(doc);
  assertCollaborationDocumentIdentity({ boardId, documentId, types });
  const undoManager = createBoardHistory();
  const binding: CollaborationBinding = {
    boardId,
    documentId,
    doc,
    types,
    validationDoc,
    validationTypes: documentTypes(validationDoc),
    validationMirrorHandler: (update) => Y.applyUpdate(binding.validationDoc, update),
    undoManager,
    undoEntries: undoManager.undoEntries,
    redoEntries: undoManager.redoEntries,
    localOrigin: {},
    texts: createConcurrentTexts(),
    hasPlanned: false,
    snapshot: readBoardDocument(types),
  };
  doc.on('update', binding.validationMirrorHandler);
  return binding;
}

/**
 * Applies a remote update or complete state. If it would break the document, throws an error with a code and leaves the
 * board unchanged. Describe the `reconnection` if others may have edited the board while there was no connection.
 */
export function applyRemoteUpdate(
  binding: CollaborationBinding,
  update: Uint8Array,
  reconnection: Reconnection = {},
): BoardContent {
  const { doc, validationDoc, validationTypes } = binding;
  const changes = watchDocument(validationTypes);
  const repairs: Uint8Array[] = [];
  const keepRepair = (repair: Uint8Array, origin: unknown) => {
    if (origin === REPAIR_ORIGIN) repairs.push(repair);
  };
  let merges: TextMerge[] = [];
  let planning: PlanningLists = [];
  const planningBefore = readPlanningLists(validationTypes.planning);
  const findMerges = (transaction: Y.Transaction) => {
    merges = binding.texts.mergesFor(validationTypes, transaction, reconnection);
    if (binding.hasPlanned) planning = joinReplacedLists(validationTypes.planning, planningBefore, transaction);
  };
  validationDoc.on('update', keepRepair);
  let snapshot: BoardContent;
  try {
    validationDoc.once('afterTransaction', findMerges);
    Y.applyUpdate(validationDoc, update, REMOTE_ORIGIN);
    assertCollaborationDocumentIdentity({ ...binding, types: validationTypes });
    validationDoc.transact(() => {
      repairMergedDocument(validationTypes);
      binding.texts.writeMerges(validationTypes, merges);
      writePlanningLists(validationTypes.planning, planning);
    }, REPAIR_ORIGIN);
    validateChangedRecords(
      binding,
      COLLECTIONS.map(({ key, mapName }) => [mapName, changes.records[key]]),
    );
    snapshot = rereadBoardDocument(binding.snapshot, validationTypes, changes);
  } catch (error) {
    validationDoc.destroy();
    binding.validationDoc = documentOf(Y.encodeStateAsUpdate(doc));
    binding.validationTypes = documentTypes(binding.validationDoc);
    throw error;
  } finally {
    changes.stop();
    validationDoc.off('update', keepRepair);
  }
  Y.applyUpdate(doc, update, REMOTE_ORIGIN);
  for (const repair of repairs) Y.applyUpdate(doc, repair, REPAIR_ORIGIN);
  binding.snapshot = snapshot;
  return snapshot;
}

/** Checks that the document belongs to this board, and returns its id. */
export function assertCollaborationDocumentIdentity({
  boardId,
  documentId: announced,
  types: { metadata },
}: Pick<CollaborationBinding, 'boardId' | 'documentId' | 'types'>): string {
  if (metadata.get('documentSchemaVersion') !== BOARD_COLLABORATION_DOCUMENT_SCHEMA_VERSION) {
    throw codedError('unsupported-collaboration-document-schema');
  }
  const documentId = normalizeBoardCollaborationDocumentId(metadata.get('documentId'));
  if ((announced ?? documentId) !== documentId) throw codedError('collaboration-document-bootstrap-mismatch');
  if (metadata.get('boardId') !== boardId) throw codedError('collaboration-document-board-mismatch');
  return documentId;
}

/** Validates only the records that an update has changed. Deleted records need no validation. */
export function validateChangedRecords(
  { boardId, validationTypes }: Pick<CollaborationBinding, 'boardId' | 'validationTypes'>,
  changedIdsByMap: Iterable<readonly [mapName: string, ids: Iterable<string>]>,
): void {
  for (const [mapName, ids] of changedIdsByMap) {
    const collection = COLLECTIONS.find((descriptor) => descriptor.mapName === mapName);
    if (!collection) continue;
    const { key, label, boundToBoard } = collection;
    const { records } = validationTypes.collections[key];
    for (const id of ids) {
      normalizeBoundedId(id, `${label}_id`);
      if (!records.has(id)) continue;
      const record = RECORD_NORMALIZERS[key](records.get(id)?.toJSON?.());
      if (record.id !== id) throw codedError(`invalid-${label}-record-id`);
      if (boundToBoard && !refersOnlyToBoard(record, boardId)) {
        throw contractError(`board_collaboration_${label}_board_mismatch`);
      }
    }
  }
}

/** Also works if the binding was created only partially. */
export function disposeCollaborationBinding(binding: Partial<CollaborationBinding>): void {
  const { doc, undoManager, validationDoc, validationMirrorHandler } = binding;
  undoManager?.destroy();
  if (validationMirrorHandler) doc?.off('update', validationMirrorHandler);
  validationDoc?.destroy();
  doc?.destroy();
}

function documentOf(state: Uint8Array): Y.Doc {
  const document = new Y.Doc();
  Y.applyUpdate(document, state, REMOTE_ORIGIN);
  return document;
}

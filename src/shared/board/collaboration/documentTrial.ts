/**
 * A fast check for updates of a shared document. The full preview reads a large board several times, which would block
 * the main process and the server at every move of a node. This module keeps a second copy of the document and reads
 * only what an update has changed. Updates that don't pass this check go through the full preview, which makes the
 * final decision and provides the error codes.
 */

import * as Y from 'yjs';
import type { ProjectId } from '../../ids.ts';
import { type LooseRecord, recordOf, textOf } from '../../records/looseValues.ts';
import { isSameValue } from '../content/plainValues.ts';
import { keepsOrder } from '../editing/changes.ts';
import type { PlainRecord } from '../model.ts';
import { nodeKindOf } from '../nodes/nodeKinds.ts';
import {
  type CollaborationUpdatePreview,
  previewBoardCollaborationUpdate,
} from './boardCollaborationDocumentContract.ts';
import { contractError, normalizeBoundedId } from './contractError.ts';
import {
  BOARD_COLLABORATION_MAX_RECORDS,
  BOARD_COLLABORATION_MAX_STATE_BYTES,
  COLLECTIONS,
  type DocumentTypes,
  documentTypes,
  orderedRecordIds,
} from './documentLayout.ts';
import { type DocumentChanges, watchDocument } from './documentReading.ts';
import { repairMergedDocument } from './documentRepair.ts';
import { assertStoredValue, type DocumentExpectation, readSharedRecord } from './documentValidation.ts';
import { type SelectedRecords, trackSelectedRecords, watchSelection } from './selectionRules.ts';

export interface TrialOutcome extends Pick<CollaborationUpdatePreview, 'changed' | 'repair'> {
  /** Whether the update changes the planning, which belongs to the whole project. */
  changesPlanning: boolean;
  /** The image documents that the update adds to nodes. */
  imageDocuments: readonly AddedImageDocument[];
  /** The ids of the pages, sheets, slides and files that the update adds to cards. */
  cardDocuments: readonly string[];
  removedNodeIds: readonly string[];
  /** The changed records and fields after the update, as plain data. Can include others that have not changed. */
  content: readonly unknown[];
}

export interface AddedImageDocument {
  id: string;
  /** The original, if the node is a copy. */
  sourceId?: string;
  sourceBoardId?: ProjectId;
}

export interface DocumentTrial {
  /** Creates the copy in advance, so that the first edit isn't delayed. */
  prepare(): void;
  /** Checks an update. Throws the error of the full preview if the update isn't allowed. */
  check(update: Uint8Array, expected: DocumentExpectation): TrialOutcome;
  /** Call this if a checked update isn't applied to the document after all. */
  forget(): void;
}

/** Fields that connect records. If they change, edits of several people may conflict and need repair. */
const TIES: ReadonlySet<unknown> = new Set(['parentId', 'source', 'target']);
/** An update can split existing items of the document, which adds a few bytes. */
const SPLITTING_BYTES = 256;

/** The document must already be valid. */
export function createDocumentTrial(document: Y.Doc): DocumentTrial {
  let copy: TrialCopy | null = null;
  document.on('update', (update: Uint8Array) => copy && Y.applyUpdate(copy.document, update));
  const drop = () => {
    copy?.document.destroy();
    copy = null;
  };
  document.on('destroy', drop);

  return {
    forget: drop,
    prepare() {
      copy ??= copyOf(document);
    },
    check(update, expected) {
      copy ??= copyOf(document);
      const waitingBefore = waitingBytes(copy.document);
      const outcome = tryUpdate(copy, update, document, expected);
      const isIncomplete = waitingBytes(copy.document) > waitingBefore;
      if (outcome && !isIncomplete) return outcome;
      drop();
      // Yjs would keep the update waiting forever, and its author would believe that it was saved.
      if (isIncomplete) throw contractError('board_collaboration_update_invalid');
      const preview = previewBoardCollaborationUpdate(document, update, expected, { mend: true });
      const [before, after] = [documentTypes(document), documentTypes(preview.document)];
      const changesPlanning = !isSameValue(before.planning.toJSON(), after.planning.toJSON());
      const nodeIds = [...after.collections.nodes.records.keys()];
      const imageDocuments = addedImageDocuments(before, after, nodeIds);
      const cardDocuments = addedCardDocuments(before, after, nodeIds);
      const removedNodeIds = removedNodes(before, after, before.collections.nodes.records.keys());
      const { contract } = preview.durable;
      const content = contract ? [contract.records, after.metadata.toJSON(), after.planning.toJSON()] : [];
      preview.document.destroy();
      return { ...preview, changesPlanning, imageDocuments, cardDocuments, removedNodeIds, content };
    },
  };
}

interface TrialCopy {
  document: Y.Doc;
  types: DocumentTypes;
  selected: SelectedRecords;
  /** An upper limit for the size of the encoded state. */
  size: number;
}

function copyOf(document: Y.Doc): TrialCopy {
  const state = Y.encodeStateAsUpdate(document);
  const copy = new Y.Doc();
  Y.applyUpdate(copy, state);
  return { document: copy, types: documentTypes(copy), selected: trackSelectedRecords(copy), size: state.length };
}

/** Returns null if the full preview has to decide. The copy can't be used any more in that case. */
function tryUpdate(
  copy: TrialCopy,
  update: Uint8Array,
  current: Y.Doc,
  { boardId }: DocumentExpectation,
): TrialOutcome | null {
  const { document, types } = copy;
  const [topLevelCount, idsBefore] = [document.share.size, idsOf(types)];
  const changes = watchDocument(types);
  const selection = watchSelection(document, copy.selected);
  try {
    const news = Y.diffUpdate(update, Y.encodeStateVector(document));
    const written = record(copy, () => Y.applyUpdate(document, update), selection.stop);
    if (document.share.size !== topLevelCount) return null;
    if (!written) return UNCHANGED;

    const isTied = written.fields.some((field) => TIES.has(field)) || written.types.some((type) => !type._item);
    const mended = isTied ? record(copy, () => document.transact(() => repairMergedDocument(types))) : null;
    const isKnown = written.types.every((type) => type._item || isRecordType(type, types));
    if (!isKnown || copy.size > BOARD_COLLABORATION_MAX_STATE_BYTES) return null;
    if (isTied && !hasValidOrder(types, idsBefore)) return null;
    const changesPlanning = written.types.some((type: unknown) => type === types.planning);
    if (changesPlanning) assertPlanning(types.planning);
    const records = readChangedRecords(types, changes, boardId);
    const content = changesPlanning ? [...records, types.planning.toJSON()] : records;
    selection.assertAllowed(news, current);
    const before = documentTypes(current);
    const imageDocuments = addedImageDocuments(before, types, changes.records.nodes);
    const cardDocuments = addedCardDocuments(before, types, changes.records.nodes);
    const removedNodeIds = removedNodes(before, types, changes.records.nodes);
    const repair = mended?.update ?? null;
    return { changed: true, repair, changesPlanning, imageDocuments, cardDocuments, removedNodeIds, content };
  } catch {
    // The full preview finds out which rule was broken.
    return null;
  } finally {
    changes.stop();
  }
}

const UNCHANGED: TrialOutcome = {
  changed: false,
  repair: null,
  changesPlanning: false,
  imageDocuments: [],
  cardDocuments: [],
  removedNodeIds: [],
  content: [],
};

function removedNodes(before: DocumentTypes, after: DocumentTypes, nodeIds: Iterable<string>): string[] {
  const [old, current] = [before, after].map(({ collections }) => collections.nodes.records);
  return [...nodeIds].filter((id) => old?.has(id) && !current?.has(id));
}

function addedImageDocuments(
  before: DocumentTypes,
  after: DocumentTypes,
  nodeIds: Iterable<string>,
): AddedImageDocument[] {
  return [...nodeIds].flatMap((nodeId) => {
    const [old, current] = [before, after].map(({ collections }) => collections.nodes.records.get(nodeId));
    const id = textOf(dataField(current, 'imageDocRef').docId);
    if (!id || id === dataField(old, 'imageDocRef').docId) return [];
    const { docId: sourceId, boardId: sourceBoardId } = dataField(current, 'imageDocSource');
    return [{ id, ...(sourceId ? { sourceId: textOf(sourceId), sourceBoardId: textOf(sourceBoardId) } : {}) }];
  });
}

function addedCardDocuments(before: DocumentTypes, after: DocumentTypes, nodeIds: Iterable<string>): string[] {
  return [...nodeIds].flatMap((nodeId) => {
    const [old, current] = [before, after].map(({ collections }) =>
      documentOfCard(collections.nodes.records.get(nodeId)),
    );
    return current && current.id !== old?.id ? [current.id] : [];
  });
}

/** The documents that the cards of a board show, with the type of their cards. */
export function readCardDocuments({ collections }: DocumentTypes): Map<string, string> {
  const cards = [...collections.nodes.records.values()].flatMap((node) => documentOfCard(node) ?? []);
  return new Map(cards.map(({ id, type }) => [id, type]));
}

export function documentOfCard(node: unknown): { id: string; type: string } | null {
  const type = node instanceof Y.Map ? textOf(node.get('type')) : '';
  const field = nodeKindOf(type)?.documentIdField;
  const id = field && textOf(dataValue(node, field));
  return id ? { id, type } : null;
}

function dataField(node: unknown, name: string): LooseRecord {
  const value = dataValue(node, name);
  return recordOf(value instanceof Y.Map ? value.toJSON() : value);
}

function dataValue(node: unknown, name: string): unknown {
  const data: unknown = node instanceof Y.Map ? node.get('data') : null;
  return data instanceof Y.Map ? data.get(name) : recordOf(data)[name];
}

type ChangedType = Y.Transaction['changed'] extends Map<infer Type, unknown> ? Type : never;

interface Written {
  update: Uint8Array;
  types: ChangedType[];
  fields: unknown[];
}

/** Returns null if nothing was written. */
function record(copy: TrialCopy, write: () => void, done = () => {}): Written | null {
  let written: Written | null = null;
  const keep = (update: Uint8Array, _origin: unknown, _document: Y.Doc, { changed }: Y.Transaction) => {
    const fields = [...changed.values()].flatMap((names) => [...names]);
    written = { update, types: [...changed.keys()], fields };
    copy.size += update.length + SPLITTING_BYTES;
  };
  copy.document.on('update', keep);
  try {
    write();
  } finally {
    copy.document.off('update', keep);
    done();
  }
  return written;
}

/** The size of received updates that Yjs can't apply yet because earlier ones are missing. */
function waitingBytes({ store: { pendingStructs, pendingDs } }: Y.Doc): number {
  return (pendingStructs?.update.length ?? 0) + (pendingDs?.length ?? 0);
}

/** Changes outside of the planning and the records, such as metadata, need the full preview. */
function isRecordType(type: unknown, { planning, collections }: DocumentTypes): boolean {
  if (type === planning) return true;
  return COLLECTIONS.some(({ key }) => type === collections[key].records || type === collections[key].order);
}

const idsOf = ({ collections }: DocumentTypes) => COLLECTIONS.map(({ key }) => collections[key].order.toArray());

function hasValidOrder(types: DocumentTypes, idsBefore: readonly (readonly string[])[]): boolean {
  const ids = COLLECTIONS.map(({ key }) => orderedRecordIds(types.collections[key], (words) => new Error(words)));
  const count = ids.reduce((sum, list) => sum + list.length, 0);
  return (
    count <= BOARD_COLLABORATION_MAX_RECORDS && ids.every((list, index) => keepsOrder(idsBefore[index] ?? [], list))
  );
}

function assertPlanning(planning: DocumentTypes['planning']): void {
  if (planning.size > BOARD_COLLABORATION_MAX_RECORDS) throw new Error('too many fields');
  for (const [field, value] of planning.entries()) {
    normalizeBoundedId(field, 'planning_field');
    assertStoredValue(value, `planning_${field}`);
  }
}

/** Throws if one of the records is invalid. */
function readChangedRecords(
  types: DocumentTypes,
  { records: changed }: DocumentChanges,
  boardId: ProjectId,
): PlainRecord[] {
  const { nodes } = types.collections;
  const read: PlainRecord[] = [];
  for (const descriptor of COLLECTIONS) {
    const { records } = types.collections[descriptor.key];
    for (const id of changed[descriptor.key]) {
      if (!records.has(id)) continue;
      const record = readSharedRecord(descriptor, records.get(id), id, boardId);
      read.push(record);
      const { source, target } = record;
      const isLoose = [source, target].some((end) => typeof end !== 'string' || !nodes.records.has(end));
      if (descriptor.key === 'edges' && isLoose) throw new Error('orphan edge');
    }
  }
  return read;
}

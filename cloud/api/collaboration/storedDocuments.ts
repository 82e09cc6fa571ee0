/**
 * Stores shared documents in the database: their state, a readable copy of their content, and a log of the edits since
 * then.
 */
import { randomUUID } from 'node:crypto';
import * as Y from 'yjs';
import { visitFields } from '../../../src/shared/assets/assetFields.ts';
import { documentTypes } from '../../../src/shared/board/collaboration/documentLayout.ts';
import { readBoardDocument } from '../../../src/shared/board/collaboration/documentReading.ts';
import type { AddedImageDocument } from '../../../src/shared/board/collaboration/documentTrial.ts';
import { createBoardCollaborationDocument } from '../../../src/shared/board/collaboration/documentWriting.ts';
import { bindToBoard } from '../../../src/shared/board/content/boardBinding.ts';
import { toBoardContent } from '../../../src/shared/board/content/storedForm.ts';
import type { BoardContent } from '../../../src/shared/board/model.ts';
import { cleanJson, cleanJsonText, cleanText } from '../../../src/shared/records/cleanText.ts';
import { textOf } from '../../../src/shared/records/looseValues.ts';
import type { Database } from '../../contract.ts';
import { documentNameOf, type Place } from './places.ts';

type Queries = Pick<Database, 'sql'>;

export interface StateReceipt {
  documentId: string;
  serverStateRevision: string;
  serverUpdatedAt: string;
  boardRevision: number;
  boardUpdatedAt: string;
}

/** Returns the state including the edits that were logged after it was stored. */
export async function readState(database: Queries, place: Place): Promise<Uint8Array | null> {
  const rows = await database.sql<{ bytes: Uint8Array }>(
    `select state as bytes from board_collaboration_documents where name = $1
     union all select bytes from api.collaboration_updates where name = $1`,
    [documentNameOf(place)],
  );
  return rows.length ? Y.mergeUpdates(rows.map(({ bytes }) => bytes)) : null;
}

export async function readDocument(database: Queries, place: Place): Promise<Y.Doc> {
  const document = new Y.Doc();
  const state = await readState(database, place);
  if (state) Y.applyUpdate(document, state);
  return document;
}

interface LoggedUpdate {
  update: Uint8Array;
  /** Null for guests. */
  userId: string | null;
  /** The pictures that the edit adds to the board. */
  newPictures: readonly string[];
  /** All ids of pictures that the board did not contain before, also those in texts. */
  newPictureIds: readonly string[];
  /** The image documents that the edit adds to nodes. */
  imageDocuments: readonly AddedImageDocument[];
}

/** Logs an edit. New pictures and image documents in it are read from the account of its author, and from no other. */
export async function logUpdate(
  database: Queries,
  place: Place,
  { update, userId, newPictures, newPictureIds, imageDocuments }: LoggedUpdate,
): Promise<void> {
  await database.sql(
    `with logged as (insert into api.collaboration_updates (name, bytes) values ($1, $2))
     select internal.put_pictures_of_edit($3, $4, $5, $6), internal.place_nodes_of_image_documents($3, $4, $7)`,
    [documentNameOf(place), update, place.boardId, userId, newPictures, newPictureIds, JSON.stringify(imageDocuments)],
  );
}

/**
 * Returns the ids of all pictures in a document or an update, also those in texts. Ids are plain text in the binary data.
 */
export function picturesIn(bytes: Uint8Array): Set<string> {
  const text = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('latin1');
  return new Set(text.match(/(?<![0-9a-f])[0-9a-f]{64}/g));
}

/** The other names are fields of older boards. The procedure `pictures_in_fields` reads the same fields. */
const PICTURE_FIELD = /asset_?ids?$|^(?:references|left|back|right)$/i;

/**
 * Returns the contents of all fields that contain pictures. Only these fields add a picture to a board: programs also write
 * texts of other people, for example the titles of links, and somebody may have hidden the id of a private picture there.
 */
export function picturesInFields(content: unknown): Set<string> {
  const ids = new Set<string>();
  visitFields(content, (field, value) => {
    if (!PICTURE_FIELD.test(field)) return;
    for (const id of Array.isArray(value) ? value : [value]) if (textOf(id)) ids.add(textOf(id));
  });
  return ids;
}

/**
 * Returns whether an update contains only values that programs write. Others could hide an id from the checks of an edit:
 * `picturesIn` doesn't find the id of a picture in parts of a text, nor with a null character, which is removed when the
 * board is stored.
 */
export function hasPlainContent(update: Uint8Array): boolean {
  return Y.decodeUpdate(update).structs.every((struct) => {
    if (!(struct instanceof Y.Item)) return true;
    const { content, parentSub } = struct;
    if (parentSub !== null && cleanText(parentSub) !== parentSub) return false;
    if (content instanceof Y.ContentAny) return cleanJson(content.arr) === content.arr;
    return content instanceof Y.ContentType || content instanceof Y.ContentDeleted;
  });
}

/** Returns the names of the documents with logged edits that are not in the row yet. */
export async function findUnflushedDocuments(database: Queries, boardId: string): Promise<string[]> {
  const rows = await database.sql<{ name: string }>(
    `select name from board_collaboration_documents d
     where board_id = $1 and exists (select from api.collaboration_updates where name = d.name)`,
    [boardId],
  );
  return rows.map(({ name }) => name);
}

export async function readReceipt(database: Queries, place: Place): Promise<StateReceipt | null> {
  const [row] = await database.sql<{ receipt: StateReceipt | null }>(
    'select internal.read_collaboration_receipt($1) as receipt',
    [documentNameOf(place)],
  );
  return row?.receipt ?? null;
}

/** Returns null if the row no longer exists. */
export async function storeDocument(
  database: Queries,
  place: Place,
  document: Y.Doc,
  state = Y.encodeStateAsUpdate(document),
): Promise<StateReceipt | null> {
  const types = documentTypes(document);
  const { boardId, canvasId } = place;
  const body = canvasId ? bodyColumns(readBoardDocument(types)) : { planning_json: readBoardDocument(types).planning };
  const [row] = await database.sql<{ receipt: StateReceipt | null }>(
    'select internal.store_collaboration_document($1, $2, $3, $4, $5, $6) as receipt',
    [
      documentNameOf(place),
      boardId,
      canvasId,
      types.metadata.get('documentId'),
      state,
      // Remove characters that Postgres can't store. Otherwise anybody on the board could prevent it from being saved.
      cleanJsonText(JSON.stringify(body)),
    ],
  );
  return row?.receipt ?? null;
}

/** A board's content from a window, if it is newer than the row. */
export interface NewestBody {
  canvasId: string;
  content: BoardContent;
}

/**
 * Creates the missing documents of a project: one for each board and one for the planning. Existing documents stay
 * unchanged, because they are newer than any other copy. Call it in a transaction: it locks the project, so that two
 * calls at once don't replace each other's documents while people already edit them.
 */
export async function seedDocuments(database: Queries, boardId: string, newest?: NewestBody): Promise<void> {
  const canvases = await database.sql<Record<string, unknown> & { id: string }>(
    `select c.*, b.planning_json from board_canvases c join boards b on b.id = c.board_id
     where c.board_id = $1 and c.deleted_at is null for update of b`,
    [boardId],
  );
  const [row] = canvases;
  if (!row) return;
  const planning = newest?.content.planning ?? toBoardContent({ planning: row.planning_json }).planning;
  for (const canvas of canvases) {
    const place = { boardId, canvasId: canvas.id };
    if (await readReceipt(database, place)) continue;
    const content = newest?.canvasId === canvas.id ? newest.content : contentOf(canvas);
    await storeNew(database, place, { ...bindToBoard(content, boardId), planning });
  }
  const project = { boardId, canvasId: null };
  if (!(await readReceipt(database, project))) await storeNew(database, project, toBoardContent({ planning }));
}

async function storeNew(database: Queries, place: Place, content: BoardContent): Promise<void> {
  const { boardId } = place;
  const documentId = `board_collab_${randomUUID()}`;
  const document = createBoardCollaborationDocument({ boardId, documentId, content });
  await storeDocument(database, place, document);
  document.destroy();
}

function contentOf(canvas: Record<string, unknown>): BoardContent {
  return toBoardContent({
    nodes: canvas.nodes_json,
    edges: canvas.edges_json,
    flowStrokes: canvas.flow_strokes_json,
    drawStrokesMap: canvas.draw_strokes_map_json,
    globalReferences: canvas.global_references_json,
    objectAnalysis: canvas.object_analysis_json,
  });
}

function bodyColumns(content: BoardContent) {
  return {
    nodes_json: content.nodes,
    edges_json: content.edges,
    flow_strokes_json: content.flowStrokes,
    draw_strokes_map_json: content.drawStrokesMap,
    global_references_json: content.globalReferences,
    object_analysis_json: content.objectAnalysis,
  };
}

/** Reads the list of a board row's canvases, and the body of the canvas to open. */

import type { BoardCanvasEntry } from '../../../../shared/board/records.ts';
import { BOARD_BODY_JSON_COLUMNS } from '../../../../shared/board/rows/boardBodyLoadState.ts';
import { BOARD_CANVAS_NOT_FOUND } from '../../../../shared/board/saving/boardSaveCas.ts';
import { createBoardWriteError } from '../../../../shared/board/saving/boardWriteError.ts';
import type { BoardId, ProjectId } from '../../../../shared/ids.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import type { ProjectUserReadContext } from '../projectAccount.ts';
import { numberOf } from './projectRowMappers.ts';
import { COUNTED, rowOf, rowsOf } from './remoteRows.ts';

type Client = ProjectUserReadContext['client'];

export interface BoardCanvasRead {
  list: LooseRecord[];
  /** The body of the canvas that will probably be opened. */
  guess: LooseRecord | null;
}

const LIST_COLUMNS = ['name', 'position', 'created_at', 'backup_of_canvas_id'];
/** This column belongs to the whole row, not to a canvas. */
const BODY_COLUMNS = BOARD_BODY_JSON_COLUMNS.filter((column) => column !== 'planning_json');

/**
 * Requests the list and the probable body at the same time, so that opening a board waits only once. It may be started
 * before the row is known to exist, and its result may be ignored.
 */
export function startBoardCanvasRead(
  client: Client,
  boardId: ProjectId,
  canvasId: BoardId | null = null,
): Promise<BoardCanvasRead> {
  const read = readListAndGuess(client, boardId, canvasId);
  read.catch(() => {}); // Avoids an unhandled rejection if the caller ignores the result.
  return read;
}

/**
 * Returns the row with the id and body of the open canvas, and the list of canvases. Returns null if there is no row.
 */
export async function withBoardCanvasBody(
  client: Client,
  row: LooseRecord | null,
  canvasId: BoardId | null = null,
  started: Promise<BoardCanvasRead> | null = null,
): Promise<LooseRecord | null> {
  if (!row) return null;
  const boardId = String(row.id);
  const { list, guess } = await (started ?? startBoardCanvasRead(client, boardId, canvasId));
  const canvases = list.filter((canvas) => canvas.board_id === boardId && canvas.id);
  const chosen = canvases.find(({ id }) => id === canvasId) ?? canvases[0];
  // Don't return an empty body: the next save would overwrite the real one with it.
  if (!chosen) throw notFound(boardId);
  const isHit = guess !== null && guess.id === chosen.id && isAsNewAs(row, guess);
  const body = isHit ? guess : await rowOf(canvasesOf(client, boardId, BODY_COLUMNS).eq('id', chosen.id));
  if (!body) throw notFound(boardId);
  return {
    ...row,
    canvas_id: chosen.id,
    canvases: canvases.map(canvasListEntry),
    ...Object.fromEntries(BODY_COLUMNS.map((column) => [column, body[column]])),
  };
}

export function canvasListEntry({ id, name, position, backup_of_canvas_id: backup }: LooseRecord): BoardCanvasEntry {
  return {
    id: String(id),
    name: typeof name === 'string' ? name : '',
    position: Number.isSafeInteger(position) ? Number(position) : 0,
    backupOfCanvasId: typeof backup === 'string' ? backup : null,
  };
}

async function readListAndGuess(
  client: Client,
  boardId: ProjectId,
  canvasId: BoardId | null,
): Promise<BoardCanvasRead> {
  const bodies = canvasesOf(client, boardId, [...BODY_COLUMNS, 'boards(revision)']);
  const [list, guess] = await Promise.all([
    rowsOf(canvasesOf(client, boardId, LIST_COLUMNS)),
    rowOf((canvasId ? bodies.eq('id', canvasId) : bodies).limit(1)).catch(() => null),
  ]);
  return { list, guess };
}

function canvasesOf(client: Client, boardId: ProjectId, columns: readonly string[]) {
  return client
    .from('board_canvases')
    .select(['id', 'board_id', ...columns].join(', '), COUNTED)
    .eq('board_id', boardId)
    .is('deleted_at', null)
    .order('position')
    .order('created_at')
    .order('id');
}

/**
 * Row and body are read in parallel, and another user may save in between. An older body with the newer revision would
 * be accepted by the server, so the next save would undo the other user's changes.
 */
function isAsNewAs(row: LooseRecord, body: LooseRecord): boolean {
  return numberOf(recordOf(body.boards).revision ?? -1) >= numberOf(row.revision);
}

function notFound(boardId: ProjectId) {
  return createBoardWriteError(BOARD_CANVAS_NOT_FOUND, undefined, { boardId });
}

/** Reads the canvases of a board row and the body of the one to open. */
import type { LooseRecord } from '../../../../shared/ai/looseValues.ts';
import { BOARD_CANVAS_NOT_FOUND } from '../../../../shared/board/boardSaveCas.ts';
import { createBoardWriteError } from '../../../../shared/board/boardWriteError.ts';
import type { BoardCanvasEntry } from '../../../../shared/board/records.ts';
import type { ProjectUserReadContext } from '../projectAccount.ts';
import { COUNTED, rowOf, rowsOf } from './remoteRows.ts';

type Client = ProjectUserReadContext['client'];

export interface BoardCanvasRead {
  list: LooseRecord[];
  body: LooseRecord;
}

export const BOARD_CANVAS_LIST_COLUMNS = 'id, board_id, name, position, created_at, backup_of_canvas_id';
const BODY_COLUMNS = [
  'nodes_json',
  'edges_json',
  'draw_strokes_map_json',
  'flow_strokes_json',
  'global_references_json',
  'object_analysis_json',
];
export const BOARD_CANVAS_BODY_COLUMNS = ['id', 'board_id', ...BODY_COLUMNS].join(', ');

/**
 * Asks for the list and the likely body at once, so that opening a board costs one wait. It may be started before the
 * row is known to exist, and dropped.
 */
export function startBoardCanvasRead(
  client: Client,
  boardId: string,
  canvasId: string | null = null,
): Promise<BoardCanvasRead> {
  const read = readCanvases(client, boardId, canvasId);
  read.catch(() => {}); // Whoever drops the read never learns that it failed.
  return read;
}

/** The row with the open canvas: its id, its body and the list. No row stays no row. */
export async function withBoardCanvasBody(
  client: Client,
  row: LooseRecord | null,
  canvasId: string | null = null,
  started: Promise<BoardCanvasRead> | null = null,
): Promise<LooseRecord | null> {
  if (!row) return null;
  const { list, body } = await (started ?? startBoardCanvasRead(client, String(row.id), canvasId));
  return {
    ...row,
    canvas_id: body.id,
    canvases: list.map(canvasListEntry),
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

async function readCanvases(client: Client, boardId: string, canvasId: string | null): Promise<BoardCanvasRead> {
  const liveCanvases = (columns: string) =>
    client
      .from('board_canvases')
      .select(columns, COUNTED)
      .eq('board_id', boardId)
      .is('deleted_at', null)
      .order('position')
      .order('created_at')
      .order('id');
  const bodyOf = (id: string) => rowOf(liveCanvases(BOARD_CANVAS_BODY_COLUMNS).eq('id', id).limit(1));

  const [rows, guess] = await Promise.all([
    rowsOf(liveCanvases(BOARD_CANVAS_LIST_COLUMNS)),
    (canvasId ? bodyOf(canvasId) : rowOf(liveCanvases(BOARD_CANVAS_BODY_COLUMNS).limit(1))).catch(() => null),
  ]);
  const isOfBoard = (row: LooseRecord | null) =>
    row?.board_id === boardId && typeof row.id === 'string' && row.id !== '';
  const list = rows.filter(isOfBoard);
  const chosen = list.find(({ id }) => id === canvasId) ?? list[0];
  // An empty body instead would be saved over the real one.
  if (!chosen) throw notFound(boardId);
  const body = isOfBoard(guess) && guess?.id === chosen.id ? guess : await bodyOf(String(chosen.id));
  if (!body || body.board_id !== boardId || body.id !== chosen.id) throw notFound(boardId);
  return { list, body };
}

function notFound(boardId: string) {
  return createBoardWriteError(BOARD_CANVAS_NOT_FOUND, undefined, { boardId });
}

/** A board row holds one or more canvases: the first exists from the row's creation, later ones get ids of their own. */
import { type LooseRecord, recordOf } from '../../records/looseValues.ts';

export const BOARD_CANVAS_ID_SHAPE = /^cv_[A-Za-z0-9_-]{8,77}$/;
export const BOARD_CANVAS_NAME_MAX = 80;
export const BOARD_CANVAS_LIMIT = 20;

export function primaryBoardCanvasId(boardId: string): string {
  return `cv1_${boardId}`;
}

export function isCreatedBoardCanvasId(value: unknown): value is string {
  return typeof value === 'string' && BOARD_CANVAS_ID_SHAPE.test(value);
}

/** The first-canvas id of another row is refused: it would write one board's body into another. */
export function isCanvasIdOfBoard(boardId: string, canvasId: unknown): canvasId is string {
  return canvasId === primaryBoardCanvasId(boardId) || isCreatedBoardCanvasId(canvasId);
}

/** The canvas whose body the record carries. */
export function openBoardCanvasId(board: LooseRecord | null | undefined): string {
  const { id, canvasId, canvas_id } = recordOf(board);
  const boardId = String(id ?? '');
  const named = typeof canvasId === 'string' ? canvasId : canvas_id;
  return isCanvasIdOfBoard(boardId, named) ? named : primaryBoardCanvasId(boardId);
}

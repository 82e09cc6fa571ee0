/**
 * The ids of canvases. A board row contains at least one canvas, whose id is derived from the row. Additional canvases
 * have random ids.
 */
import type { ProjectId } from '../../ids.ts';
import { type LooseRecord, recordOf } from '../../records/looseValues.ts';

export const BOARD_CANVAS_ID_SHAPE = /^cv_[A-Za-z0-9_-]{8,77}$/;

export function primaryBoardCanvasId(boardId: ProjectId): string {
  return `cv1_${boardId}`;
}

export function isCreatedBoardCanvasId(value: unknown): value is string {
  return typeof value === 'string' && BOARD_CANVAS_ID_SHAPE.test(value);
}

/** Rejects the id of another row's first canvas, because it would save the content in the wrong board. */
export function isCanvasIdOfBoard(boardId: ProjectId, canvasId: unknown): canvasId is string {
  return canvasId === primaryBoardCanvasId(boardId) || isCreatedBoardCanvasId(canvasId);
}

/** Returns the id of the canvas whose content the record contains. */
export function openBoardCanvasId(board: LooseRecord | null | undefined): string {
  const { id, canvasId, canvas_id } = recordOf(board);
  const boardId = String(id ?? '');
  const named = typeof canvasId === 'string' ? canvasId : canvas_id;
  return isCanvasIdOfBoard(boardId, named) ? named : primaryBoardCanvasId(boardId);
}

/** A project holds 20 boards at most. Reaching that is told by this signal and never as a failure like any other. */

import { type CodedError, codedError } from '../../../shared/errors/codedError.ts';
import { isRecord } from '../../../shared/records/looseValues.ts';

const BOARD_CANVAS_FULL = 'board_canvas_full';

export function createBoardCanvasFullError(): CodedError {
  return codedError(BOARD_CANVAS_FULL);
}

export function isBoardCanvasFull(outcome: unknown): boolean {
  const { reason, code } = (isRecord(outcome) || Array.isArray(outcome) ? outcome : {}) as Record<string, unknown>;
  return reason === BOARD_CANVAS_FULL || code === BOARD_CANVAS_FULL;
}

/**
 * The error for a project that already has 20 boards. The user gets an explanation instead of a general failure
 * message.
 */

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

/** Validates copy requests, and the server's answers to them. */

import { isCanvasIdOfBoard, isCreatedBoardCanvasId } from '../../../../shared/board/rows/boardCanvasIds.ts';
import { normalizeBoardRevision } from '../../../../shared/board/rows/boardRevision.ts';
import type {
  BoardCopyResult,
  CopyCounts,
  CopyRefusal,
  ProjectCopyResult,
  SkippedItemCounts,
} from '../../../../shared/channels/project.ts';
import type { BoardId, ProjectId } from '../../../../shared/ids.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import {
  canvasNameOf,
  newBoardCanvasId,
  newId,
  normalizeCanvasList,
  type RandomBytes,
} from '../canvases/canvasAnswers.ts';

export interface CanvasCopy {
  sourceBoardId: ProjectId;
  canvasId: BoardId;
  targetBoardId: ProjectId;
  name: string;
  copySuffix: string | null;
  /** Identifies the copy. If the request is repeated with the same id, the server returns the existing copy. */
  newCanvasId: string;
}

/**
 * Requires 4 to 70 characters after the prefix: "board_new1" just fits with 4, while "x" is
 * refused.
 */
const GIVEN_PROJECT_ID = /^board_[A-Za-z0-9_-]{4,70}$/;
const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/;
const MAX_SUFFIX_LENGTH = 40;
/**
 * These lists fix which kinds an answer contains. A kind that the server adds is dropped until it
 * is listed here, and one that it omits is reported as 0.
 */
const COUNTS = ['pages', 'sheets', 'slides', 'library', 'canvases', 'office'] as const;
const SKIPS = ['office', 'document', 'ghost', 'invalid', 'library', 'image'] as const;

export function newProjectId(randomBytes?: RandomBytes): string {
  return newId('board_', randomBytes);
}

/**
 * Only a missing id is replaced by a new one. A malformed id gives null, so that the caller learns
 * of it instead of getting a copy under an id it did not choose.
 */
export function projectIdOf(value: unknown, randomBytes?: RandomBytes): string | null {
  if ((value ?? null) === null) return newProjectId(randomBytes);
  return typeof value === 'string' && GIVEN_PROJECT_ID.test(value) ? value : null;
}

/**
 * The text is not trimmed, so a single space counts as an id here.
 */
export function idOf(value: unknown): string | null {
  return typeof value === 'string' && value !== '' ? value : null;
}

/**
 * Trims before it measures and checks. " Again " becomes "Again", and a tab at the end is removed,
 * but a tab inside the title makes it invalid.
 */
export function titleOf(value: unknown, maxLength: number): string | null {
  const title = typeof value === 'string' ? value.trim() : '';
  return title && title.length <= maxLength && !CONTROL_CHARACTER.test(title) ? title : null;
}

/**
 * Returns either a complete request or null; it never corrects a wrong field. Source and target
 * may be the same board, which copies the canvas within its project.
 */
export function readCanvasCopy(input: LooseRecord, randomBytes?: RandomBytes): CanvasCopy | null {
  const sourceBoardId = idOf(input.sourceBoardId);
  const targetBoardId = idOf(input.targetBoardId);
  const name = canvasNameOf(input.name);
  const { canvasId } = input;
  // Chosen once, before the request is sent, so that every repetition of it names the same copy.
  const newCanvasId = input.newCanvasId ?? newBoardCanvasId(randomBytes);
  const copySuffix = input.copySuffix ?? null;
  if (!sourceBoardId || !targetBoardId || !name || CONTROL_CHARACTER.test(name)) return null;
  // The canvas must belong to the source board: "cv1_board_x" is refused for "board_old". The new
  // id must have the form of a created canvas, so "cv1_board_old" cannot be used for a copy.
  if (!isCanvasIdOfBoard(sourceBoardId, canvasId) || !isCreatedBoardCanvasId(newCanvasId)) return null;
  if (!isSuffix(copySuffix)) return null;
  return { sourceBoardId, canvasId, targetBoardId, name, copySuffix, newCanvasId };
}

/**
 * A receipt counts only if it names the requested board and lists at least one canvas. The
 * server's title takes precedence over the requested one.
 */
export function projectCopyAnswer(receipt: LooseRecord, boardId: ProjectId, title: string): ProjectCopyResult {
  const canvases = normalizeCanvasList(receipt.canvases);
  if (receipt.boardId !== boardId || !canvases?.length) return refusedCopy('project_copy_response_invalid');
  return {
    success: true,
    boardId,
    title: idOf(receipt.title) ?? title,
    canvases,
    replay: receipt.replay === true,
    counts: countsOf(COUNTS, receipt.counts) satisfies CopyCounts,
    skipped: countsOf(SKIPS, receipt.skipped) satisfies SkippedItemCounts,
  };
}

export function canvasCopyAnswer(receipt: LooseRecord, copy: CanvasCopy): BoardCopyResult {
  const canvases = normalizeCanvasList(receipt.canvases);
  const revision = normalizeBoardRevision(receipt.revision);
  const { targetBoardId, newCanvasId } = copy;
  // The canvas list must contain the new canvas, or the caller would get an id that it cannot find
  // in the list.
  const isListed = canvases?.some(({ id }) => id === newCanvasId);
  const isOfCopy = receipt.boardId === targetBoardId && receipt.canvasId === newCanvasId;
  if (!isOfCopy || revision === null || !canvases || !isListed) return refusedCopy('board_canvas_response_invalid');
  return {
    success: true,
    boardId: targetBoardId,
    canvasId: newCanvasId,
    revision,
    canvases,
    replay: receipt.replay === true,
    skipped: countsOf(SKIPS, receipt.skipped),
  };
}

/**
 * An empty error becomes a general one, so a refusal has a reason in any case. The limit is passed
 * on only as a positive whole number: 5 is kept, while 0 and the text "5" are left out.
 */
export function refusedCopy(error: string, limit?: unknown): CopyRefusal {
  const isLimit = Number.isSafeInteger(limit) && Number(limit) > 0;
  return { success: false, error: error || 'project_copy_failed', ...(isLimit && { limit: Number(limit) }) };
}

/** Not trimmed, because the suffix begins with a space. */
function isSuffix(value: unknown): value is string | null {
  // Null stands for a copy without a suffix. A blank text is refused instead of being treated the
  // same way.
  if (value === null) return true;
  return (
    typeof value === 'string' &&
    value.trim() !== '' &&
    value.length <= MAX_SUFFIX_LENGTH &&
    !CONTROL_CHARACTER.test(value)
  );
}

/**
 * Reads counts leniently, since a wrong count should not make a finished copy look failed. "2"
 * becomes 2, while -1, 1.5 and a missing kind become 0.
 */
function countsOf<Kind extends string>(kinds: readonly Kind[], counts: unknown): Record<Kind, number> {
  const told = recordOf(counts);
  const read = (value: unknown) => (Number.isSafeInteger(Number(value)) ? Math.max(Number(value), 0) : 0);
  return Object.fromEntries(kinds.map((kind) => [kind, read(told[kind])])) as Record<Kind, number>;
}

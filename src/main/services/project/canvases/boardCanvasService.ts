/**
 * Creates, renames, reorders, removes and restores the canvases of a board row. Canvases are stored only on the server,
 * which also decides who may change them.
 */

import { z } from 'zod';
import { isCanvasIdOfBoard, isCreatedBoardCanvasId } from '../../../../shared/board/rows/boardCanvasIds.ts';
import { normalizeBoardRevision } from '../../../../shared/board/rows/boardRevision.ts';
import { idOrNull } from '../../../../shared/board/rows/boardScopeIds.ts';
import type { BoardCanvasListResult, ProjectCalls } from '../../../../shared/channels/project.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { BoardId, ProjectId } from '../../../../shared/ids.ts';
import { isRecord, type LooseRecord } from '../../../../shared/records/looseValues.ts';
import { sha256Hex } from '../../../../shared/records/shapes.ts';
import { type ProjectParts, projectParts } from '../projectParts.ts';
import { canvasNameOf, newBoardCanvasId, normalizeCanvasList, type RandomBytes } from './canvasAnswers.ts';

type ThumbnailsAnswer = ProjectCalls['project:read-board-canvas-thumbnails']['answer'];
type DeletedAnswer = ProjectCalls['project:list-deleted-board-canvases']['answer'];

/**
 * Additional columns are ignored, but a row that lacks one of these fields makes the whole list
 * invalid.
 */
const deletedCanvases = z.array(
  z
    .object({ canvas_id: z.string().min(1), name: z.string(), deleted_at: z.string(), restore_until: z.string() })
    .transform((row) => ({
      id: row.canvas_id,
      name: row.name,
      deletedAt: row.deleted_at,
      restoreUntil: row.restore_until,
    })),
);

/**
 * One frozen refusal serves all invalid inputs. It can be built here because function declarations
 * such as refusal are hoisted.
 */
const INPUT_INVALID = Object.freeze(refusal('board_canvas_input_invalid'));

export interface BoardCanvasServiceParts extends Pick<ProjectParts, 'account' | 'runRemoteProjectWrite'> {
  randomBytes?: RandomBytes;
}

export function createBoardCanvasService({
  account,
  runRemoteProjectWrite,
  randomBytes,
}: BoardCanvasServiceParts = projectParts) {
  // The common path of all changes: take the write context, run the procedure as a remote project
  // write, and validate the list that it returns. The callers have already checked the arguments.
  async function call(procedure: string, boardId: ProjectId, args: LooseRecord): Promise<BoardCanvasListResult> {
    const context = account.getUserWriteContext();
    if (!context) return refusal('board_canvas_offline');
    try {
      // The request is passed on as a function, so that runRemoteProjectWrite decides when it is
      // sent.
      const write = async () => context.client.rpc(procedure, { p_board_id: boardId, ...args });
      const { data, error } = await runRemoteProjectWrite({ ...context, write });
      if (!error) return readListAnswer(boardId, data);
      // An error that the server returns keeps its message, with the code beside it. An error that
      // is thrown, in the catch below, is reported by its code instead, and by its message only if
      // it has none.
      const code = codeOf(error);
      return { ...refusal(messageOf(error)), ...(code && { code }) };
    } catch (error) {
      // The window explains codes. The message of a failed write lease is only for the log.
      return refusal(codeOf(error) ?? messageOf(error));
    }
  }

  // The common path of the two lists that change nothing. It needs only a read context and calls
  // the procedure directly. The parse function returns null for rows that it cannot accept, which
  // becomes a refusal here.
  async function read<Answer extends object>(
    input: LooseRecord,
    procedure: string,
    parse: (boardId: ProjectId, rows: unknown) => Answer | null,
  ) {
    const boardId = boardIdOf(input);
    if (!boardId) return INPUT_INVALID;
    const context = account.getUserReadContext();
    if (!context) return refusal('board_canvas_offline');
    try {
      const { data, error } = await context.client.rpc(procedure, { p_board_id: boardId });
      if (error) return refusal(messageOf(error));
      const answer = parse(boardId, data);
      // An empty list is a valid answer, because parse wraps it in an object; only null is
      // refused.
      return answer ? { success: true as const, boardId, ...answer } : refusal('board_canvas_response_invalid');
    } catch (error) {
      return refusal(messageOf(error));
    }
  }

  return Object.freeze({
    /** If the caller passes a canvas id, the request can be repeated: the server then returns the existing canvas. */
    async createBoardCanvas(input: LooseRecord): Promise<BoardCanvasListResult> {
      const boardId = boardIdOf(input);
      const name = canvasNameOf(input.name);
      // A new id is made only if none was given. Any other value, even an empty text, is kept and
      // has to pass the check below.
      const canvasId = input.canvasId ?? newBoardCanvasId(randomBytes);
      if (!boardId || !name || !isCreatedBoardCanvasId(canvasId)) return INPUT_INVALID;
      return call('rpc_board_canvas_create', boardId, { p_canvas_id: canvasId, p_name: name });
    },

    async renameBoardCanvas({ canvasId, ...input }: LooseRecord): Promise<BoardCanvasListResult> {
      const boardId = boardIdOf(input);
      const name = canvasNameOf(input.name);
      // Here the id must belong to this very board, whereas a new canvas only needs an id of the
      // created kind.
      if (!boardId || !name || !isCanvasIdOfBoard(boardId, canvasId)) return INPUT_INVALID;
      return call('rpc_board_canvas_rename', boardId, { p_canvas_id: canvasId, p_name: name });
    },

    async reorderBoardCanvases({ canvasIds, ...input }: LooseRecord): Promise<BoardCanvasListResult> {
      const boardId = boardIdOf(input);
      // The order must name at least one canvas and none twice: [a, b, a] has a set of size 2 for
      // a length of 3. Whether it names all canvases of the board is not checked here.
      const isOrder = Array.isArray(canvasIds) && canvasIds.length > 0 && new Set(canvasIds).size === canvasIds.length;
      if (!boardId || !isOrder || !canvasIds.every((id) => isCanvasIdOfBoard(boardId, id))) return INPUT_INVALID;
      return call('rpc_board_canvas_reorder', boardId, { p_canvas_ids: canvasIds });
    },

    async trashBoardCanvas({ canvasId, ...input }: LooseRecord): Promise<BoardCanvasListResult> {
      const boardId = boardIdOf(input);
      // The revision is compared with null, so that a revision of 0 is not mistaken for a missing
      // one. It is sent along as the state that the caller expects.
      const revision = normalizeBoardRevision(input.expectedRevision);
      if (!boardId || revision === null || !isCanvasIdOfBoard(boardId, canvasId)) return INPUT_INVALID;
      return call('rpc_board_canvas_trash', boardId, { p_canvas_id: canvasId, p_expected_revision: revision });
    },

    async listDeletedBoardCanvases(input: LooseRecord): Promise<DeletedAnswer> {
      return read(input, 'read_deleted_board_canvases', (_, rows) => {
        // If the rows do not match, success is false and the null below turns the answer into a
        // refusal.
        const { success, data } = deletedCanvases.safeParse(rows);
        return success ? { canvases: data } : null;
      });
    },

    async restoreBoardCanvas({ canvasId, ...input }: LooseRecord): Promise<BoardCanvasListResult> {
      const boardId = boardIdOf(input);
      if (!boardId || !isCanvasIdOfBoard(boardId, canvasId)) return INPUT_INVALID;
      return call('rpc_board_canvas_restore', boardId, { p_canvas_id: canvasId });
    },

    /** Returns the first image of every canvas that has one. */
    async readBoardCanvasThumbnails(input: LooseRecord): Promise<ThumbnailsAnswer> {
      return read(input, 'read_board_canvas_thumbnails', (boardId, rows) => {
        const thumbnails = readThumbnails(boardId, rows);
        // A null from the check is passed on as it is, while an empty array counts as a success
        // without thumbnails.
        return thumbnails && { thumbnails };
      });
    },
  });
}

export const boardCanvasService = createBoardCanvasService();

function refusal(error: string) {
  // An empty error text is replaced, so that a refusal always names an error.
  return { success: false, error: error || 'board_canvas_failed' } as const;
}

/**
 * Values that are not text give null, which the callers report as invalid input.
 */
function boardIdOf({ boardId }: LooseRecord): string | null {
  return typeof boardId === 'string' ? idOrNull(boardId) : null;
}

/** Validates the answer. A success must contain the list and the revision; a refusal may contain them. */
function readListAnswer(boardId: ProjectId, answer: unknown): BoardCanvasListResult {
  if (!isRecord(answer)) return refusal('board_canvas_response_invalid');
  // Both values are read before success is checked, because a refusal can also bring the current
  // list and revision.
  const revision = normalizeBoardRevision(answer.revision);
  const canvases = normalizeCanvasList(answer.canvases);
  // Anything but the boolean true is a refusal. Its reason is used if it is text; otherwise the
  // general code takes its place. A revision or list that is invalid is left out instead of
  // changing the reason.
  if (answer.success !== true) {
    const reason = typeof answer.error === 'string' ? answer.error : '';
    return { ...refusal(reason), ...(revision !== null && { revision }), ...(canvases && { canvases }) };
  }
  // The answer must name the board that was asked for, so the list of another board is not shown
  // as this one's.
  if (answer.boardId !== boardId || revision === null || !canvases) return refusal('board_canvas_response_invalid');
  const canvasId = typeof answer.canvasId === 'string' ? answer.canvasId : '';
  // The canvas id is optional, and the key is missing if the server gives none.
  return { success: true, boardId, revision, canvases, ...(canvasId && { canvasId }) };
}

/**
 * One bad or repeated row rejects all of them, so the caller gets either a complete list or null.
 */
function readThumbnails(boardId: ProjectId, rows: unknown): { canvasId: BoardId; assetId: string }[] | null {
  if (!Array.isArray(rows)) return null;
  const seen = new Set<string>();
  // Checks and records in one step: add returns the set, which is truthy, so the result is true
  // the first time and false for a repeat. Calling it twice for the same row would therefore fail
  // that row.
  const isNew = (id: string) => !seen.has(id) && Boolean(seen.add(id));
  // The order matters: the id is validated before it is recorded as seen, and row must be a record
  // before its fields are read.
  const isThumbnail = (row: unknown) =>
    isRecord(row) &&
    isCanvasIdOfBoard(boardId, row.canvas_id) &&
    isNew(row.canvas_id) &&
    sha256Hex.safeParse(row.asset_id).success;
  if (!rows.every(isThumbnail)) return null;
  // The rows are mapped only after every one has passed, so the fields can be used without further
  // checks.
  return rows.map((row) => ({ canvasId: row.canvas_id, assetId: row.asset_id }));
}

/**
 * Creates a board row with its first body. This does not work offline, because a row that is not on the server could be
 * lost.
 */

import { idOrNull, workspaceIdOf } from '../../../../shared/board/rows/boardScopeIds.ts';
import type { BoardCalls, BoardCreation } from '../../../../shared/channels/board.ts';
import type { FolderStats } from '../../../../shared/channels/project.ts';
import type { ProjectWarning } from '../../../../shared/channels/projectAnswers.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import type { ProjectUserWriteContext } from '../projectAccount.ts';
import { projectExtensions } from '../projectExtensions.ts';
import { type ProjectOperationTimer, timeProjectOperation } from '../projectOperationPerf.ts';
import { type ProjectParts, projectParts } from '../projectParts.ts';
import { logRemoteFailure, refused } from '../projectRefusals.ts';
import { type RemoteBoardCreateResult, writeRemoteBoardSnapshot } from '../remote/projectRemoteBoardWriter.ts';
import { recomputeRemoteStats } from '../remote/remoteProjectWrites.ts';
import { failedWrite, updateCopy, warnOnFailure } from './commandOutcomes.ts';

type CreateAnswer = BoardCalls['board:create']['answer'];
/**
 * The input after its checks: `board.id` is a string from here on, while the other board fields
 * remain unchecked.
 */
type Creation = Omit<BoardCreation, 'board'> & { board: LooseRecord & { id: string } };

/**
 * `stats` is null if the row was written but the folder couldn't be counted.
 */
interface Written extends RemoteBoardCreateResult {
  stats: FolderStats | null;
}

/** The server returns this if the board's content is stored in its collaboration document. */
const BODY_WRITE_BLOCKED = 'board_collaboration_snapshot_body_write_blocked';

/**
 * Only these two codes let a recovery copy continue without the newest slides. A timeout isn't
 * listed, because a later attempt can still succeed.
 */
const NO_ACCESS_TO_SLIDES: readonly string[] = ['board_not_found', 'markup_edit_forbidden'];

/**
 * `create` checks the input and runs `writeAndCount` as one remote write. Only if that succeeds
 * does `finish` update the local copy and build the answer.
 */
export function createBoardCreation(parts: ProjectParts = projectParts) {
  async function create(input: LooseRecord, timer: ProjectOperationTimer): Promise<CreateAnswer> {
    const projectId = idOrNull(input.projectId ?? input.project_id);
    const board = recordOf(input.board);
    if (!projectId) return { success: false, error: 'missing projectId' };
    if (!board.id) return { success: false, error: 'missing board.id' };
    const context = parts.account.getUserWriteContext();
    // Unlike the commands that change or delete boards, this one has no fallback to the local
    // copy.
    if (!context) return { ...refused('remote-unavailable', 'no-user-or-supabase'), recoverable: false };

    // The id is converted once here, so a numeric id 42 is written as "42". The resolved folder id
    // also replaces whatever `projectId` the input had.
    const creation = { ...input, projectId, board: { ...board, id: String(board.id) } };
    let written: Written;
    try {
      // Sending the slides, writing the row and counting all happen inside this call, so an error
      // of the first two ends in the `catch` below.
      written = await parts.runRemoteProjectWrite({ ...context, write: () => writeAndCount(context, creation, timer) });
    } catch (error) {
      logRemoteFailure('board', '[board:create] Supabase write failed:', error);
      const failure = failedWrite(error, ['serverRevision', 'serverUpdatedAt', 'currentProjectId']);
      // P0001 is PostgreSQL's general code for an exception raised by a function, so the message
      // must match as well. The answer then has the message as its `code`, and P0001 moves to
      // `diagnosticCode`.
      const isBlocked = codeOf(error) === 'P0001' && messageOf(error) === BODY_WRITE_BLOCKED;
      return isBlocked ? { ...failure, code: BODY_WRITE_BLOCKED, diagnosticCode: 'P0001' } : failure;
    }
    return finish(context, creation, written, timer);
  }

  /** The row already exists. If one of the following steps fails, the answer contains a warning. */
  async function finish(
    context: ProjectUserWriteContext,
    creation: Creation,
    { board, stats, assetReferenceSync, warnings }: Written,
    timer: ProjectOperationTimer,
  ): Promise<CreateAnswer> {
    const { projectId } = creation;
    const realProjectId = workspaceIdOf(context.userId);
    // A receipt for another folder or workspace must not reach the local copy. For example, a
    // board requested in `proj_1` but confirmed in `proj_2` is refused here. `durable: true` still
    // tells the caller that the server has stored a row.
    if (board.boardFolderId !== projectId || board.realProjectId !== realProjectId) {
      return { ...refused('supabase-receipt-error', 'board_write_receipt_scope_invalid'), durable: true };
    }
    // Stores the board from the receipt, not the one from the input. A failure is added to the
    // same `warnings` list that is returned below.
    await updateCopy(parts, context, warnings, {
      log: '[board:create] SQLite cache update failed after durable board write:',
      update: () => timer.stageAsync('local-cache', () => parts.cache.upsertBoardSnapshotToSqlite(board, projectId)),
    });
    const { revision, updatedAt, referencesSyncedRevision } = board;
    // The snapshot is reported only if the asset references belong to exactly this revision. With
    // revision 3 and references synced at 2, this step is skipped, and the answer still contains
    // both numbers.
    if (referencesSyncedRevision === revision) {
      projectExtensions.observeDurableBoardSnapshot?.({
        accountUserId: context.userId,
        boardId: board.id,
        nodes: creation.board.nodes,
        candidate: creation.materializationCandidate ?? null,
        expectedAccountScope: context.expectedAccountScope,
        expectedSessionIncarnation: context.sessionIncarnation,
      });
    }
    // `projectId` and `boardFolderId` are the same folder here, while `realProjectId` is the
    // user's workspace.
    return {
      success: true,
      source: 'supabase',
      durable: true,
      boardId: board.id,
      projectId,
      boardFolderId: projectId,
      realProjectId,
      revision,
      updatedAt,
      referencesSyncedRevision,
      assetReferenceSync,
      stats,
      warnings,
    };
  }

  return Object.freeze({
    // The timer covers the whole command, and the steps below record their stages on the same
    // timer.
    createBoard: (input: LooseRecord) => timeProjectOperation('board-create', (timer) => create(input, timer)),
  });
}

/** The server copies the slides and office files of the other version, so it needs their newest changes. */
async function sendChangesOf(boardId: ProjectId, { userId, isRecovery }: { userId: string; isRecovery: boolean }) {
  // Does nothing if no extension sends document changes. For an ordinary copy every error is
  // thrown again, so no row is written without the newest slides.
  try {
    await projectExtensions.sendDocumentChanges?.({ boardId, userId });
  } catch (error) {
    // The other version was deleted, or the user has lost access. Trying again can't help, and this copy is the only way to
    // keep the edits of the board.
    if (!isRecovery || !NO_ACCESS_TO_SLIDES.includes(codeOf(error) ?? '')) throw error;
    // After this warning the function returns normally, and the caller goes on to write the row.
    console.warn('[board:create] a recovery copy lacks the newest slides:', codeOf(error));
  }
}

/**
 * The order matters: the slides must arrive before the server copies them, and the folder is
 * counted after the write so that the new board can be included.
 */
async function writeAndCount(
  { client, userId }: ProjectUserWriteContext,
  creation: Creation,
  timer: ProjectOperationTimer,
): Promise<Written> {
  // Only the boolean `true` marks a recovery copy. The text "true" doesn't, and then every slide
  // error stops the creation.
  const options = { performance: timer, recoveryCopy: creation.recoveryCopy === true };
  const { copiedFrom } = creation.board;
  if (typeof copiedFrom === 'string') await sendChangesOf(copiedFrom, { userId, isRecovery: options.recoveryCopy });
  const written = await writeRemoteBoardSnapshot(client, userId, creation, options);
  // A new list, so that warnings added later don't change the writer's own result.
  const warnings: ProjectWarning[] = [...written.warnings];
  const stats = await warnOnFailure(
    warnings,
    {
      code: 'stats_recompute_failed',
      log: '[board:create] remote stats recompute failed after durable board write:',
    },
    () => timer.stageAsync('stats', () => recomputeRemoteStats(client, userId, creation.projectId)),
  );
  return { ...written, stats, warnings };
}

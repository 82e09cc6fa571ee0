/** Changes and deletes board rows, first on the server. What the server confirms is then applied to the local copy. */

import { idOrNull } from '../../../../shared/board/rows/boardScopeIds.ts';
import { buildConfirmedBoardMetadataCacheInput } from '../../../../shared/board/saving/boardMetadataCas.ts';
import type { FolderStats, ProjectCalls } from '../../../../shared/channels/project.ts';
import type { ProjectWarning } from '../../../../shared/channels/projectAnswers.ts';
import { codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import type { FolderId, ProjectId } from '../../../../shared/ids.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { failureCodeOf } from '../../../utils/http.ts';
import { BOARD_NOT_FOUND } from '../local/cacheChanges.ts';
import type { ProjectUserWriteContext } from '../projectAccount.ts';
import { type ProjectParts, projectParts } from '../projectParts.ts';
import { ACCOUNT_CHANGED, logRemoteFailure, refused } from '../projectRefusals.ts';
import {
  type BoardDeleteResult,
  deleteRemoteBoard,
  type RemoteBoardChange,
  recomputeRemoteStats,
  updateRemoteBoardMetadata,
} from '../remote/remoteProjectWrites.ts';
import { type PersonalBoardTrashClient, personalBoardTrashClient } from '../trash/personalBoardTrashClient.ts';
import { changeLocalCopy, failedWrite, removeLocalOnly, updateCopy, warnOnFailure } from './commandOutcomes.ts';

/**
 * Both answer types come from the channel definitions, so a changed answer there shows up here as
 * a type error.
 */
type DeleteAnswer = ProjectCalls['project:delete-board']['answer'];
type ChangeAnswer = ProjectCalls['project:update-board-metadata']['answer'];

/**
 * Both extra parts are optional. Without them, the personal trash client and the environment of
 * the process are used.
 */
export interface BoardCommandParts extends ProjectParts {
  trash?: Pick<PersonalBoardTrashClient, 'context' | 'trash'>;
  env?: Record<string, string | undefined>;
}

/**
 * `stats` can be shorter than the list of affected folders, because a folder whose count failed is
 * left out.
 */
interface CountedChange {
  change: RemoteBoardChange;
  stats: (FolderStats & { projectId: FolderId })[];
}

export function createBoardCommands(parts: BoardCommandParts = projectParts) {
  const { account, cache, runRemoteProjectWrite, trash = personalBoardTrashClient, env = process.env } = parts;

  // Reads the board's lifecycle version first and then sends it with the request. Both requests
  // carry the account scope that was captured at the start, so they can't be made for two
  // different accounts.
  async function moveToTrash(boardId: ProjectId): Promise<DeleteAnswer> {
    const expectedAccountScope = account.captureAccountScope();
    try {
      const context = recordOf((await trash.context({ boardId, expectedAccountScope })).receipt);
      const { lifecycleVersion, deletedAt } = context;
      // A receipt for another board, or one without a whole-number version, is refused before its
      // version is used for the second request.
      if (context.boardId !== boardId || !Number.isInteger(lifecycleVersion)) {
        throw codedError('personal_board_trash_result_invalid');
      }
      // The board is already in the trash, because an earlier answer was lost. Repeating the same request returns
      // success.
      const expectedLifecycleVersion = Number(lifecycleVersion) - (deletedAt ? 1 : 0);
      // A board that isn't deleted and has version 5 is sent with 5. If it is already deleted and
      // has version 6, the request is sent with 5 again, the version from before the deletion.
      const answer = await trash.trash({ boardId, expectedAccountScope, expectedLifecycleVersion });
      const projectId = idOrNull(recordOf(answer.receipt).projectId);
      return { ...answer, success: true, source: 'personal-trash', boardId, projectId };
    } catch (error) {
      // Errors of both requests and the invalid receipt from above end here, so they become a
      // refusal with a code and don't reject the call.
      const code = failureCodeOf(error, 'personal_board_trash_request_failed');
      return { ...refused('personal-trash', code), code };
    }
  }

  return Object.freeze({
    // Chooses one of three ways: the trash, only the local copy if there is no write context, or a
    // deletion on the server that is followed by the local copy.
    async removeBoard(input: LooseRecord): Promise<DeleteAnswer> {
      const boardId = idOrNull(input.boardId ?? input.id);
      if (!boardId) return { success: false, error: 'missing boardId' };
      // Only the exact value "1" turns this on. The check comes before the one for a write
      // context, so with the trash enabled a missing context doesn't lead to a deletion in the
      // local copy.
      if (env.PERSONAL_BOARD_TRASH_UI_ENABLED === '1') return moveToTrash(boardId);
      const context = account.getUserWriteContext();
      if (!context) return changeLocalCopy(() => cache.deleteBoardFromSqlite(boardId));
      const mutationId = idOrNull(input.mutationId ?? input.mutation_id);
      let receipt: BoardDeleteResult;
      try {
        // Passed on as a function, so that the request doesn't start before
        // `runRemoteProjectWrite` calls it.
        const write = () => deleteRemoteBoard(context.client, context.userId, boardId, { mutationId });
        receipt = await runRemoteProjectWrite({ ...context, write });
      } catch (error) {
        // The account may have changed, so that "not found" refers to the other account's boards.
        if (!account.isContextCurrent(context)) return ACCOUNT_CHANGED;
        // After any other error the server may still have the board, so the local row must stay.
        if (messageOf(error) !== 'board_not_found') {
          logRemoteFailure(
            'delete',
            '[board:delete] Supabase delete failed; refusing SQLite authoritative fallback:',
            error,
          );
          return failedWrite(error);
        }
        console.warn('[board:delete] board absent on the server; clearing the local-only copy:', boardId);
        // If the local copy lacks the row too, the answer is still a success, with
        // `board_absent_everywhere` as the reason.
        return removeLocalOnly('remote_board_absent', {
          remove: () => cache.deleteBoardFromSqlite(boardId),
          missing: BOARD_NOT_FOUND,
          nothing: { reason: 'board_absent_everywhere', boardId },
        });
      }
      // The empty list isn't part of the answer. If the local deletion fails, that is logged, and
      // the command still succeeds because the server has deleted the board.
      await updateCopy(parts, context, [], {
        log: '[board:delete] SQLite cache sync failed after Supabase delete:',
        update: () => cache.deleteBoardFromSqlite(boardId),
      });
      return { success: true, source: 'supabase', ...receipt };
    },

    // The input goes to the server, but the local copy receives what the server confirmed. If the
    // server refuses the change, the local row isn't touched.
    async updateBoardMetadata(input: LooseRecord): Promise<ChangeAnswer> {
      const boardId = idOrNull(input.boardId ?? input.id);
      if (!boardId) return { success: false, error: 'missing boardId' };
      const context = account.getUserWriteContext();
      if (!context) return changeLocalCopy(() => cache.updateBoardMetadataInSqlite(input));
      // One list for the whole command: failed counts add to it during the remote write, and the
      // update of the local copy adds to it afterwards.
      const warnings: ProjectWarning[] = [];
      let changed: CountedChange;
      try {
        const write = () => changeAndCount(context, input, warnings);
        changed = await runRemoteProjectWrite({ ...context, write });
      } catch (error) {
        logRemoteFailure(
          'board',
          '[board:metadata] Supabase update failed; refusing SQLite authoritative fallback:',
          error,
        );
        // Only the facts that the error carries are added. An error with just `serverRevision` 8
        // gives an answer with that field and without the other four.
        return failedWrite(error, [
          'serverRevision',
          'serverUpdatedAt',
          'currentProjectId',
          'currentBoardFolderId',
          'currentRealProjectId',
        ]);
      }
      const { change, stats } = changed;
      const { row } = change;
      // There must be no `await` between this line and the call of `updateCopy`, which makes the
      // same check. Otherwise the account could change in between, and this flag would contradict
      // the warnings.
      const cacheSkippedAccountChanged = !account.isContextCurrent(context);
      const confirmed = buildConfirmedBoardMetadataCacheInput(boardId, change);
      await updateCopy(parts, context, warnings, {
        log: '[board:metadata] SQLite cache sync failed after Supabase update:',
        // The time of the confirmed row is passed along, not the time of this computer.
        update: () => cache.updateBoardMetadataInSqlite(confirmed, row.updated_at),
      });
      return {
        success: true,
        source: 'supabase',
        boardId,
        affectedProjectIds: change.affectedProjectIds,
        stats,
        operation: change.operation,
        revision: row.revision,
        updatedAt: row.updated_at,
        currentProjectId: row.project_id,
        currentBoardFolderId: row.board_folder_id,
        currentRealProjectId: row.real_project_id,
        referencesSyncedRevision: row.references_synced_revision,
        cacheSkippedAccountChanged,
        warnings,
      };
    },
  });
}

/**
 * Saves the change first and then counts the folders again. An error while saving is thrown and
 * nothing is counted. An error while counting is only a warning, because the change is already
 * stored.
 */
async function changeAndCount(
  { client, userId }: ProjectUserWriteContext,
  input: LooseRecord,
  warnings: ProjectWarning[],
): Promise<CountedChange> {
  const change = await updateRemoteBoardMetadata(client, userId, input);
  const stats: CountedChange['stats'] = [];
  // The folders are counted one after the other, and a failure doesn't stop the loop. If A fails
  // and B succeeds, `stats` contains only B, and `warnings` has one entry with the id of A.
  for (const projectId of change.affectedProjectIds) {
    const log = '[board:metadata] remote stats recompute failed after durable CAS write:';
    const counted = await warnOnFailure(warnings, { code: 'stats_recompute_failed', projectId, log }, () =>
      recomputeRemoteStats(client, userId, projectId),
    );
    if (counted) stats.push({ projectId, ...counted });
  }
  return { change, stats };
}

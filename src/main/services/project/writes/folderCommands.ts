/**
 * Changes, counts and deletes folders, first on the server. What the server confirms is then applied to the local copy.
 */

import { idOrNull } from '../../../../shared/board/rows/boardScopeIds.ts';
import type { FolderStats, ProjectCalls } from '../../../../shared/channels/project.ts';
import type { ProjectWarning } from '../../../../shared/channels/projectAnswers.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import type { FolderId } from '../../../../shared/ids.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { PROJECT_NOT_FOUND } from '../local/cacheChanges.ts';
import type { ProjectUserWriteContext } from '../projectAccount.ts';
import { type ProjectParts, projectParts } from '../projectParts.ts';
import { ACCOUNT_CHANGED, logRemoteFailure } from '../projectRefusals.ts';
import {
  deleteRemoteProject,
  type MovedBoardReceipt,
  type ProjectDeleteResult,
  SOURCE_PROJECT_NOT_FOUND,
} from '../remote/folderDeletion.ts';
import { recomputeRemoteStats, updateRemoteProjectMetadata } from '../remote/remoteProjectWrites.ts';
import { changeLocalCopy, failedWrite, removeLocalOnly, updateCopy, warn, warnOnFailure } from './commandOutcomes.ts';

type DeleteAnswer = ProjectCalls['project:delete']['answer'];
type ChangeAnswer = ProjectCalls['project:update-project-metadata']['answer'];
type StatsAnswer = ProjectCalls['project:update-stats']['answer'];

/**
 * Each command follows the same path: without a write context it changes only the local copy, and
 * otherwise it waits for the server first. A failed remote write leaves the local copy as it was,
 * except when the server no longer has the folder to delete.
 */
export function createFolderCommands(parts: ProjectParts = projectParts) {
  const { account, cache, runRemoteProjectWrite } = parts;

  /** Changes the local copy only if the server has confirmed both the deletion and the new folders of all boards. */
  async function deleteFromCopy(
    context: ProjectUserWriteContext,
    deleted: ProjectDeleteResult,
    warnings: ProjectWarning[],
  ): Promise<boolean> {
    // The result is true only if the folder and all moved boards were updated locally. In every
    // other case a warning gives the reason.
    const { projectId, targetProjectId } = deleted;
    // Both confirmations are needed. Otherwise the folder could disappear locally while some of
    // its boards have no confirmed new place.
    if (!deleted.deleteReceiptConfirmed || !deleted.movedBoardReceiptsComplete) {
      warnings.push({ code: 'sqlite_cache_skipped_delete_receipt_unconfirmed' });
      return false;
    }
    // Checked again here because the account can change while the server is working. The rows
    // belong to the account that started the deletion.
    if (!account.isContextCurrent(context)) {
      warnings.push({ code: 'sqlite_cache_skipped_account_changed' });
      return false;
    }
    const folderWarning = {
      code: 'sqlite_project_delete_cache_failed',
      log: '[project:delete] SQLite project cache sync failed after Supabase delete:',
    };
    const boardWarning = {
      code: 'sqlite_board_receipt_cache_failed',
      log: '[project:delete] SQLite moved-board receipt sync failed:',
    };
    // Both steps start together. They run in this order and share one save of the database.
    const [folder, left] = await Promise.all([
      warnOnFailure(warnings, folderWarning, () => cache.deleteProjectFromSqlite(projectId, targetProjectId)),
      warnOnFailure(warnings, boardWarning, () =>
        cache.updateBoardsInSqlite(deleted.movedBoardReceipts.map(movedBoard)),
      ),
    ]);
    // `left` lists the boards that couldn't be updated. It is null if the whole step failed, and
    // that warning has already been added.
    for (const { boardId, error } of left ?? []) warn(warnings, { ...boardWarning, boardId }, error);
    // With three moved boards of which one fails, `left` has one entry and the result is false. A
    // null `left` also gives false.
    return folder !== null && left?.length === 0;
  }

  return Object.freeze({
    async updateProjectMetadata(input: LooseRecord): Promise<ChangeAnswer> {
      const projectId = idOrNull(input.projectId ?? input.id);
      if (!projectId) return { success: false, error: 'missing projectId' };
      // Taken once before the write, so that the server request and the local copy get the same
      // time.
      const now = new Date().toISOString();
      const context = account.getUserWriteContext();
      if (!context) return changeLocalCopy(() => cache.updateProjectMetadataInSqlite(input, now));
      let updatedAt: string;
      try {
        const write = () => updateRemoteProjectMetadata(context.client, context.userId, input, now);
        const { row } = await runRemoteProjectWrite({ ...context, write });
        // The answer prefers the time in the server's row and uses the local time only if the row
        // has none.
        updatedAt = idOrNull(row.updated_at) ?? now;
      } catch (error) {
        logRemoteFailure(
          'folder',
          '[project:metadata] Supabase update failed; refusing SQLite authoritative fallback:',
          error,
        );
        return failedWrite(error);
      }
      // The list of warnings is dropped here, because the answer has no field for it. A failed
      // local update is still logged.
      await updateCopy(parts, context, [], {
        log: '[project:metadata] SQLite cache sync failed after Supabase update:',
        update: () => cache.updateProjectMetadataInSqlite(input, now),
      });
      return { success: true, source: 'supabase', projectId, updatedAt };
    },

    // Deletes the folder on the server and then applies the receipts of the moved boards locally.
    // The target folder is optional, and null is passed on unchanged if the caller names none.
    async removeProject(folderId: FolderId, targetProjectId: FolderId | null = null): Promise<DeleteAnswer> {
      // Used in two cases: when there is no write context, and when the server doesn't have the
      // folder.
      const removeFromCopy = () => cache.deleteProjectFromSqlite(folderId, targetProjectId);
      const context = account.getUserWriteContext();
      if (!context) return changeLocalCopy(removeFromCopy);
      let deleted: ProjectDeleteResult;
      try {
        const write = () => deleteRemoteProject(context.client, context.userId, folderId, { targetProjectId });
        deleted = await runRemoteProjectWrite({ ...context, write });
      } catch (error) {
        // The account may have changed, so that "not found" refers to the other account's folders.
        if (!account.isContextCurrent(context)) return ACCOUNT_CHANGED;
        // Spaces around the message are ignored in this comparison. After any other error the
        // folder may still exist on the server, so the local entry stays.
        if (messageOf(error).trim() !== SOURCE_PROJECT_NOT_FOUND) {
          logRemoteFailure(
            'delete',
            '[project:delete] Supabase delete failed; refusing SQLite authoritative fallback:',
            error,
          );
          return failedWrite(error);
        }
        console.warn('[project:delete] project absent on the server; clearing the local-only entry:', folderId);
        // If the folder is missing locally as well, the answer is a success with no moved boards.
        return removeLocalOnly('remote_project_absent', {
          remove: removeFromCopy,
          missing: PROJECT_NOT_FOUND,
          nothing: { reason: 'project_absent_everywhere', projectId: folderId, movedBoardCount: 0 },
        });
      }
      // A copy, so that the local warnings don't end up in the server's result.
      const warnings = [...deleted.warnings];
      const localCacheComplete = await deleteFromCopy(context, deleted, warnings);
      // The page must reload if the local copy may differ from the server, for example when a
      // single moved board couldn't be stored.
      const requiresRemoteReload = !deleted.movedBoardReceiptsComplete || !localCacheComplete;
      // `warnings` must come after `...deleted`. Otherwise the server's list would replace the
      // combined one, and the local warnings would be lost.
      return { success: true, source: 'supabase', ...deleted, localCacheComplete, requiresRemoteReload, warnings };
    },

    // The server does the counting, and its numbers are then stored locally. Without a write
    // context, the cache recomputes them itself.
    async recomputeProjectStats(folderId: FolderId): Promise<StatsAnswer> {
      const context = account.getUserWriteContext();
      if (!context) return changeLocalCopy(() => cache.recomputeLocalStats(folderId));
      let stats: FolderStats;
      try {
        const write = () => recomputeRemoteStats(context.client, context.userId, folderId);
        stats = await runRemoteProjectWrite({ ...context, write });
      } catch (error) {
        logRemoteFailure(
          'board',
          '[recomputeStats] Supabase update failed; refusing SQLite authoritative fallback:',
          error,
        );
        return failedWrite(error);
      }
      await updateCopy(parts, context, [], {
        log: '[recomputeStats] SQLite cache sync failed after Supabase update:',
        // Writes the confirmed numbers instead of counting local rows, because the local copy may
        // lack boards that the server has.
        update: () => cache.writeConfirmedStats(folderId, stats),
      });
      return { success: true, source: 'supabase', ...stats };
    },
  });
}

/**
 * Translates a receipt into the fields of a local board row. The folder, workspace and revision
 * are the ones that the server reports after the move, so the local row doesn't keep its old
 * revision in the new folder.
 */
function movedBoard(receipt: MovedBoardReceipt) {
  return {
    boardId: receipt.boardId,
    projectId: receipt.currentProjectId,
    boardFolderId: receipt.currentBoardFolderId,
    realProjectId: receipt.currentRealProjectId,
    revision: receipt.serverRevision,
    referencesSyncedRevision: receipt.referencesSyncedRevision,
    updatedAt: receipt.serverUpdatedAt,
  };
}

/**
 * Applies single changes to the local copy: those that the server has confirmed, and those that were made while it was
 * unreachable.
 */

import { normalizeBoardRevision } from '../../../../shared/board/rows/boardRevision.ts';
import { idOrNull } from '../../../../shared/board/rows/boardScopeIds.ts';
import { isoOrFallback } from '../../../../shared/board/rows/serverTime.ts';
import type { FolderStats, ProjectCatalogReceipt } from '../../../../shared/channels/project.ts';
import type { FolderId, ProjectId } from '../../../../shared/ids.ts';
import { firstPresent, type LooseRecord } from '../../../../shared/records/looseValues.ts';
import { UNTITLED } from '../../../../shared/records/untitled.ts';
import type { LocalDatabase, SqlRow } from '../../../db/index.ts';
import { insertMissingRows, upsertRows } from '../../../db/rows.ts';
import { DEFAULT_PROJECT_DELETE_FORBIDDEN, TARGET_PROJECT_NOT_FOUND } from '../remote/folderDeletion.ts';
import { importedBoardsOf } from '../remote/importedProjects.ts';
import { DEFAULT_PROJECT_NAME, numberOf } from '../remote/projectRowMappers.ts';
import { buildProjectMetadataPatch } from '../remote/remoteProjectWrites.ts';
import { boardToRow, projectToRow } from './projectLocalRowMappers.ts';

export const BOARD_NOT_FOUND = 'board-not-found';
export const PROJECT_NOT_FOUND = 'project-not-found';

interface CachedBoard {
  id: string;
  project_id: string;
  user_id: string | null;
  revision: number;
  references_synced_revision: number | null;
  deleted_at: string | null;
}

/**
 * The counters below live in this closure, so lists and changes can only be compared if they go
 * through the same instance. The database is fetched through `getDb` for each statement and not
 * kept.
 */
export function createCacheChanges(getDb: () => LocalDatabase) {
  // Rises with each committed change. `beginList` compares it to notice that local rows have moved
  // on.
  let changes = 0;
  let listsBegun = 0;
  // The number of the latest list that was allowed to replace the local rows.
  let keptList = 0;
  const isoNow = () => new Date().toISOString();

  // Also finds boards in the trash, so callers that care must look at `deleted_at` themselves.
  function boardOf(boardId: ProjectId): CachedBoard | undefined {
    const columns = 'id, project_id, user_id, revision, references_synced_revision, deleted_at';
    return getDb().query<CachedBoard>(`SELECT ${columns} FROM boards WHERE id = ?`, [boardId])[0];
  }

  // Throws, so that inside `commit` a missing board abandons the whole change.
  function requireBoard(boardId: ProjectId): CachedBoard {
    const board = boardOf(boardId);
    if (!board) throw new Error(BOARD_NOT_FOUND);
    return board;
  }

  function requireFolder(folderId: FolderId): { id: string; name: string; is_default: number } {
    const sql = 'SELECT id, name, is_default FROM projects WHERE id = ?';
    const [folder] = getDb().query<{ id: string; name: string; is_default: number }>(sql, [folderId]);
    if (!folder) throw new Error(PROJECT_NOT_FOUND);
    return folder;
  }

  /** Updates the folder's statistics. The caller must save the database. */
  function recomputeLocalStats(folderId: FolderId, now = isoNow()): FolderStats {
    // Boards in the trash do not count. The sum over no rows is NULL in SQL, so `coalesce` gives
    // an empty folder 0 nodes.
    const [counted] = getDb().query<{ boards: number; nodes: number }>(
      `SELECT count(*) AS boards, coalesce(sum(node_count), 0) AS nodes FROM boards
        WHERE project_id = ? AND deleted_at IS NULL`,
      [folderId],
    );
    const { boards = 0, nodes = 0 } = counted ?? {};
    writeStats(folderId, { boardCount: boards, nodeCount: nodes, updatedAt: now });
    return { boardCount: boards, nodeCount: nodes, updatedAt: now };
  }

  function writeStats(folderId: FolderId, { boardCount, nodeCount, updatedAt }: FolderStats): void {
    const values = [boardCount, nodeCount, updatedAt, folderId];
    getDb().run('UPDATE projects SET board_count = ?, node_count = ?, updated_at = ? WHERE id = ?', values);
  }

  // The list of assignments is joined with commas when it is put into the string, as in `name =
  // ?,starred = ?`. Column names go into the SQL as they are, so the keys of a patch must come
  // from code and not from input; the values are bound. An empty patch would give invalid SQL.
  function updateRow(table: 'projects' | 'boards', id: string, patch: SqlRow): void {
    const changes = Object.keys(patch).map((column) => `${column} = ?`);
    getDb().run(`UPDATE ${table} SET ${changes} WHERE id = ?`, [...Object.values(patch), id]);
  }

  // Must run inside `commit`, and leaves the statistics to the caller: it returns the folders
  // whose counts may have changed.
  function patchBoard(input: LooseRecord, now: string): { boardId: ProjectId; affectedProjectIds: string[] } {
    const boardId = idOrNull(firstPresent(input.boardId, input.id));
    if (!boardId) throw new Error('missing boardId');
    // The old folder has to be read before the update, which may overwrite it.
    const { project_id: previous } = requireBoard(boardId);
    const patch = buildBoardMetadataPatch(input, now);
    updateRow('boards', boardId, patch);
    // A move from f1 to f2 gives both folders, since one loses a board and the other gains it. The
    // caller may name a further old folder, in case the local row was already moved. Empty values
    // and duplicates are removed, so a plain rename gives just f1.
    const places = [previous, firstPresent(input.previousProjectId, input.fromProjectId), patch.project_id];
    return { boardId, affectedProjectIds: [...new Set(places.filter(Boolean).map(String))] };
  }

  /** Applies the whole change or nothing, and resolves when it is on disk. */
  async function commit<Result>(change: () => Result): Promise<Result> {
    const result = getDb().transaction(change);
    // Counted before the save is awaited, so a list that arrives during the save is already seen
    // as outdated. A change that throws does not get here and leaves pending lists valid.
    changes += 1;
    await getDb().save();
    return result;
  }

  return {
    /**
     * Call this before requesting a list from the server. The returned function says whether the list may replace the
     * local rows: it returns false if a row has changed or a later list has been stored since.
     */
    beginList(): () => boolean {
      // Numbers follow the order in which lists were requested, not the order in which their
      // answers arrive.
      listsBegun += 1;
      const [list, changesBefore] = [listsBegun, changes];
      return () => {
        // If lists 1 and 2 are requested and 2 is stored first, `keptList` is 2 and list 1 is
        // refused. A positive answer also claims the place, so ask once, directly before storing:
        // a second call for the same list returns false.
        const isNewest = changes === changesBefore && list > keptList;
        if (isNewest) keptList = list;
        return isNewest;
      };
    },

    /** Does not change a folder that already exists here. */
    async cacheProjectCatalogReceiptToSqlite(catalog: ProjectCatalogReceipt): Promise<void> {
      const row = projectToRow({ ...catalog, id: catalog.projectId, boards: [] });
      await commit(() => insertMissingRows(getDb(), 'projects', [row]));
    },

    async upsertBoardSnapshotToSqlite(board: LooseRecord & { id: string }, folderId: FolderId) {
      return commit(() => {
        // Checked first, so that no board is stored under a folder that is not here.
        requireFolder(folderId);
        upsertRows(getDb(), 'boards', [boardToRow(board, folderId)]);
        return { boardId: board.id, projectId: folderId, ...recomputeLocalStats(folderId) };
      });
    },

    /**
     * Every key that is present is applied, even if its value is empty. The caller must make sure that the values are
     * current.
     */
    async updateBoardMetadataInSqlite(input: LooseRecord, now = isoNow()) {
      return commit(() => {
        const { boardId, affectedProjectIds } = patchBoard(input, now);
        // Runs after the patch, so the counts of both the old and the new folder already include
        // the move.
        const stats = affectedProjectIds.map((projectId) => ({ projectId, ...recomputeLocalStats(projectId, now) }));
        return { boardId, affectedProjectIds, stats };
      });
    },

    /**
     * Applies changes of several boards and updates the statistics of each folder only once. Returns the boards that
     * could not be changed.
     */
    async updateBoardsInSqlite(changes: readonly (LooseRecord & { boardId: ProjectId; updatedAt: string })[]) {
      return commit(() => {
        // Keeps one time for each folder. If two boards of f1 change, f1 is recounted once and
        // gets the `updatedAt` of the later entry in the input.
        const changedAt = new Map<string, string>();
        const failures: { boardId: ProjectId; error: unknown }[] = [];
        for (const change of changes) {
          // Caught inside the transaction, so one bad entry does not undo the others. `patchBoard`
          // checks the id, the row and the values before it writes, so an entry refused by these
          // checks leaves its board as it was.
          try {
            const { affectedProjectIds } = patchBoard(change, change.updatedAt);
            for (const projectId of affectedProjectIds) changedAt.set(projectId, change.updatedAt);
          } catch (error) {
            failures.push({ boardId: change.boardId, error });
          }
        }
        for (const [projectId, time] of changedAt) recomputeLocalStats(projectId, time);
        return failures;
      });
    },

    async updateProjectMetadataInSqlite(input: LooseRecord, now = isoNow()) {
      return commit(() => {
        const projectId = idOrNull(firstPresent(input.projectId, input.id));
        if (!projectId) throw new Error('missing projectId');
        // `requireFolder` is evaluated before the update runs; without it, an unknown id would
        // match no row and still look like a success.
        updateRow('projects', requireFolder(projectId).id, buildProjectMetadataPatch(input, now));
        return { projectId, updatedAt: now };
      });
    },

    /** Marks a revision whose asset references the server has confirmed. */
    async markBoardReferencesSyncedInSqlite(marker: { boardId: ProjectId; userId?: string | null; revision: number }) {
      // Expected mismatches are returned as a reason instead of thrown, and nothing is written for
      // them.
      const revision = normalizeBoardRevision(marker.revision);
      if (!marker.boardId || revision === null) return { ok: false, reason: 'invalid-input' } as const;
      const board = boardOf(marker.boardId);
      if (!board || board.deleted_at) return { ok: false, reason: BOARD_NOT_FOUND } as const;
      // The accounts are compared only if both are known; a board or marker without a user passes.
      const isForeign = marker.userId && board.user_id && board.user_id !== marker.userId;
      if (isForeign) return { ok: false, reason: 'account-mismatch' } as const;
      // A confirmation for revision 6 says nothing about a board that is now at 7, so it must not
      // be marked.
      if (board.revision !== revision) return { ok: false, reason: 'revision-moved' } as const;
      const updated = board.references_synced_revision !== revision;
      // Skipping a marker that is already set avoids a save, and also keeps pending lists valid,
      // because `commit` would raise the counter.
      if (updated) await commit(() => updateRow('boards', board.id, { references_synced_revision: revision }));
      return { ok: true, updated } as const;
    },

    async deleteBoardFromSqlite(boardId: ProjectId) {
      return commit(() => {
        const board = requireBoard(boardId);
        const now = isoNow();
        const alreadyDeleted = board.deleted_at !== null;
        // Deleting again keeps the first deletion time and the revision, but still recounts the
        // folder. The first deletion raises the revision by one, for example from 4 to 5.
        if (!alreadyDeleted) {
          updateRow('boards', boardId, { deleted_at: now, updated_at: now, revision: board.revision + 1 });
        }
        const { project_id: projectId } = board;
        return { boardId, projectId, alreadyDeleted, ...recomputeLocalStats(projectId, now) };
      });
    },

    /**
     * Moves the folder's boards, including those in the trash, to the target. Throws if the given target does not
     * exist, instead of using the default folder.
     */
    async deleteProjectFromSqlite(folderId: FolderId, targetProjectId: FolderId | null = null) {
      return commit(() => {
        const folder = requireFolder(folderId);
        // Either sign is enough: the flag, or the default name on a folder without the flag.
        if (folder.is_default === 1 || folder.name === DEFAULT_PROJECT_NAME) {
          throw new Error(DEFAULT_PROJECT_DELETE_FORBIDDEN);
        }
        // Found before anything is written, so a missing target stops the deletion with all boards
        // still in place.
        const target = findTarget(folderId, targetProjectId);
        const now = isoNow();
        // Counted before the update, after which no board would match the old folder.
        const moved = getDb().query('SELECT id FROM boards WHERE project_id = ?', [folderId]).length;
        // There is no filter on `deleted_at`, so boards in the trash move too and do not point to
        // a folder that is gone. Both folder columns change together.
        getDb().run('UPDATE boards SET project_id = ?, board_folder_id = ? WHERE project_id = ?', [
          target,
          target,
          folderId,
        ]);
        getDb().run('DELETE FROM projects WHERE id = ?', [folderId]);
        return {
          projectId: folderId,
          targetProjectId: target,
          movedBoards: moved,
          ...recomputeLocalStats(target, now),
        };
      });
    },

    /** Null means that the board was restored. */
    async applyPersonalBoardTrashReceiptToSqlite(boardId: ProjectId, deletedAt: string | null) {
      // A board that is not stored here is no error: there is nothing to update, and nothing is
      // saved.
      const board = boardOf(boardId);
      if (!board) return { skipped: true };
      await commit(() => {
        updateRow('boards', board.id, { deleted_at: deletedAt, deleted_by: null });
        recomputeLocalStats(board.project_id);
      });
      return { skipped: false };
    },

    /** Never removes a board that is not in the trash here. */
    async removePurgedPersonalBoardsFromSqlite(boardIds: readonly string[]): Promise<{ removed: number }> {
      // Leaves out ids that are unknown here as well as boards that are not in the trash.
      const purged = boardIds.filter((id) => boardOf(id)?.deleted_at);
      if (purged.length) {
        await commit(() => {
          // The statistics need no update, because boards in the trash were not counted.
          for (const id of purged) getDb().run('DELETE FROM boards WHERE id = ?', [id]);
        });
      }
      return { removed: purged.length };
    },

    // The inner function of the same name neither opens a transaction nor saves; this one does
    // both for callers outside.
    recomputeLocalStats: (folderId: FolderId) => commit(() => recomputeLocalStats(folderId)),
    // Stores the given figures without counting local rows. They last until the folder is next
    // recomputed here.
    writeConfirmedStats: (folderId: FolderId, stats: FolderStats) => commit(() => writeStats(folderId, stats)),

    /** Does not change rows that already exist here. */
    async importProjectsToSqlite(projects: readonly LooseRecord[], now: string): Promise<void> {
      // All projects share one transaction, so a failure in the last one also undoes the earlier
      // ones. Each folder is recounted from the stored rows, because boards that already existed
      // are left unchanged.
      await commit(() => {
        for (const project of projects) {
          const boards = importedBoardsOf(project).map((board) => boardToRow(board, String(project.id), now));
          insertMissingRows(getDb(), 'projects', [projectToRow(project, now)]);
          insertMissingRows(getDb(), 'boards', boards);
          recomputeLocalStats(String(project.id), now);
        }
      });
    },
  };

  // The folder to be deleted is excluded in both queries, so naming it as its own target throws.
  // Without a wanted id, a folder with the default flag wins over one that only has the default
  // name, and the oldest wins among equals.
  function findTarget(folderId: FolderId, wanted: string | null): string {
    const sql = wanted
      ? 'SELECT id FROM projects WHERE id <> ? AND id = ?'
      : `SELECT id FROM projects WHERE id <> ? AND (is_default = 1 OR name = ?) ORDER BY is_default DESC, created_at`;
    const [target] = getDb().query<{ id: string }>(sql, [folderId, wanted ?? DEFAULT_PROJECT_NAME]);
    if (!target) throw new Error(TARGET_PROJECT_NOT_FOUND);
    return target.id;
  }
}

/**
 * Each entry has a column, the keys that set it, and the conversion. The first key with a value is used, and later
 * entries override earlier ones.
 */
const PATCH_COLUMNS: [column: string, keys: string[], read: (...values: unknown[]) => SqlRow[string]][] = [
  // `toProjectId` comes first, because a move request also contains the old `projectId`.
  ['project_id', ['toProjectId', 'projectId'], firstId],
  ['board_folder_id', ['toProjectId', 'projectId'], firstId],
  ['board_folder_id', ['boardFolderId', 'board_folder_id'], firstId],
  ['real_project_id', ['realProjectId', 'real_project_id'], firstId],
  ['name', ['name'], (name) => String(name || UNTITLED)],
  ['starred', ['starred'], (starred) => Number(Boolean(starred))],
  ['unsaved', ['unsaved'], (unsaved) => Number(Boolean(unsaved))],
  ['thumbnail_asset_id', ['thumbnailAssetId', 'thumbnail_asset_id', 'thumbnail'], firstId],
  ['node_count', ['nodeCount', 'node_count'], (count, older) => numberOf(count ?? older)],
  ['last_opened_at', ['lastOpenedAt', 'last_opened_at'], (time, older) => isoOrFallback(time ?? older, null)],
  ['last_mutation_id', ['lastMutationId', 'last_mutation_id'], firstId],
  ['revision', ['revision'], (revision) => requireRevision(revision, 'board_revision_invalid')],
  [
    'references_synced_revision',
    ['referencesSyncedRevision', 'references_synced_revision'],
    (marker, older) =>
      (marker ?? older ?? null) === null ? null : requireRevision(marker ?? older, 'board_reference_revision_invalid'),
  ],
];

/**
 * The presence of a key decides, not its value: `{ starred: undefined }` sets 0, while `{}` leaves
 * the column alone. With `toProjectId` f2, `projectId` f1 and `boardFolderId` x, the patch has
 * `project_id` f2 and `board_folder_id` x, because the later entry replaces the earlier one.
 */
function buildBoardMetadataPatch(input: LooseRecord, now: string): SqlRow {
  const given = PATCH_COLUMNS.filter(([, keys]) => keys.some((key) => Object.hasOwn(input, key)));
  const values = given.map(([column, keys, read]) => [column, read(...keys.map((key) => input[key]))]);
  // `updated_at` is part of every patch, so the update has at least one column even if no known
  // key was given.
  return { ...Object.fromEntries(values), updated_at: isoOrFallback(input.updatedAt ?? input.updated_at, now) };
}

function firstId(...values: unknown[]): string | null {
  return idOrNull(firstPresent(...values));
}

/**
 * Throws instead of storing null, and the code tells which of the two revision columns was
 * refused.
 */
function requireRevision(value: unknown, code: string): number {
  const revision = normalizeBoardRevision(value);
  if (revision === null) throw new Error(code);
  return revision;
}

/** Determines what a list from the server changes in the local copy. Identical rows are not written again. */
import type { FolderId } from '../../../../shared/ids.ts';
import type { SqlRow } from '../../../db/index.ts';
import type { BoardMetadataRow, ProjectLocalRow } from './projectLocalRowMappers.ts';

/** A cached row, with the information whether it has a body. Refreshing a list does not change the body. */
export type CachedBoardRow = BoardMetadataRow & { has_body: number };

export interface ListRefresh {
  folders: readonly ProjectLocalRow[];
  boards: readonly BoardMetadataRow[];
  /** The folder that was read, or null if the account's complete list was read. */
  projectId: FolderId | null;
  cachedFolders: readonly ProjectLocalRow[];
  cachedBoards: readonly CachedBoardRow[];
}

export interface ListRefreshPlan {
  folders: ProjectLocalRow[];
  boards: BoardMetadataRow[];
  /** Ids that the server no longer lists. If only one folder was read, this never contains boards in its trash. */
  unlistedFolders: string[];
  unlistedBoards: string[];
  /** Rows whose folder is not in the answer. They are not stored. */
  orphans: BoardMetadataRow[];
}

export function planListRefresh(refresh: ListRefresh): ListRefreshPlan {
  const { folders, boards, projectId, cachedFolders, cachedBoards } = refresh;
  const folderIds = new Set(folders.map(({ id }) => id));
  const knownFolders = new Map(cachedFolders.map((row) => [row.id, row]));
  const knownBoards = new Map(cachedBoards.map((row) => [row.id, row]));
  const isPlaced = (row: BoardMetadataRow) => folderIds.has(row.project_id);
  const placed = boards.filter(isPlaced).map((row) => withKeptBody(row, knownBoards.get(row.id)));
  const boardIds = new Set(placed.map(({ id }) => id));
  const isAskedFor = (row: CachedBoardRow) => !projectId || (row.project_id === projectId && row.deleted_at === null);
  return {
    folders: folders.filter((row) => !holds(knownFolders.get(row.id), row)),
    boards: placed.filter((row) => !holds(knownBoards.get(row.id), row)),
    unlistedFolders: projectId ? [] : idsOf(cachedFolders.filter(({ id }) => !folderIds.has(id))),
    unlistedBoards: idsOf(cachedBoards.filter((row) => isAskedFor(row) && !boardIds.has(row.id))),
    orphans: boards.filter((row) => !isPlaced(row)),
  };
}

/** A list contains no bodies. The lifecycle version belongs to the cached body, so it is kept as well. */
function withKeptBody(row: BoardMetadataRow, cached: CachedBoardRow | undefined): BoardMetadataRow {
  return cached?.has_body ? { ...row, lifecycle_version: cached.lifecycle_version } : row;
}

function holds(cached: SqlRow | undefined, next: SqlRow): boolean {
  if (!cached) return false;
  for (const column in next) if (cached[column] !== next[column]) return false;
  return true;
}

function idsOf(rows: readonly SqlRow[]): string[] {
  return rows.map(({ id }) => String(id));
}

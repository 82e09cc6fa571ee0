/** What a list of the server changes in this computer's copy of it. Rows that are the same already cost nothing. */
import type { LooseRecord } from '../../../../shared/ai/looseValues.ts';
import type { SqlRow } from '../../../db/index.ts';
import { supabaseRowToBoard } from '../remote/projectRowMappers.ts';
import {
  type BoardMetadataRow,
  boardMetadataToRow,
  type ProjectLocalRow,
  projectToRow,
} from './projectLocalRowMappers.ts';

/** A cached row with what its refresh must know of its body, which stays where it is. */
export type CachedBoardRow = BoardMetadataRow & { has_body: number; has_nodes: number };

export interface ListRefresh {
  folders: readonly LooseRecord[];
  boards: readonly LooseRecord[];
  /** The one folder that was read; null when it was the account's whole list. */
  projectId: string | null;
  cachedFolders: readonly ProjectLocalRow[];
  cachedBoards: readonly CachedBoardRow[];
  now: string;
}

export interface ListRefreshPlan {
  folders: ProjectLocalRow[];
  boards: BoardMetadataRow[];
  /** Ids that the server no longer lists where it was asked. What is in the trash of a single folder is never listed. */
  unlistedFolders: string[];
  unlistedBoards: string[];
  /** How many rows lie in no folder of the answer. They are left out. */
  orphans: number;
}

export function planListRefresh(refresh: ListRefresh): ListRefreshPlan {
  const { folders, boards, projectId, cachedFolders, cachedBoards, now } = refresh;
  const folderIds = new Set(folders.map(({ id }) => String(id)));
  const knownFolders = new Map(cachedFolders.map((row) => [row.id, row]));
  const knownBoards = new Map(cachedBoards.map((row) => [row.id, row]));
  const boardRows = boards
    .filter((row) => folderIds.has(String(row.project_id)))
    .map((row) => refreshedRow(row, knownBoards.get(String(row.id)), now));
  const boardIds = new Set(boardRows.map(({ id }) => id));
  return {
    folders: folders.map((row) => projectToRow(row, now)).filter((row) => !holds(knownFolders.get(row.id), row)),
    boards: boardRows.filter((row) => !holds(knownBoards.get(row.id), row)),
    unlistedFolders: projectId ? [] : [...knownFolders.keys()].map(String).filter((id) => !folderIds.has(id)),
    unlistedBoards: cachedBoards
      .filter((row) => !projectId || (row.project_id === projectId && row.deleted_at === null))
      .map(({ id }) => String(id))
      .filter((id) => !boardIds.has(id)),
    orphans: boards.length - boardRows.length,
  };
}

/** A list carries no bodies. The lifecycle version belongs to the body that is kept, and so does the count of its nodes. */
function refreshedRow(row: LooseRecord, cached: CachedBoardRow | undefined, now: string): BoardMetadataRow {
  const next = boardMetadataToRow(supabaseRowToBoard(row), String(row.project_id), now);
  if (!cached?.has_body) return next;
  const nodeCount = cached.has_nodes ? cached.node_count : next.node_count;
  return { ...next, lifecycle_version: cached.lifecycle_version, node_count: nodeCount };
}

function holds(cached: SqlRow | undefined, next: SqlRow): boolean {
  return cached !== undefined && Object.entries(next).every(([column, value]) => cached[column] === value);
}

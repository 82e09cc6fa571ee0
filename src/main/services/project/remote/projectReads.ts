/** Reads the account's own folders and board rows from the hosted back end. */

import {
  applyOwnedBoardShareMetadata,
  type BoardShareStates,
  readOwnedBoardShareMetadata,
  UNAVAILABLE_STATUS,
} from '../../../../shared/board/access/boardShareMetadata.ts';
import type { BoardRecord, ProjectRecord } from '../../../../shared/board/records.ts';
import type { BoardId, ProjectId } from '../../../../shared/ids.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { slicesOf } from '../../../../shared/records/slices.ts';
import { mapInBatches } from '../mapInBatches.ts';
import type { ProjectUserReadContext } from '../projectAccount.ts';
import { startBoardCanvasRead, withBoardCanvasBody } from './boardCanvasBodyRead.ts';
import {
  REMOTE_BOARD_DETAIL_COLUMNS,
  REMOTE_BOARD_DETAIL_COLUMNS_LEGACY,
  REMOTE_BOARD_LIST_COLUMNS,
  REMOTE_BOARD_LIST_COLUMNS_LEGACY,
} from './projectRemoteBoardColumns.ts';
import { boardNodeCount, supabaseRowToBoard, supabaseRowToProject } from './projectRowMappers.ts';
import { readWithColumnFallback } from './projectSpaceScope.ts';
import { allRowsOf, COUNTED, IDS_PER_QUERY, listFilter, rowOf } from './remoteRows.ts';

/**
 * List reads go from folder rows to board rows, then to share states and finally to records, while
 * the detail read fetches a single board row and adds the body of one canvas. Board rows are
 * requested in slices of folder ids, because one query takes only a limited number of ids. Each
 * board read has two column lists, the shorter one for older servers. Every query is limited to
 * the account by `user_id`.
 */
type Client = ProjectUserReadContext['client'];

export interface RemoteProjectSnapshot {
  /** The rows as they were read, for the local cache. */
  pRows: LooseRecord[];
  bRows: LooseRecord[];
  /**
   * Built from the two row lists above and in the order of `pRows`.
   */
  projects: ProjectRecord[];
}

export interface RemoteProject {
  /**
   * Null together with `project` if the account has no folder with this id.
   */
  pRow: LooseRecord | null;
  bRows: LooseRecord[];
  project: ProjectRecord | null;
}

export const REMOTE_PROJECT_LIST_COLUMNS =
  'id, name, is_default, board_count, node_count, thumbnail_asset_id, created_at, updated_at, last_opened_at';

const LIST_COLUMNS = [REMOTE_BOARD_LIST_COLUMNS, REMOTE_BOARD_LIST_COLUMNS_LEGACY] as const;
const DETAIL_COLUMNS = [REMOTE_BOARD_DETAIL_COLUMNS, REMOTE_BOARD_DETAIL_COLUMNS_LEGACY] as const;

/** Reads all pages of the list, because rows that are missing here are treated as deleted. */
export async function fetchRemoteProjects(client: Client, userId: string): Promise<RemoteProjectSnapshot> {
  const pRows = await allRowsOf(() =>
    client.from('projects').select(REMOTE_PROJECT_LIST_COLUMNS, COUNTED).eq('user_id', userId),
  );
  // An account without folders is a valid answer and not an error. The board query is skipped,
  // since there is no folder id to ask for.
  if (!pRows.length) {
    console.log('[project:get-all] remote authoritative empty snapshot', { userId });
    return { pRows: [], bRows: [], projects: [] };
  }
  // Sorts in place, so the returned rows and the projects composed from them share this order.
  pRows.sort(defaultThenOldestFirst);
  const bRows = await readBoardRows(
    client,
    userId,
    pRows.map(({ id }) => String(id)),
  );
  const shareStates = await readOwnedBoardShareMetadata(client, bRows);
  // This number only goes to the log. Boards with an unavailable share state stay in the snapshot.
  const unavailable = [...shareStates.values()].filter(({ status }) => status === UNAVAILABLE_STATUS).length;
  const counts = { projects: pRows.length, boards: bRows.length, shareStatesUnavailable: unavailable };
  console.log('[project:get-all] remote snapshot fetched', { userId, ...counts });
  return { pRows, bRows, projects: await composeRemoteProjects(pRows, bRows, shareStates) };
}

/** Counts the listed boards, whatever the folder row says. */
export async function composeRemoteProjects(
  pRows: readonly LooseRecord[],
  bRows: readonly LooseRecord[],
  shareStates: BoardShareStates = new Map(),
): Promise<ProjectRecord[]> {
  const records = await mapInBatches(bRows, (row) => stampedBoard(row, shareStates));
  // A board whose folder is not in `pRows` lands in a group that is never looked up, so it does
  // not appear in the result.
  const boardsOf = Map.groupBy(records, ({ projectId }) => projectId);
  return pRows.map((row) => {
    const project = supabaseRowToProject(row);
    const boards = boardsOf.get(project.id) ?? [];
    const nodeCount = boards.reduce((sum, board) => sum + boardNodeCount(board), 0);
    // The order of the spread matters: the counted values replace those of the folder row. If the
    // row says 5 boards but 3 are listed, the result is 3.
    return { ...project, boardCount: boards.length, nodeCount, boards };
  });
}

/**
 * Unlike the list, this keeps the board and node counts of the folder row.
 */
export async function fetchRemoteProjectById(client: Client, userId: string, id: string): Promise<RemoteProject> {
  const pRow = await rowOf(
    client.from('projects').select(REMOTE_PROJECT_LIST_COLUMNS, COUNTED).eq('id', id).eq('user_id', userId).limit(1),
  );
  if (!pRow) return { pRow: null, bRows: [], project: null };
  const bRows = await readBoardRows(client, userId, [id]);
  const shareStates = await readOwnedBoardShareMetadata(client, bRows);
  const boards = bRows.map((row) => stampedBoard(row, shareStates));
  return { pRow, bRows, project: { ...supabaseRowToProject(pRow), boards } };
}

/**
 * Returns one of the account's boards with the body of one canvas, or null. `canvasesWithRow` requests both at the same
 * time; use it for boards that probably belong to the account.
 */
export async function fetchRemoteBoardDetail(
  client: Client,
  userId: string,
  boardId: ProjectId,
  canvasId: BoardId | null = null,
  { canvasesWithRow = false } = {},
): Promise<LooseRecord | null> {
  // If this is null, no canvas read is under way while the row is being fetched.
  const started = canvasesWithRow ? startBoardCanvasRead(client, boardId, canvasId) : null;
  // A board that is deleted or belongs to another account gives no row here, even if its canvas
  // was already requested.
  const row = await readWithColumnFallback(DETAIL_COLUMNS, (columns) =>
    rowOf(
      client
        .from('boards')
        .select(columns, COUNTED)
        .eq('id', boardId)
        .eq('user_id', userId)
        .is('deleted_at', null)
        .limit(1),
    ),
  );
  return withBoardCanvasBody(client, row, canvasId, started);
}

async function readBoardRows(client: Client, userId: string, projectIds: readonly string[]): Promise<LooseRecord[]> {
  // The whole loop runs inside the fallback, so the returned rows of all slices were read with the
  // same columns.
  const rows = await readWithColumnFallback(LIST_COLUMNS, async (columns) => {
    const parts: LooseRecord[][] = [];
    for (const ids of slicesOf(projectIds, IDS_PER_QUERY)) {
      // Leaves out deleted boards and the hidden home board. Their absence from the list therefore
      // needs a separate question to the server before a local copy is deleted.
      const part = await allRowsOf(() =>
        client
          .from('boards')
          .select(columns, COUNTED)
          .eq('user_id', userId)
          .filter('project_id', 'in', listFilter(ids))
          .is('deleted_at', null)
          .eq('home_library', false),
      );
      parts.push(part);
    }
    return parts.flat();
  });
  // Sorting has to wait until the slices are joined, since each slice covers only some of the
  // folders.
  return rows.sort(newestFirst);
}

function stampedBoard(row: LooseRecord, shareStates: BoardShareStates): BoardRecord {
  return applyOwnedBoardShareMetadata(supabaseRowToBoard(row), shareStates.get(String(row.id)));
}

/**
 * If only `one` is the default folder, the subtraction gives 0 - 1 = -1 and it comes first. If
 * both or neither are, it gives 0 and the older one comes first.
 */
function defaultThenOldestFirst(one: LooseRecord, other: LooseRecord): number {
  return (
    Number(other.is_default === true) - Number(one.is_default === true) || byTime(one.created_at, other.created_at)
  );
}

/**
 * The arguments are swapped to reverse the order. Rows without a time come last.
 */
export function newestFirst(one: LooseRecord, other: LooseRecord): number {
  return byTime(other.updated_at, one.updated_at);
}

/** All times of a server have the same format, so they can be compared as text. */
function byTime(one: unknown, other: unknown): number {
  // A missing time becomes an empty text, which is smaller than any other text.
  const [first, second] = [String(one ?? ''), String(other ?? '')];
  return first === second ? 0 : first < second ? -1 : 1;
}

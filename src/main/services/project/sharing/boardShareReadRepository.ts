/**
 * Reads boards that other users have shared with the account. They are never stored on this computer. The membership is
 * checked before any data of a board is requested. Invalid rows are left out.
 */

import { z } from 'zod';
import {
  SHARED_BOARD_ACCESS_MODE,
  SHARED_PROJECT_ID,
  SHARED_PROJECT_NAME,
} from '../../../../shared/board/access/boardAccessMode.ts';
import type { BoardRecord, ProjectRecord } from '../../../../shared/board/records.ts';
import { normalizeBoardRevision } from '../../../../shared/board/rows/boardRevision.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { BoardId, ProjectId } from '../../../../shared/ids.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { slicesOf } from '../../../../shared/records/slices.ts';
import { validEntries } from '../../../../shared/records/validEntries.ts';
import type { ProjectUserReadContext } from '../projectAccount.ts';
import { startBoardCanvasRead, withBoardCanvasBody } from '../remote/boardCanvasBodyRead.ts';
import { newestFirst } from '../remote/projectReads.ts';
import { REMOTE_BOARD_DETAIL_COLUMNS, REMOTE_BOARD_LIST_COLUMNS } from '../remote/projectRemoteBoardColumns.ts';
import { supabaseRowToBoard } from '../remote/projectRowMappers.ts';
import { allRowsOf, COUNTED, IDS_PER_QUERY, listFilter, remoteFailure, rowOf } from '../remote/remoteRows.ts';

type Client = ProjectUserReadContext['client'];

/**
 * The owner's id is added to the usual columns because mapSharedBoard compares it with the owner
 * named in the membership. Without it, every board would be refused.
 */
export const SHARED_BOARD_LIST_COLUMNS = `${REMOTE_BOARD_LIST_COLUMNS}, user_id`;
export const SHARED_BOARD_DETAIL_COLUMNS = `${REMOTE_BOARD_DETAIL_COLUMNS}, user_id`;

const id = z.string().min(1);
const time = z.string().nullish().default(null);
/**
 * A row must describe an active membership of the board itself, without a project. The version may
 * arrive as text: "12" becomes 12, while "0" and "1.5" are refused. Missing times become null.
 */
const membershipRow = z
  .object({
    board_id: id,
    owner_user_id: id,
    member_user_id: id,
    status: z.literal('active'),
    // Users who have access through a shared folder are not members of the board.
    access_origin: z.literal('board'),
    project_id: z.null().optional(),
    source_invite_id: id,
    role: z.literal('reviewer'),
    state_version: z.coerce.number().int().min(1),
    accepted_at: time,
    updated_at: time,
  })
  .transform((row) => ({
    boardId: row.board_id,
    ownerUserId: row.owner_user_id,
    memberUserId: row.member_user_id,
    role: row.role,
    sourceInviteId: row.source_invite_id,
    stateVersion: row.state_version,
    acceptedAt: row.accepted_at,
    updatedAt: row.updated_at,
  }));

export type SharedBoardMembership = z.output<typeof membershipRow>;

/** Returns one folder with all shared boards, or null if there are none. */
export async function readSharedProject(client: Client, userId: string): Promise<ProjectRecord | null> {
  return composeSharedProject(await fetchSharedBoardCatalog(client, userId));
}

/**
 * Returns null if the account has no membership for the board, and in that case requests nothing
 * from the board itself.
 */
export async function fetchSharedBoardDetail(
  client: Client,
  userId: string,
  boardId: ProjectId,
  canvasId: BoardId | null = null,
): Promise<BoardRecord | null> {
  // Repeated memberships are refused by fetchActiveMemberships, so there is at most one for this
  // board and taking the first loses nothing.
  const [membership] = await fetchActiveMemberships(client, userId, boardId);
  if (!membership) return null;
  // This is not awaited, so the read of the canvas can run alongside the read of the board's row.
  // It must stay below the membership check.
  const canvases = startBoardCanvasRead(client, boardId, canvasId);
  const row = await rowOf(
    client
      .from('boards')
      .select(SHARED_BOARD_DETAIL_COLUMNS, COUNTED)
      .eq('id', boardId)
      .is('deleted_at', null)
      .limit(1),
  );
  const opened = await withBoardCanvasBody(client, row, canvasId, canvases);
  // If there is no board to open, the empty result is passed on. Otherwise the row is still
  // compared with the membership before it is returned.
  return opened && mapSharedBoard(opened, membership);
}

export async function fetchActiveMemberships(
  client: Client,
  userId: string,
  boardId: ProjectId | null = null,
): Promise<SharedBoardMembership[]> {
  const { data, error } = await client.rpc('list_active_shared_board_catalog');
  if (error) throw remoteFailure(error);
  if (!Array.isArray(data)) throw codedError('shared_membership_projection_invalid');
  // The list is narrowed before it is validated, so a broken row of another board has no effect
  // when a single board is opened.
  const wanted = data.filter((row) => boardId === null || recordOf(row).board_id === boardId);
  const memberships = validEntries(wanted, (row) => normalizeMembership(row, userId), { needsOne: true });
  // The catalog puts the memberships into a map by board id, where a second row would silently
  // replace the first. Repeats are therefore refused here, for the list and for a single board.
  refuseRepeated(memberships, 'shared_membership_duplicate');
  return memberships;
}

/**
 * The folder exists only in memory and is put together from its boards: node counts are added up,
 * with a missing one counted as 0, so 3, none and 5 give 8.
 */
export function composeSharedProject(boards: readonly BoardRecord[]): ProjectRecord | null {
  if (!boards.length) return null;
  return {
    id: SHARED_PROJECT_ID,
    name: SHARED_PROJECT_NAME,
    isDefault: false,
    boardCount: boards.length,
    nodeCount: boards.reduce((sum, { nodeCount = 0 }) => sum + nodeCount, 0),
    thumbnailAssetId: null,
    createdAt: null,
    updatedAt: newestTimeOf(boards),
    lastOpenedAt: null,
    boards,
    accessMode: SHARED_BOARD_ACCESS_MODE,
    readOnly: true,
    sharedCollection: true,
  };
}

async function fetchSharedBoardCatalog(client: Client, userId: string): Promise<BoardRecord[]> {
  // The map serves twice: its keys are the ids to request, and its values are the memberships that
  // the returned rows are matched with.
  const memberships = new Map(
    (await fetchActiveMemberships(client, userId)).map((membership) => [membership.boardId, membership]),
  );
  const rows: LooseRecord[] = [];
  // The ids are requested in slices, one after the other. The query is passed as a function so
  // that each call of it builds a new one.
  for (const ids of slicesOf([...memberships.keys()], IDS_PER_QUERY)) {
    const part = await allRowsOf(() =>
      client
        .from('boards')
        .select(SHARED_BOARD_LIST_COLUMNS, COUNTED)
        .filter('id', 'in', listFilter(ids))
        .is('deleted_at', null),
    );
    rows.push(...part);
  }
  // The rows of the slices were only appended to each other, so the order across all boards is
  // established here.
  const boards = validEntries(
    rows.sort(newestFirst),
    (value) => {
      const row = recordOf(value);
      const membership = memberships.get(String(row.id));
      // A row without a membership was not asked for and must not be shown, even though the server
      // returned it.
      if (!membership) throw codedError('shared_board_unrequested', { boardId: row.id });
      return mapSharedBoard(row, membership);
    },
    { needsOne: true },
  );
  // A board that appears twice fails the whole list, because this check runs on the finished
  // boards and not on single rows.
  refuseRepeated(
    boards.map((board) => ({ boardId: board.id })),
    'shared_board_duplicate',
  );
  return boards;
}

/**
 * A row that doesn't fit the form has no data, so one comparison refuses both invalid rows and
 * memberships of other users. The board id in the error is taken from the raw row for that reason.
 */
function normalizeMembership(row: unknown, userId: string): SharedBoardMembership {
  const { data } = membershipRow.safeParse(row);
  if (data?.memberUserId === userId) return data;
  throw codedError('shared_membership_invalid', { boardId: recordOf(row).board_id });
}

/** The owner's folder is stored in separate fields, because the account sees all shared boards in one folder. */
function mapSharedBoard(row: LooseRecord, membership: SharedBoardMembership): BoardRecord {
  const { boardId, ownerUserId } = membership;
  // The row must be the board of this membership and belong to the owner that the membership
  // names. A row whose revision can't be read is refused too.
  if (row.id !== boardId || row.user_id !== ownerUserId || normalizeBoardRevision(row.revision) === null) {
    throw codedError('shared_board_scope_invalid', { boardId });
  }
  const board = supabaseRowToBoard(row);
  // The fields below must follow the spread, because they replace the owner's values. The owner's
  // folder ids are still taken from the board as it was mapped, not from the replaced fields.
  return {
    ...board,
    // The row contains the star and the last opening of the owner.
    starred: false,
    lastOpenedAt: null,
    projectId: SHARED_PROJECT_ID,
    boardFolderId: SHARED_PROJECT_ID,
    realProjectId: SHARED_PROJECT_ID,
    accessMode: SHARED_BOARD_ACCESS_MODE,
    readOnly: true,
    shareRole: membership.role,
    sharedOwnerUserId: ownerUserId,
    membershipStateVersion: membership.stateVersion,
    membershipSourceInviteId: membership.sourceInviteId,
    membershipAcceptedAt: membership.acceptedAt,
    membershipUpdatedAt: membership.updatedAt,
    ownerProjectId: board.projectId,
    ownerBoardFolderId: board.boardFolderId,
    ownerRealProjectId: board.realProjectId,
  };
}

/** Invalid times are sorted last, so they are used only if there are no valid ones. */
function newestTimeOf(boards: readonly BoardRecord[]): BoardRecord['updatedAt'] {
  // A text that is not a time gives NaN, which becomes 0 and thus sorts behind any time after
  // 1970.
  const timeOf = (text: unknown) => Date.parse(String(text)) || 0;
  const texts = boards.map(({ updatedAt }) => updatedAt).filter(Boolean);
  // The original text is returned, not the parsed number. If no board has a time, the result is
  // null.
  return texts.sort((one, other) => timeOf(other) - timeOf(one))[0] ?? null;
}

/**
 * Stops at the first repeat: for a, b, a the error names a. An empty list passes.
 */
function refuseRepeated(rows: readonly { boardId: ProjectId }[], code: string): void {
  const seen = new Set<string>();
  for (const { boardId } of rows) {
    if (seen.has(boardId)) throw codedError(code, { boardId });
    seen.add(boardId);
  }
}

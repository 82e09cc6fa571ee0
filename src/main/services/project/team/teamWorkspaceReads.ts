/**
 * Reads the boards of the account's organizations, and those of other organizations to which it was invited. Nothing is
 * stored locally.
 */

import type { z } from 'zod';
import type { BoardRecord, ProjectRecord } from '../../../../shared/board/records.ts';
import { isCanvasIdOfBoard } from '../../../../shared/board/rows/boardCanvasIds.ts';
import type { BoardDataClient } from '../../../../shared/board/saving/boardDataClient.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { BoardId, ProjectId } from '../../../../shared/ids.ts';
import { slicesOf } from '../../../../shared/records/slices.ts';
import { teamBoardId } from '../../../../shared/teams/teamValues.ts';
import { remoteFailure } from '../remote/remoteRows.ts';
import { readTeamBoardStars } from './teamBoardStars.ts';
import { detailRows, externalCatalogRows, memberCatalogRows, thumbnailRows } from './teamReceipts.ts';
import { composeExternalProject, composeTeamProjects, externalBoardDetail, memberBoardDetail } from './teamRecords.ts';

interface TeamReadOptions {
  /** Whether to include boards of other organizations. The default is taken from the settings. */
  externalEnabled?: boolean;
}

/**
 * The largest number of board ids in one thumbnail request.
 */
const THUMBNAILS_PER_CALL = 64;

/**
 * Reads the member catalog, then the external one if enabled, and adds thumbnails and stars at the
 * end. If either catalog is refused, the whole list fails, so a caller doesn't mistake a partial
 * list for a complete one.
 */
export async function listInternalTeamBoardCatalog(
  client: BoardDataClient,
  { externalEnabled = isExternalEditorOn() }: TeamReadOptions = {},
): Promise<ProjectRecord[]> {
  const members = await readCatalog(client, {
    procedure: 'list_internal_team_board_metadata',
    rows: memberCatalogRows,
    compose: composeTeamProjects,
    refusal: 'team_plan_catalog_receipt_invalid',
  });
  const externals = externalEnabled
    ? await readCatalog(client, {
        procedure: 'list_external_team_board_catalog',
        rows: externalCatalogRows,
        compose: composeExternalProject,
        refusal: 'team_external_catalog_receipt_invalid',
      })
    : [];
  const projects = [...members, ...externals];
  // Without projects there is nothing to add, so the two further reads are skipped.
  if (!projects.length) return projects;
  // Both reads are independent and run at the same time. A failed thumbnail request just leaves
  // images out, but a rejected star read rejects the whole list.
  const [thumbnails, stars] = await Promise.all([readThumbnails(client, projects), readTeamBoardStars(client)]);
  return withOwnFacts(projects, thumbnails, stars);
}

/** Returns the first canvas of the row, or null if the account may not read it. */
export function readInternalTeamBoardDetail(
  client: BoardDataClient,
  boardId: ProjectId,
  options: TeamReadOptions = {},
) {
  // The form selects both the procedures and the row schemas in readDetail. The arguments are
  // empty because this form sends just the board id.
  return readDetail(client, boardId, { ...options, form: 'firstBoard', args: {} });
}

/** Returns the given canvas, or the first one if it does not exist, together with the list of all canvases. */
export function readInternalTeamBoardCanvasDetail(
  client: BoardDataClient,
  boardId: ProjectId,
  { canvasId = null, ...options }: TeamReadOptions & { canvasId?: BoardId | null } = {},
) {
  // An id that doesn't belong to this board is sent as null, which asks for the first canvas, so a
  // stale or foreign id doesn't cause an error here.
  const p_canvas_id = isCanvasIdOfBoard(boardId, canvasId) ? canvasId : null;
  return readDetail(client, boardId, { ...options, form: 'canvas', args: { p_canvas_id } });
}

export function isTeamBoardId(boardId: ProjectId): boolean {
  return teamBoardId.safeParse(boardId).success;
}

/**
 * The type parameter ties the schema to the compose function, so the rows that one yields are the
 * rows that the other accepts.
 */
interface CatalogRead<Row> {
  procedure: string;
  rows: z.ZodType<Row[]>;
  compose: (rows: Row[]) => ProjectRecord[] | null;
  refusal: string;
}

async function readCatalog<Row>(client: BoardDataClient, read: CatalogRead<Row>): Promise<ProjectRecord[]> {
  const answer = await call(client, read.procedure, {});
  // A failed parse leaves data empty. Together with a non-empty answer this means an unreadable
  // format, whereas an answer of [] is a valid empty catalog and passes.
  const { data = [] } = read.rows.safeParse(answer);
  // Without any valid row, the format is an unknown one. An empty list would close all open boards of the team.
  const isReadable = Array.isArray(answer) && (data.length > 0 || answer.length === 0);
  // Compose returns null for contradictory rows, so these end in the same refusal as an unreadable
  // answer. An empty array is truthy and passes the check below.
  const projects = isReadable ? read.compose(data) : null;
  if (!projects) throw codedError(read.refusal);
  return projects;
}

interface DetailRead extends TeamReadOptions {
  form: keyof typeof detailRows;
  args: Record<string, unknown>;
}

/**
 * Asks for the board as a member first, and as an invited editor just when there is no member row.
 * A malformed member answer throws and doesn't fall through to the external read. Null means that
 * no enabled read found the board.
 */
async function readDetail(
  client: BoardDataClient,
  boardId: ProjectId,
  { form, args, externalEnabled = isExternalEditorOn() }: DetailRead,
): Promise<BoardRecord | null> {
  if (!isTeamBoardId(boardId)) throw codedError('team_plan_board_id_invalid');
  // The canvas form gives read_internal_team_board_canvas_detail, the other one
  // read_internal_team_board_detail. The external names follow the same pattern.
  const infix = form === 'canvas' ? '_canvas' : '';
  const read = (procedure: string) => call(client, procedure, { p_board_id: boardId, ...args });
  const { member, external } = detailRows[form];

  const memberRows = await read(`read_internal_team_board${infix}_detail`);
  const memberRow = onlyRow(member, memberRows, { boardId, refusal: 'team_plan_detail_receipt_invalid' });
  if (memberRow) return memberBoardDetail(memberRow);
  if (!externalEnabled) return null;
  const externalRows = await read(`read_external_team_board${infix}_detail`);
  const externalRow = onlyRow(external, externalRows, { boardId, refusal: 'team_external_detail_receipt_invalid' });
  return externalRow && externalBoardDetail(externalRow);
}

/**
 * Separates "not found" from "unusable": an empty array gives null, so the caller may try the next
 * source. Anything other than exactly one valid row throws the refusal.
 */
function onlyRow<Row extends { board_id: string }>(
  schema: z.ZodType<Row>,
  rows: unknown,
  { boardId, refusal }: { boardId: ProjectId; refusal: string },
): Row | null {
  if (Array.isArray(rows) && !rows.length) return null;
  const parsed = Array.isArray(rows) && rows.length === 1 ? schema.safeParse(rows[0]) : null;
  // The id is compared too, so a well-formed row of another board is not shown under the requested
  // id.
  if (!parsed?.success || parsed.data.board_id !== boardId) throw codedError(refusal);
  return parsed.data;
}

/** Ignores all errors, because a missing image must not hide a board. */
async function readThumbnails(
  client: BoardDataClient,
  projects: readonly ProjectRecord[],
): Promise<Map<string, string>> {
  // Boards with a node count of zero or without one are not asked for, because they have nothing
  // to picture.
  const ids = projects.flatMap(({ boards }) => boards.filter((board) => board.nodeCount).map(({ id }) => id));
  const thumbnails = new Map<string, string>();
  // The ids are made unique before they are split. For 150 boards the batches have 64, 64 and 22
  // ids, and they are requested one after the other.
  for (const batch of slicesOf([...new Set(ids)], THUMBNAILS_PER_CALL)) {
    // The error is caught per batch, so the images of the other batches are kept.
    const answer = await call(client, 'read_team_board_thumbnail_assets', { p_board_ids: batch }).catch(() => null);
    const { data: rows = [] } = thumbnailRows.safeParse(answer);
    const named = new Set(rows.map((row) => row.board_id));
    // A batch whose answer names a board twice or one that wasn't requested is dropped as a whole,
    // since its other rows can't be relied on either. The loop then goes on with the next batch.
    if (named.size !== rows.length || !rows.every((row) => batch.includes(row.board_id))) continue;
    for (const row of rows) thumbnails.set(row.board_id, row.asset_id);
  }
  return thumbnails;
}

/** Adds the thumbnails and stars, which the team lists don't contain. */
function withOwnFacts(
  projects: readonly ProjectRecord[],
  thumbnails: ReadonlyMap<string, string>,
  stars: ReadonlySet<string>,
): ProjectRecord[] {
  // Builds new projects and boards and leaves the given ones unchanged. Both thumbnail fields get
  // the same value, or null if no image was found, and the star replaces the placeholder false.
  return projects.map((project) => ({
    ...project,
    boards: project.boards.map((board) => {
      const thumbnail = thumbnails.get(board.id) ?? null;
      return { ...board, thumbnailAssetId: thumbnail, thumbnail, starred: stars.has(board.id) };
    }),
  }));
}

/**
 * The client reports a failed procedure in its result, so the error must be checked and thrown
 * here. Otherwise callers would take the missing data for an answer.
 */
async function call(client: BoardDataClient, procedure: string, args: Record<string, unknown>): Promise<unknown> {
  if (typeof client?.rpc !== 'function') throw codedError('team_plan_authenticated_client_required');
  const { data, error } = await client.rpc(procedure, args);
  if (error) throw remoteFailure(error);
  return data;
}

/**
 * Just the exact value 1 turns this on; "true" or an unset variable leaves it off. It is read at
 * each call that doesn't pass externalEnabled, so a change of the variable takes effect without a
 * restart.
 */
function isExternalEditorOn(): boolean {
  return process.env.TEAM_PLAN_EXTERNAL_EDITOR_ENABLED === '1';
}

/**
 * Calls the server procedures for an organization's history. Every field of an answer is checked against the request.
 */

import { z } from 'zod';
import type { BoardDataClient } from '../../../../shared/board/saving/boardDataClient.ts';
import { codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import type {
  TeamHistoryCursor,
  TeamHistoryDetailItem,
  TeamHistoryPage,
  TeamThreeDThumbnailReceipt,
} from '../../../../shared/history/teamHistory.ts';
import {
  createInvalidReceiptError,
  historyTime,
  normalizeItem,
  normalizeListedDetailItem,
  teamHistoryId,
} from '../../../../shared/history/teamHistoryRecords.ts';
import type { ProjectId, WorkspaceId } from '../../../../shared/ids.ts';
import { readExact, readReceipt } from '../../../../shared/records/exactRecord.ts';
import { recordOf } from '../../../../shared/records/looseValues.ts';
import { anyCaseUuid, anyValue, sha256Hex, wholeNumber } from '../../../../shared/records/shapes.ts';
import { validEntries } from '../../../../shared/records/validEntries.ts';
import { organizationId, teamBoardId, teamProjectId } from '../../../../shared/teams/teamValues.ts';
import {
  normalizeTeamTileRecipe,
  type TeamTileRecipe,
  teamTileHistoryId,
} from '../../../../shared/tiles/teamTileRecipe.ts';
import { remoteFailure } from '../../project/remote/remoteRows.ts';
import { readInternalTeamBoardDetail } from '../../project/team/teamWorkspaceReads.ts';

/**
 * Limits both the size of a page and the number of ids in one request for details.
 */
const MAX_ENTRIES = 50;
/**
 * A position in the list is a pair of time and id. The same two fields are compared with the last
 * entry of a page.
 */
const cursorShape = z.strictObject({ createdAt: historyTime, historyId: teamHistoryId });
const schemaVersion = z.literal(1);

const pageInput = z.strictObject({
  organizationId,
  limit: wholeNumber(1, MAX_ENTRIES),
  cursor: cursorShape.nullable(),
});
/**
 * The ids must be unique: for ['a', 'a'] the set has size 1 but the array has length 2, so the
 * request is refused.
 */
const detailsInput = z.strictObject({
  organizationId,
  historyIds: z
    .array(teamHistoryId)
    .min(1)
    .max(MAX_ENTRIES)
    .refine((ids) => new Set(ids).size === ids.length),
});
const thumbnailInput = z.strictObject({ organizationId, historyId: teamHistoryId, thumbnailAssetId: sha256Hex });
/**
 * The recipe passes here with any value, because commitTileManagerResult gives it to
 * normalizeTeamTileRecipe afterwards.
 */
const tileInput = z.strictObject({
  boardId: teamBoardId,
  operationId: z.string(),
  sourceAssetId: z.string(),
  resultAssetObjectId: anyCaseUuid,
  recipe: anyValue,
  organizationId,
  projectId: teamProjectId,
  resultAssetId: sha256Hex,
});

/**
 * The items stay unknown at this point, so one invalid entry doesn't fail the whole page. They are
 * checked one by one later.
 */
const pageReceipt = z.strictObject({
  schemaVersion,
  organizationId: z.string(),
  items: z.array(z.unknown()),
  nextCursor: cursorShape.nullable(),
});
const detailsReceipt = z.strictObject({ schemaVersion, organizationId: z.string(), items: z.array(z.unknown()) });
const thumbnailReceipt = z.strictObject({
  schemaVersion,
  organizationId: z.string(),
  historyId: z.string(),
  thumbnailAssetId: z.string(),
  idempotent: z.boolean(),
});
const tileReceipt = z.strictObject({
  schemaVersion,
  organizationId: z.string(),
  projectId: z.string(),
  boardId: z.string(),
  operationId: z.string(),
  historyId: z.string(),
  sourceAssetId: z.string(),
  resultAssetId: z.string(),
  idempotent: z.boolean(),
});

export interface CommittedTileQuery {
  boardId: ProjectId;
  operationId: string;
  actorUserId: string;
  /** If these ids are given, the board must belong to them. */
  organizationId?: string | null;
  projectId?: WorkspaceId | null;
}

export interface TileCommit {
  boardId: ProjectId;
  operationId: string;
  sourceAssetId: string;
  resultAssetObjectId: string;
  recipe: TeamTileRecipe;
  organizationId: string;
  projectId: WorkspaceId;
  resultAssetId: string;
}

/**
 * Derived from the schema, so the type can't differ from what is checked at runtime.
 */
export type TeamTileCommitReceipt = z.output<typeof tileReceipt>;
export type TeamHistoryRepository = ReturnType<typeof createTeamHistoryRepository>;

/** Create a new one for each request, with the client of the account that made it. */
export function createTeamHistoryRepository(authenticatedClient: BoardDataClient) {
  async function listOrganizationHistory(request: {
    organizationId: string;
    limit: number;
    cursor: TeamHistoryCursor | null;
  }): Promise<TeamHistoryPage> {
    // The limit and the cursor are split off because the answer has no such fields. The rest is
    // what the receipt must match.
    const { limit, cursor, ...asked } = readExact(pageInput, request, refusal('team_history_page_invalid'));
    const answer = await call('team_plan_phase4_m2_list_organization_history', {
      organization_id: asked.organizationId,
      limit,
      cursor_created_at: cursor?.createdAt ?? null,
      cursor_history_id: cursor?.historyId ?? null,
    });
    const {
      items: listed,
      nextCursor,
      ...receipt
    } = readReceipt(pageReceipt, answer, asked, createInvalidReceiptError);
    const items = validEntries(listed, normalizeItem);
    // Uses the last entry as the server listed it, not the last valid one. If that entry is
    // invalid, it is missing from the items, but the cursor still refers to it.
    const last = recordOf(listed.at(-1));
    // A further page can exist only if this one is full and the cursor points to its last entry.
    // With a limit of 20, the cursor of the 20th entry is accepted, but any cursor after 19
    // entries is refused.
    const isNextPage =
      listed.length === limit && last.createdAt === nextCursor?.createdAt && last.historyId === nextCursor?.historyId;
    // A full page without a cursor is valid: the list then ends exactly there.
    if (listed.length > limit || (nextCursor && !isNextPage)) throw createInvalidReceiptError();
    requireOrganization(items, asked.organizationId);
    return Object.freeze({ ...receipt, items: Object.freeze(items), nextCursor });
  }

  /** The results are in the order of the ids. Invalid entries are missing. */
  async function readOrganizationHistoryDetails(request: {
    organizationId: string;
    historyIds: readonly string[];
  }): Promise<{ schemaVersion: 1; organizationId: string; items: readonly TeamHistoryDetailItem[] }> {
    const { historyIds, ...asked } = readExact(detailsInput, request, refusal('team_history_details_invalid'));
    const answer = await call('team_plan_read_organization_history_details', {
      organization_id: asked.organizationId,
      history_ids: [...historyIds],
    });
    const receipt = readReceipt(detailsReceipt, answer, asked, createInvalidReceiptError);
    // Compares the raw entries with the ids by position, before invalid ones are dropped. For the
    // ids a and b, an answer with b and a, or with a alone, is rejected as a whole. An entry with
    // the right id but other invalid fields is merely left out below.
    const isComplete =
      receipt.items.length === historyIds.length &&
      receipt.items.every((item, n) => recordOf(item).historyId === historyIds[n]);
    if (!isComplete) throw createInvalidReceiptError();
    const items = validEntries(receipt.items, normalizeListedDetailItem);
    requireOrganization(items, asked.organizationId);
    return Object.freeze({ ...receipt, items: Object.freeze(items) });
  }

  async function attachThreeDHistoryThumbnail(request: {
    organizationId: string;
    historyId: string;
    thumbnailAssetId: string;
  }): Promise<TeamThreeDThumbnailReceipt> {
    const asked = readExact(thumbnailInput, request, refusal('team_history_input_invalid'));
    const answer = await call('team_ai_attach_threed_history_thumbnail', {
      p_organization_id: asked.organizationId,
      p_history_id: asked.historyId,
      p_thumbnail_asset_id: asked.thumbnailAssetId,
    });
    // The receipt must repeat the ids that were asked for, so an answer about another entry or
    // thumbnail isn't taken as success.
    return readReceipt(thumbnailReceipt, answer, asked, createInvalidReceiptError);
  }

  /** Returns null if the operation was not committed. */
  async function readCommittedTileManagerResult(question: CommittedTileQuery): Promise<TeamHistoryDetailItem | null> {
    const { boardId, operationId, actorUserId, ...named } = question;
    // The id of the entry follows from the operation id alone, so a committed result can be found
    // again without having stored its history id.
    const historyId = teamTileHistoryId(operationId);
    if (!anyCaseUuid.safeParse(actorUserId).success) throw codedError('team_history_input_invalid');
    // Guests may edit the board, but they can't read the team's history.
    const board = await readInternalTeamBoardDetail(authenticatedClient, boardId, { externalEnabled: false });
    const { organizationId, realProjectId: projectId } = board ?? {};
    // An id that is null or missing is replaced by the board's own id, so its comparison succeeds.
    // Only an id that was really given can differ.
    const isNamed =
      (named.organizationId ?? organizationId) === organizationId && (named.projectId ?? projectId) === projectId;
    // Without a board both ids are undefined and isNamed can be true, so the other conditions are
    // needed to refuse it. All these cases give the same code, which doesn't tell the caller
    // whether the board exists.
    if (board?.id !== boardId || typeof organizationId !== 'string' || !projectId || !isNamed) {
      throw codedError('team_history_read_forbidden');
    }
    let item: TeamHistoryDetailItem | undefined;
    try {
      // One id was asked for, so there is at most one item. It is undefined if the entry was
      // dropped as invalid, and the check below then throws.
      [item] = (await readOrganizationHistoryDetails({ organizationId, historyIds: [historyId] })).items;
    } catch (error) {
      // Only this code means that nothing was committed. Other failures are thrown again, because
      // a caller that got null for a lost connection would take the operation as not done.
      if (messageOf(error) === 'team_history_details_not_found') return null;
      throw error;
    }
    // The id comes from the operation alone, so the entry must also prove that it belongs to this
    // user, board and project.
    const isSame = item?.actorUserId === actorUserId && item.boardId === boardId && item.projectId === projectId;
    // An entry that exists but doesn't fit is an error, not null. This includes an entry that was
    // listed with a null recipe, since its feature can't be confirmed.
    if (!item || !isSame || item.recipe?.feature !== 'tile_manager' || !item.result) throw createInvalidReceiptError();
    return item;
  }

  /** Can be repeated with the same operation id. */
  async function commitTileManagerResult(commit: TileCommit): Promise<TeamTileCommitReceipt> {
    const input = readExact(tileInput, commit, refusal('team_history_input_invalid'));
    const { boardId, operationId, sourceAssetId, resultAssetId, projectId } = input;
    const historyId = teamTileHistoryId(operationId);
    const recipe = normalizeTeamTileRecipe(input.recipe);
    // The source image is named twice, in the commit and in its recipe. Both must agree before
    // anything is sent.
    if (recipe.sourceAssetId !== sourceAssetId) throw codedError('team_history_input_invalid');
    // The organization, the project, the result's asset id and the history id are not sent. The
    // server has to answer with the same values, which are compared below.
    const answer = await call('team_tile_manager_commit_result', {
      p_board_id: boardId,
      p_operation_id: operationId,
      p_source_asset_id: sourceAssetId,
      p_result_asset_object_id: input.resultAssetObjectId,
      p_recipe: recipe,
    });
    const named = { organizationId: input.organizationId, projectId, boardId, operationId, historyId };
    return readReceipt(tileReceipt, answer, { ...named, sourceAssetId, resultAssetId }, createInvalidReceiptError);
  }

  async function call(procedure: string, args: Record<string, unknown>): Promise<unknown> {
    // Checked at each call and not on creation, so a repository without a usable client can be
    // created, but its first request fails with this code.
    if (typeof authenticatedClient?.rpc !== 'function') throw codedError('team_history_authenticated_client_required');
    const { data, error } = await authenticatedClient.rpc(procedure, args);
    // The client reports a failed procedure in the error field instead of throwing, so it has to
    // be turned into an exception here.
    if (error) throw remoteFailure(error);
    return data;
  }

  return Object.freeze({
    listOrganizationHistory,
    readOrganizationHistoryDetails,
    attachThreeDHistoryThumbnail,
    readCommittedTileManagerResult,
    commitTileManagerResult,
  });
}

/**
 * Returns a function, so the error is created only when a check really fails.
 */
function refusal(code: string): () => Error {
  return () => codedError(code);
}

/**
 * The organization of the receipt says nothing about its entries, so each valid entry is compared
 * too. A single one of another organization rejects the whole answer.
 */
function requireOrganization(items: readonly { organizationId: string }[], asked: string): void {
  if (items.some((item) => item.organizationId !== asked)) throw createInvalidReceiptError();
}

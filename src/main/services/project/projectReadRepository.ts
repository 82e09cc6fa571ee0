/**
 * Reads folders and boards from the server, or from the local copy if the caller does not require the server's data.
 * Data that was read for one account is never returned to another one or stored for it.
 */

import type { BoardRecord, ProjectRecord } from '../../../shared/board/records.ts';
import type { ProjectCalls, ReadProjectsOptions } from '../../../shared/channels/project.ts';
import type { ProjectRefusal } from '../../../shared/channels/projectAnswers.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardId, FolderId, ProjectId } from '../../../shared/ids.ts';
import { type LooseRecord, recordOf } from '../../../shared/records/looseValues.ts';
import type { ProjectUserReadContext } from './projectAccount.ts';
import { type ProjectParts, projectParts } from './projectParts.ts';
import { AUTH_UNAVAILABLE, logRemoteFailure, refused } from './projectRefusals.ts';
import { fetchRemoteDeletedBoardIds, fetchRemoteHiddenBoardIds } from './remote/boardEvidence.ts';
import { readDocumentEdits, withDocumentEdits } from './remote/documentEdits.ts';
import { fetchRemoteBoardDetail, fetchRemoteProjectById, fetchRemoteProjects } from './remote/projectReads.ts';
import { supabaseRowToBoard } from './remote/projectRowMappers.ts';
import { fetchSharedBoardDetail, readSharedProject } from './sharing/boardShareReadRepository.ts';
import {
  isTeamBoardId,
  listInternalTeamBoardCatalog,
  readInternalTeamBoardCanvasDetail,
} from './team/teamWorkspaceReads.ts';

type DeletedIdsAnswer = ProjectCalls['project:list-deleted-board-ids']['answer'];

/**
 * Frozen because the same object is returned to each caller that is refused for this reason.
 */
const EXPECTED_USER_REQUIRED = Object.freeze(refused('account-mismatch', 'project_read_expected_user_required'));
const ACCOUNT_CHANGED_AT_START = Object.freeze(refused('account-mismatch', 'project_read_account_changed'));

const EDITS_MAX_AGE_MS = 10_000;

type DocumentEdits = ReturnType<typeof readDocumentEdits>;

interface ReadList {
  pRows: LooseRecord[];
  bRows: LooseRecord[];
  projectId?: FolderId;
  /** Comes from `beginList`, which was called before the list was requested. */
  isNewest: () => boolean;
}

export function createProjectReadRepository({
  account,
  cache,
}: Pick<ProjectParts, 'account' | 'cache'> = projectParts) {
  // One slot for the whole repository. It holds the promise and not its result, so a second list
  // that starts while the request is still running shares it.
  let latestEdits: { context: ProjectUserReadContext; requestedAt: number; edits: DocumentEdits } | null = null;

  /**
   * The server returns the edits of all projects at once. The lists of team projects and shared projects are read right
   * after the list of the account's own projects, so they reuse its answer.
   */
  function documentEditsFor(context: ProjectUserReadContext, { isFirstList }: { isFirstList: boolean }): DocumentEdits {
    // `Math.abs` covers a system clock that was set back. With a request at 50,000 and a present
    // time of 20,000, the plain difference of -30,000 would count as fresh for the next 40
    // seconds; its absolute value does not.
    const isFresh = latestEdits !== null && Math.abs(Date.now() - latestEdits.requestedAt) < EDITS_MAX_AGE_MS;
    // The own list asks again each time, since it is the first of the series. Later lists reuse
    // the answer if it is under 10 seconds old and its account context is still current.
    if (isFirstList || !latestEdits || !isFresh || !account.isContextCurrent(latestEdits.context))
      latestEdits = { context, requestedAt: Date.now(), edits: readDocumentEdits(context) };
    return latestEdits.edits;
  }

  /** Stores the list in the background, because it was already returned. Errors are only logged. */
  async function keepList(
    context: ProjectUserReadContext,
    { pRows, bRows, projectId, isNewest }: ReadList,
  ): Promise<void> {
    // A function and not a boolean, because the account or the newest list can change while the
    // cache call is under way.
    const mayStillApply = () => account.isContextCurrent(context) && isNewest();
    try {
      await cache.cacheRemoteProjectsToSqlite(pRows, bRows, { projectId, mayStillApply });
    } catch (error) {
      console.warn('[project:get-all] SQLite cache sync failed:', messageOf(error));
    }
  }

  // Used when shared boards are all that was asked for, so a failure has to be reported: an empty
  // list would look as if nothing were shared.
  async function readSharedOnly(context: ProjectUserReadContext): Promise<ProjectRecord[] | ProjectRefusal> {
    try {
      const shared = await readSharedProjects(context);
      return account.isContextCurrent(context) ? shared : AUTH_UNAVAILABLE;
    } catch (error) {
      if (!account.isContextCurrent(context)) return AUTH_UNAVAILABLE;
      return failedRead(
        '[project:get-all] shared-board catalog unavailable:',
        error,
        'shared_board_remote_read_failed',
      );
    }
  }

  /** If the shared boards can't be read, the account's own boards are still listed. */
  async function readSharedOrNothing(context: ProjectUserReadContext): Promise<ProjectRecord[]> {
    try {
      // `await` keeps a rejection inside this `try`; returning the bare promise would skip the
      // fallback to an empty list.
      return await readSharedProjects(context);
    } catch (error) {
      console.warn('[project:get-all] shared-board catalog unavailable; keeping owned projects:', messageOf(error));
      return [];
    }
  }

  async function readRemoteList(
    context: ProjectUserReadContext,
    { allowTeam, includeShared }: ReadProjectsOptions,
  ): Promise<ProjectRecord[] | ProjectRefusal> {
    // Has to come before the request, so that the list's place in the order follows when it was
    // asked for and not when its answer arrives.
    const isNewest = cache.beginList();
    const { pRows, bRows, projects } = await fetchRemoteProjects(context.client, context.userId);
    if (!account.isContextCurrent(context)) return AUTH_UNAVAILABLE;
    const team = allowTeam ? await listInternalTeamBoardCatalog(context.client) : [];
    const shared = includeShared ? await readSharedOrNothing(context) : [];
    if (!account.isContextCurrent(context)) return AUTH_UNAVAILABLE;
    // Just the account's own rows are stored. Team and shared projects go into the answer alone.
    // `keepList` handles its own errors, so nothing needs to wait for it.
    void keepList(context, { pRows, bRows, isNewest });
    return [...projects, ...team, ...shared];
  }

  async function readOwnBoard(context: ProjectUserReadContext, request: BoardRequest): Promise<BoardRecord | null> {
    const { boardId, canvasId, allowShared, allowTeam } = request;
    const options = { canvasesWithRow: !allowShared && !allowTeam };
    const row = await fetchRemoteBoardDetail(context.client, context.userId, boardId, canvasId, options);
    if (!row) return null;
    // After a change of account the row is not stored but is still returned; `readBoardDetail`
    // checks the context again and answers null.
    if (account.isContextCurrent(context)) {
      cache.cacheRemoteBoardDetailToSqlite(row).catch((error) => {
        console.warn('[project:get-board-detail] SQLite cache sync failed:', messageOf(error));
      });
    }
    return supabaseRowToBoard(row);
  }

  return Object.freeze({
    async readAllProjects(options?: ReadProjectsOptions | null): Promise<ProjectRecord[] | ProjectRefusal> {
      const { expectedUserId, forceRemote, includeShared, sharedOnly } = options ?? {};
      // If the setting is off, a request for team projects is treated as an ordinary one, and
      // `allowTeam` alone no longer requires an expected user.
      const allowTeam = options?.allowTeam === true && isTeamPlanOn();
      const isNamed = typeof expectedUserId === 'string' && expectedUserId !== '';
      if ((sharedOnly || allowTeam) && !isNamed) return EXPECTED_USER_REQUIRED;
      const context = account.getUserReadContext({ retry: Boolean(forceRemote || sharedOnly || allowTeam) });
      // Without an account, callers that insist on the server or want just shared boards are
      // refused; the others get the local copy.
      if (!context) return forceRemote || sharedOnly ? AUTH_UNAVAILABLE : cache.readAllProjectsFromSqlite();
      if ((sharedOnly || allowTeam) && context.userId !== expectedUserId) return ACCOUNT_CHANGED_AT_START;
      const edits = documentEditsFor(context, { isFirstList: !sharedOnly && !allowTeam });
      const withEdits = async (list: ProjectRecord[] | ProjectRefusal) => {
        // A refusal passes through unchanged. The context is checked once more after the edits
        // arrive, since that wait gives the account time to change.
        if (!Array.isArray(list)) return list;
        const projects = withDocumentEdits(list, await edits);
        return account.isContextCurrent(context) ? projects : AUTH_UNAVAILABLE;
      };
      if (sharedOnly) return withEdits(await readSharedOnly(context));
      try {
        return await withEdits(await readRemoteList(context, { allowTeam, includeShared }));
      } catch (error) {
        const failure = failedRead('[project:get-all] remote read failed:', error);
        if (!account.isContextCurrent(context)) return AUTH_UNAVAILABLE;
        // The local copy stands in for a plain list. With `forceRemote` or team projects the
        // failure is returned, so the caller knows that it has no data from the server.
        return forceRemote || allowTeam ? failure : cache.readAllProjectsFromSqlite();
      }
    },

    async readProjectById(id: string): Promise<ProjectRecord | null> {
      const context = account.getUserReadContext({ retry: false });
      if (!context) return cache.readProjectByIdFromSqlite(id);
      try {
        const isNewest = cache.beginList();
        const { pRow, bRows, project } = await fetchRemoteProjectById(context.client, context.userId, id);
        if (!account.isContextCurrent(context)) return null;
        // For an id without a row, `pRows` is empty, but `projectId` still says which project the
        // answer is about.
        void keepList(context, { pRows: pRow ? [pRow] : [], bRows, projectId: id, isNewest });
        return project;
      } catch (error) {
        logRemoteFailure('read', '[project:get-by-id] remote read failed:', error);
        // Falls back to the local copy, unlike `readBoardDetail`, but only while the same account
        // context is current.
        return account.isContextCurrent(context) ? cache.readProjectByIdFromSqlite(id) : null;
      }
    },

    /** Throws if the server can't be reached, because the user is about to edit, and an older copy would be wrong. */
    async readBoardDetail(input: unknown): Promise<BoardRecord | ProjectRefusal | null> {
      // Outside the `try`, so a request without a board id rejects at once and isn't logged as a
      // failed remote read.
      const request = readBoardRequest(input);
      const { boardId, allowShared, allowTeam, expectedUserId } = request;
      if (allowTeam && !expectedUserId) return EXPECTED_USER_REQUIRED;
      const context = account.getUserReadContext();
      if (!context) {
        return request.forceRemote || allowShared || allowTeam ? null : cache.readBoardByIdFromSqlite(boardId);
      }
      if (allowTeam && context.userId !== expectedUserId) return ACCOUNT_CHANGED_AT_START;
      try {
        // The own board is tried first, and boards of others follow when it is null. An error in
        // the first read skips the second and goes to the `catch`.
        const board = (await readOwnBoard(context, request)) ?? (await readBoardOfOthers(context, request));
        return account.isContextCurrent(context) ? board : null;
      } catch (error) {
        logRemoteFailure('read', '[project:get-board-detail] remote read failed:', error);
        if (!account.isContextCurrent(context)) return null;
        throw error;
      }
    },

    /** Never uses the local copy, because a board that is missing there need not be deleted. */
    async readDeletedBoardIds({ expectedUserId, boardIds }: LooseRecord): Promise<DeletedIdsAnswer> {
      if (!expectedUserId) return EXPECTED_USER_REQUIRED;
      const context = account.getUserReadContext();
      if (!context) return AUTH_UNAVAILABLE;
      const { client, userId } = context;
      if (userId !== expectedUserId) return ACCOUNT_CHANGED_AT_START;
      try {
        // If either request fails, the whole answer is a refusal, so the caller can't take half of
        // the result for the full one.
        const deleted = await fetchRemoteDeletedBoardIds(client, userId, boardIds);
        const hidden = await fetchRemoteHiddenBoardIds(client, userId, boardIds);
        if (!account.isContextCurrent(context)) return AUTH_UNAVAILABLE;
        return { success: true, source: 'remote', boardIds: deleted, hiddenBoardIds: hidden };
      } catch (error) {
        return failedRead('[project:list-deleted-board-ids] remote read failed:', error);
      }
    },
  });
}

interface BoardRequest {
  boardId: ProjectId;
  canvasId: BoardId | null;
  forceRemote: boolean;
  allowShared: boolean;
  allowTeam: boolean;
  expectedUserId: unknown;
}

function readBoardRequest(input: unknown): BoardRequest {
  const request: LooseRecord = typeof input === 'string' ? { boardId: input } : recordOf(input);
  // `??` moves on to `id` when `boardId` is missing or null. An empty `boardId` is kept and then
  // rejected, even if `id` is filled.
  const boardId = request.boardId ?? request.id;
  if (typeof boardId !== 'string' || !boardId) throw new Error('missing boardId');
  // Flags count only if they are exactly `true`; the text 'true' or the number 1 is read as false.
  // An empty `canvasId` becomes null.
  return {
    boardId,
    canvasId: typeof request.canvasId === 'string' && request.canvasId ? request.canvasId : null,
    forceRemote: request.forceRemote === true,
    allowShared: request.allowShared === true,
    allowTeam: request.allowTeam === true && isTeamPlanOn(),
    expectedUserId: request.expectedUserId,
  };
}

/** Reads a board of the account's teams, or one that another user has shared. Such boards are never stored locally. */
async function readBoardOfOthers(
  { client, userId }: ProjectUserReadContext,
  { boardId, canvasId, allowShared, allowTeam }: BoardRequest,
): Promise<BoardRecord | null> {
  // Ask for team boards only: the team read throws for any other board, so the shared read would never run.
  const team =
    allowTeam && isTeamBoardId(boardId) ? await readInternalTeamBoardCanvasDetail(client, boardId, { canvasId }) : null;
  // A team board that was found is returned. Otherwise the result is null if sharing isn't
  // allowed, or else the shared board is looked up.
  return team || !allowShared ? team : fetchSharedBoardDetail(client, userId, boardId, canvasId);
}

async function readSharedProjects({ client, userId }: ProjectUserReadContext): Promise<ProjectRecord[]> {
  const shared = await readSharedProject(client, userId);
  return shared ? [shared] : [];
}

/**
 * The parameter `code` ends up in the answer's `error` field, while its `code` field carries the
 * code of the caught error.
 */
function failedRead(log: string, error: unknown, code = 'project_remote_read_failed'): ProjectRefusal {
  logRemoteFailure('read', log, error);
  return { ...refused('remote-error', code), code: codeOf(error) };
}

/** Reads the setting at every call. */
function isTeamPlanOn(): boolean {
  return process.env.TEAM_PLAN_ENABLED === '1';
}

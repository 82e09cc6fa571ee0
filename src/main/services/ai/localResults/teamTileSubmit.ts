/**
 * Stores a tile pattern in the history of the team that owns the board. The job id identifies the whole operation, so
 * an interrupted call can be repeated and continues where it stopped.
 */

import { isDeepStrictEqual } from 'node:util';
import type { LocalResultAnswer, TileManagerSubmitRequest } from '../../../../shared/channels/ai.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { TeamHistoryDetailItem } from '../../../../shared/history/teamHistory.ts';
import type { ProjectId, WorkspaceId } from '../../../../shared/ids.ts';
import { recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import {
  normalizeTeamTileRecipe,
  type TeamTileRecipe,
  teamTileHistoryId,
  validateTeamTileResult,
} from '../../../../shared/tiles/teamTileRecipe.ts';
import {
  buildTileManagerCompletedEvent,
  type TileManagerRequest,
  tileSourceProvenance,
} from '../../../../shared/tiles/tileManagerRequest.ts';
import { getUserScopedDataContext } from '../../../supabase/userDataClient.ts';
import { sha256Of } from '../../../utils/contentHash.ts';
import { loadImageLibrary } from '../../file/assets/images/imageLibrary.ts';
import { createTeamHistoryRepository, type TeamHistoryRepository } from '../../history/team/teamHistoryRepository.ts';
import type { TeamAssetDesktopClient } from '../../teamAssets/clientContract.ts';
import { teamAssetDesktopClient } from '../../teamAssets/teamAssetDesktopClient.ts';
import type { RequestAccount } from '../submits/requestAccount.ts';
import type { LocalResultHost } from './localResults.ts';

/**
 * Stores a tile picture for a team in steps that can be repeated. The returned function checks
 * scope and picture in begin, asks the history for a result already committed under the job id,
 * and builds the recipe. Without such a result, store authorizes the source, uploads the picture
 * and commits it; otherwise the found result is compared with this request and the upload is
 * skipped. Both paths end with the local row and the completed event. The account is checked again
 * between waits, because the user may change meanwhile, and one catch block turns errors into
 * answers.
 */
export interface TeamTileCall {
  payload: TileManagerSubmitRequest;
  request: TileManagerRequest;
  account: RequestAccount;
}

export type TeamTileSubmit = (call: TeamTileCall) => Promise<LocalResultAnswer>;

export interface TeamTileOptions {
  /**
   * read checks the right to the source image, and startPrepared uploads the result.
   */
  assets?: Pick<TeamAssetDesktopClient, 'read' | 'startPrepared'>;
  openHistory?: (account: RequestAccount) => Promise<TeamHistoryRepository>;
  /**
   * Must reject if the picture doesn't fit the request. It runs before the history is opened.
   */
  validate?: (request: TileManagerRequest) => Promise<void>;
}

/**
 * readScope refuses any other version, and recipeOf writes this one into the recipe with which
 * repeated calls are compared.
 */
const VERSION = 'tile-manager-v1';
/**
 * The type of the row in the local job cache. The job event and the upload use tile_manager
 * instead.
 */
const ROW_TYPE = 'team_tile_manager';
const NAME = 'Tile Manager';
/**
 * Decides which error texts reach the page. The whole text must match: team_tile_scope_invalid
 * does, but a sentence with spaces or capitals doesn't.
 */
const TEAM_CODE = /^team_[a-z0-9_]+$/;

interface Scope {
  ownerScope: 'organization';
  organizationId: string;
  projectId: WorkspaceId;
  boardId: ProjectId;
}

/**
 * What begin has settled for one call. The ids follow from the job id and the picture's bytes, so
 * repeating the same request gives the same operation.
 */
interface Operation {
  id: string;
  scope: Scope;
  historyId: string;
  /**
   * The hash of the picture's bytes, known before the upload and compared with the id that the
   * upload returns.
   */
  resultAssetId: string;
  request: TileManagerRequest;
  account: RequestAccount;
  history: TeamHistoryRepository;
}

export function createTeamTileSubmit(
  { lifecycle }: Pick<LocalResultHost, 'lifecycle'>,
  { assets = teamAssetDesktopClient, openHistory = openTeamHistory, validate = validatePicture }: TeamTileOptions = {},
): TeamTileSubmit {
  return async ({ payload, request, account }) => {
    try {
      const operation = await begin(payload, request, account);
      const { id, scope, historyId, resultAssetId: assetId, history } = operation;
      const question = { ...placeOf(scope), operationId: id, actorUserId: account.userId };
      // Asked before anything is uploaded, so a call repeated after a successful commit doesn't
      // upload or commit again.
      const committed = await history.readCommittedTileManagerResult(question);
      account.assertCurrent();
      const recipe = await recipeOf(operation, committed);
      // A committed result must match this request. The same job id with another picture, for
      // example, gives another resultAssetId and ends in the conflict error instead of overwriting
      // the first result.
      if (!committed) await store(operation, recipe, payload);
      else if (!isCommitted(committed, operation, recipe)) throw codedError('team_tile_operation_conflict');
      // Also runs if the result was committed by an earlier call, so a repetition still brings the
      // local row to success and sends the completed event.
      writeRow(operation, payload, { status: 'success', assetId, taskId: assetId });
      const stored = { assetId, finalPath: null, historyId };
      lifecycle.emitJobEvent('job:completed', id, {
        ...buildTileManagerCompletedEvent({ request, payload, ...stored }),
        ...scope,
      });
      return { success: true, ...scope, ...stored, dataUrl: request.result.dataUrl };
    } catch (error) {
      // Outside the answer on purpose: if the account has changed, the error of this check leaves
      // the function.
      account.assertCurrent();
      // The message is tried before the code. An error with the message "fetch failed" and a code
      // such as team_history_details_not_found is therefore answered with the code.
      const code = [messageOf(error), codeOf(error) ?? ''].find((text) => TEAM_CODE.test(text));
      if (!code) console.warn('[tile-manager:submit] a team tile could not be stored:', messageOf(error));
      // After any other error, the same request continues where this one stopped.
      const isRefused = code?.startsWith('team_tile_') && code.endsWith('_invalid');
      // notAccepted is set for codes such as team_tile_scope_invalid, but not for
      // team_tile_operation_conflict, which has another ending. Without a matching code, the page
      // gets the general text, and the real message is only in the log.
      return { success: false, error: code ?? 'team_tile_result_unavailable', ...(isRefused && { notAccepted: true }) };
    }
  };

  // Does the cheap scope check before the picture is validated and hashed, and opens the history
  // last. A refused request therefore never reaches the history.
  async function begin(
    payload: TileManagerSubmitRequest,
    request: TileManagerRequest,
    account: RequestAccount,
  ): Promise<Operation> {
    const scope = readScope(payload, request, account);
    const historyId = teamTileHistoryId(payload.jobId);
    await validate(request);
    const resultAssetId = await sha256Of(request.result.bytes);
    account.assertCurrent();
    const history = await openHistory(account);
    account.assertCurrent();
    return { id: payload.jobId, scope, historyId, resultAssetId, request, account, history };
  }

  // Runs only if nothing is committed yet. The order matters: the right to the source comes first,
  // then the running row, the upload, and last the commit, which needs the object id from the
  // upload.
  async function store(
    operation: Operation,
    recipe: Readonly<TeamTileRecipe>,
    payload: TileManagerSubmitRequest,
  ): Promise<void> {
    const { id, scope, request, account, history, resultAssetId } = operation;
    const { boardId } = scope;
    const { sourceAssetId } = recipe;
    const expectedAccountScope = account.scope;
    // The returned value isn't used; only a rejection counts. Because this comes before the row
    // and the event, a source that may not be read leaves no job behind.
    await assets.read({ boardId, assetId: sourceAssetId, authorizeOnly: true, expectedAccountScope });
    account.assertCurrent();
    // Written before the event, so job:created isn't sent if the row can't be saved.
    writeRow(operation, payload, { status: 'running' });
    lifecycle.emitJobEvent('job:created', id, { type: 'tile_manager', status: 'pending', label: NAME });
    // The job id is used for the marker, the operation and the finalize request, so a repeated
    // call sends the same identifiers.
    const uploaded = await assets.startPrepared({
      boardId,
      feature: 'tile_manager',
      marker: `tile-result:${id}`,
      operationId: id,
      finalizeRequestId: id,
      bytes: request.result.bytes,
      mimeType: 'image/png',
      fileExt: 'png',
      expectedAccountScope,
    });
    account.assertCurrent();
    // The history must not point to an unfinished upload or to other bytes than the ones hashed in
    // begin.
    if (uploaded.assetId !== resultAssetId || uploaded.state !== 'finalized') {
      throw codedError('team_tile_result_invalid');
    }
    const resultAssetObjectId = uploaded.assetObjectId;
    const commit = { ...placeOf(scope), operationId: id, sourceAssetId, resultAssetObjectId, recipe, resultAssetId };
    try {
      await history.commitTileManagerResult(commit);
    } catch (error) {
      account.assertCurrent();
      // The server may have stored the result although its answer was lost.
      const question = { ...placeOf(scope), operationId: id, actorUserId: account.userId };
      // If no matching result is found, the error of the commit is thrown, as it tells more than
      // the missing result. If one is found, the commit counts as successful.
      const committed = await history.readCommittedTileManagerResult(question);
      if (!committed || !isCommitted(committed, operation, recipe)) throw error;
    }
    account.assertCurrent();
  }

  // Both states are written under the job id, so running and success describe the same row.
  function writeRow(
    { id, scope, account }: Operation,
    { tempTaskId }: TileManagerSubmitRequest,
    state: { status: string; assetId?: string; taskId?: string },
  ): void {
    const row = { id, type: ROW_TYPE, userId: account.userId, boardId: scope.boardId, tempTaskId: tempTaskId ?? null };
    // ack and error come after the state, so a caller can't override them.
    const written = lifecycle.upsertLocalJobCache({ ...row, ...state, ack: false, error: null }, ROW_TYPE);
    // This code doesn't end in _invalid, so the request stays repeatable. If the success row
    // fails, the result is already committed, and the next call finds it.
    if (!written.ok) throw codedError('team_tile_local_cache_failed');
  }
}

/**
 * Compares what the page claims with the parsed request and the account. Every mismatch gives the
 * same code, without saying which part was wrong.
 */
function readScope(
  { teamScope, expectedUserId, boardId, operationId, jobId, ...payload }: TileManagerSubmitRequest,
  request: TileManagerRequest,
  account: RequestAccount,
): Scope {
  const scope = recordOf(teamScope);
  const [organizationId, projectId] = [textOf(scope.organizationId), textOf(scope.projectId)];
  // The user named in the scope, the expected user and the current account must be the same.
  const isOwn =
    scope.ownerScope === 'organization' && scope.accountUserId === expectedUserId && expectedUserId === account.userId;
  const isOfBoard = scope.boardId === request.boardId && boardId === request.boardId;
  // operationId is optional and then counts as equal to the job id. If it is given, it must match:
  // job a with operation b is refused.
  const isOneOperation = (operationId ?? jobId) === jobId;
  // The version may come in request or, if that is null or undefined, in snapshot.
  const { version } = recordOf(payload.request ?? payload.snapshot);
  if (!isOwn || !isOfBoard || !isOneOperation || version !== VERSION || !organizationId || !projectId) {
    throw codedError('team_tile_scope_invalid');
  }
  return { ownerScope: 'organization', organizationId, projectId, boardId: textOf(boardId) };
}

/**
 * The fields that name a place in the history. The question and the commit both use them, so they
 * can't refer to different places.
 */
function placeOf({ organizationId, projectId, boardId }: Scope) {
  return { organizationId, projectId, boardId };
}

/**
 * For a committed result, the origin is taken from its recipe and not read again. Otherwise a
 * source entry that was removed later would turn a harmless repetition into a conflict. The other
 * fields come from the present request, so a difference in them still shows in isCommitted.
 */
async function recipeOf(
  operation: Operation,
  committed: TeamHistoryDetailItem | null,
): Promise<Readonly<TeamTileRecipe>> {
  const { source, settings, output } = operation.request;
  const { sourceHistoryId, sourceProvenance } = committed ? recordOf(committed.recipe) : await readOrigin(operation);
  return normalizeTeamTileRecipe({
    feature: 'tile_manager',
    model: 'local-tile-render',
    tileManagerVersion: VERSION,
    sourceAssetId: source.assetId,
    sourceNodeId: source.nodeId,
    sourceHistoryId,
    sourceProvenance,
    settings,
    output,
  });
}

/**
 * Reads from which result the source was made. An image that was pasted from a board of another owner, or changed since,
 * names an entry that the team doesn't have. The tiles can still be stored, without their origin.
 */
async function readOrigin({ request: { source }, scope: { organizationId }, history, account }: Operation) {
  const unknown = { sourceHistoryId: null, sourceProvenance: 'unknown' };
  if (!source.historyId) return unknown;
  const { items } = await history
    .readOrganizationHistoryDetails({ organizationId, historyIds: [source.historyId] })
    .catch((error: unknown) => {
      // Only this error means that the origin is unknown. Others are passed on, because a passing
      // fault would otherwise fix an unknown origin in the committed recipe.
      if (messageOf(error) === 'team_history_details_not_found') return { items: [] };
      throw error;
    });
  account.assertCurrent();
  const [entry] = items;
  // Also covers an empty list, where entry is undefined. The asset must match too, since an image
  // changed after that entry no longer comes from it.
  if (entry?.status !== 'success' || entry.result?.assetId !== source.assetId) return unknown;
  return { sourceHistoryId: source.historyId, sourceProvenance: tileSourceProvenance(entry.type) };
}

/**
 * The same job id isn't enough: user, place, picture and recipe must agree as well. The strict
 * comparison ignores the order of keys but treats null and a missing key as different, so both
 * recipes need the same normalized form.
 */
function isCommitted(
  item: TeamHistoryDetailItem,
  { scope, historyId, resultAssetId, account }: Operation,
  recipe: Readonly<TeamTileRecipe>,
): boolean {
  return (
    item.actorUserId === account.userId &&
    item.historyId === historyId &&
    item.organizationId === scope.organizationId &&
    item.projectId === scope.projectId &&
    item.boardId === scope.boardId &&
    item.result?.assetId === resultAssetId &&
    isDeepStrictEqual(item.recipe, recipe)
  );
}

/**
 * The data context belongs to whoever is signed in when it is fetched, so the account is checked
 * before its client is used.
 */
async function openTeamHistory(account: RequestAccount): Promise<TeamHistoryRepository> {
  const context = await getUserScopedDataContext();
  account.assertCurrent();
  if (context.error) throw codedError(context.error);
  return createTeamHistoryRepository(context.client);
}

/**
 * The image library is requested here and not at start, so only a call that checks a picture needs
 * it.
 */
async function validatePicture(request: TileManagerRequest): Promise<void> {
  const sharp = await loadImageLibrary();
  await validateTeamTileResult(request, sharp);
}

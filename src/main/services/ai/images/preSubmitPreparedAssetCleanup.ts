/**
 * Marks the prepared images of a request on the server until the submit has ended. Without a marker, the server would
 * delete them as unused.
 */

import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { isRecord, type LooseRecord, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { type AccountScope, authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import { type RequestJson, requestJson } from '../server/paidAiServerClient.ts';

export interface PreparedReferencesRequest {
  /** The marker is named after the first of these three ids that is set. */
  jobId?: string | null;
  /**
   * The order is `jobId`, `tempTaskId`, `draftId`. Marking and releasing must resolve to the same
   * id: a mark with only `tempTaskId` "t1" uses "t1", but a release that also has `jobId` "j1"
   * uses "j1".
   */
  tempTaskId?: string | null;
  draftId?: string | null;
  feature?: string | null;
  userId: string;
  boardId?: ProjectId | null;
  ownerScope?: 'organization' | null;
  preparedReferenceImages: readonly unknown[];
  /** Images that belong to the account permanently and must not be cleaned up. */
  excludedAssetIds?: readonly (string | null | undefined)[];
  /**
   * Pass the scope captured when the request began to bind the call to that account. Without it,
   * the scope is read at the moment of sending.
   */
  expectedAccountScope?: AccountScope | null;
}

export type PreparedReferencesAnswer = LooseRecord & { ok: boolean; reason?: string; message?: string; count?: number };

const ROUTE = '/api/ai/gemini-image/prepared-references';
/**
 * After the prefix, 1 to 140 word characters or hyphens must follow, so "teamboard_" alone is
 * refused.
 */
const TEAM_BOARD_ID = /^teamboard_[\w-]{1,140}$/;

export function createPreparedReferenceMarkers({
  request = requestJson,
  session = authSessionProvider,
}: {
  request?: RequestJson;
  session?: Pick<typeof authSessionProvider, 'captureAccountScope'>;
} = {}) {
  // Both actions share these checks, and a failed request becomes an answer with `ok: false`
  // instead of an exception.
  async function send(action: 'mark' | 'release', given: PreparedReferencesRequest): Promise<PreparedReferencesAnswer> {
    const isTeam = given.ownerScope === 'organization';
    const boardId = textOf(given.boardId);
    // The owner and the kind of board must agree in both directions: a team request needs a team
    // board id, and a personal request must not carry one.
    if (isTeam ? !TEAM_BOARD_ID.test(boardId) : boardId.startsWith('teamboard_')) {
      return { ok: false, reason: 'prepared_reference_scope_invalid' };
    }
    const expectedAccountScope = given.expectedAccountScope ?? session.captureAccountScope();
    if (!expectedAccountScope.userId || expectedAccountScope.userId !== given.userId) {
      return { ok: false, reason: 'auth_account_changed' };
    }
    const candidates = buildPreparedReferenceCleanupCandidates(given);
    // This comes before the marker check, so a request without candidates succeeds without any id
    // and without a server call.
    if (candidates.length === 0) return { ok: true, candidateCount: 0, marked: 0, scheduled: 0 };
    const marker = [given.jobId, given.tempTaskId, given.draftId].map(textOf).find(Boolean);
    if (!marker) return { ok: false, reason: 'missing_pre_submit_cleanup_marker' };
    const feature = textOf(given.feature) || 'gemini-image';
    // For a personal request this is `false`, and spreading it adds nothing: the body then has
    // neither owner nor board.
    const team = isTeam && { ownerScope: 'organization', boardId };
    try {
      const body = { action, marker, feature, ...team, candidates };
      const answer = await request(ROUTE, { method: 'POST', body, expectedAccountScope });
      // `ok` is written after the spread, so that only a literal `true` from the server counts as
      // success.
      return { ...recordOf(answer), ok: recordOf(answer).ok === true };
    } catch (error) {
      const reason = codeOf(error) ?? 'prepared_reference_server_failed';
      const { length } = candidates;
      // All candidates travel in one request, so an error counts each as failed: with three, both
      // numbers are 3.
      return { ok: false, reason, message: messageOf(error), candidateCount: length, failed: length };
    }
  }

  return Object.freeze({
    markPreSubmitPreparedReferenceAssets: (given: PreparedReferencesRequest) => send('mark', given),
    schedulePreSubmitPreparedReferenceCleanup: (given: PreparedReferencesRequest) => send('release', given),
  });
}

export type PreparedReferenceMarkers = ReturnType<typeof createPreparedReferenceMarkers>;

export const preparedReferenceMarkers = createPreparedReferenceMarkers();

export function buildPreparedReferenceCleanupCandidates({
  preparedReferenceImages,
  excludedAssetIds = [],
  ownerScope,
}: Pick<PreparedReferencesRequest, 'preparedReferenceImages' | 'excludedAssetIds' | 'ownerScope'>) {
  const candidates = new Map<string, { assetId: string; assetObjectId: string }>();
  for (const image of preparedReferenceImages.filter(isRecord)) {
    const assetObjectId = textOf(image.assetObjectId) || textOf(image.preparedReferenceAssetObjectId);
    const assetId = textOf(image.preparedReferenceAssetId) || textOf(image.assetId);
    // This is the user's own image, which was sent unchanged.
    const isOriginal = [image.originalRefAssetId, image.refAssetId].map(textOf).includes(assetId);
    // An original is kept only for personal requests. With `assetId` and `refAssetId` both "a", a
    // team request still lists the image unless "a" is excluded.
    const isKept = excludedAssetIds.map(textOf).includes(assetId) || (ownerScope !== 'organization' && isOriginal);
    // Both ids are required, and the first image with a given object id wins.
    if (!assetId || !assetObjectId || isKept || candidates.has(assetObjectId)) continue;
    candidates.set(assetObjectId, { assetId, assetObjectId });
  }
  return [...candidates.values()];
}

/** Manages images that the draft of an AI request uses. */

import { codedError } from '../../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../../shared/ids.ts';
import { slicesOf } from '../../../../../shared/records/slices.ts';
import { authSessionProvider as provider, userIdOf } from '../../../../supabase/auth/authSessionProvider.ts';
import {
  markDraftNormalizedReferenceAsset,
  releaseDraftNormalizedReferenceMarkers,
} from '../../../assetLifecycle/draftNormalizedReferenceService.ts';
import { assetStorePorts, type DraftReferenceMarker, type ReleaseAnswer } from '../assetStorePorts.ts';
import type { AssetUploadRemoteResult } from '../upload/assetUploadContract.ts';
import { captureRequiredAssetIpcAccountScope } from './assetWriteAccountGuard.ts';

export interface MarkerAnswer {
  ok: boolean;
  skipped?: boolean;
  reason?: string;
  error?: unknown;
}

export interface DraftReferenceRelease {
  draftId: string;
  feature?: string | null;
  ownerScope?: string | null;
  boardId?: ProjectId | null;
  candidates?: unknown;
  expectedUserId?: string | null;
}

/** The maximum that the server accepts in one request. */
const CANDIDATES_PER_REQUEST = 32;

/** Never throws, because the image itself is already saved. Returns null if there is no marker. */
export async function maybeMarkDraftNormalizedReference({
  draftReferenceMarker,
  userId,
  remote,
}: {
  draftReferenceMarker: DraftReferenceMarker | null;
  userId: string | null;
  remote: AssetUploadRemoteResult | null;
}): Promise<MarkerAnswer | null> {
  if (!draftReferenceMarker) return null;
  // The object id is null if nothing was uploaded. The service is still asked, and its answer goes
  // back to the caller.
  const mark = { draftReferenceMarker, userId, assetObjectId: remote?.assetObjectId ?? null };
  // A rejected request becomes an ordinary answer with the error in it, so the code below handles
  // both kinds of failure alike.
  const answer: MarkerAnswer = await markDraftNormalizedReferenceAsset(mark).catch((error: unknown) => ({
    ok: false,
    error,
  }));
  // A skipped marker is an expected outcome and is not logged.
  if (!answer.ok && !answer.skipped) {
    const { error, reason } = answer;
    // Prefers the message of a real error, then the reason, then the raw error value. An error
    // with an empty message therefore falls through to the reason.
    const detail = (error instanceof Error && error.message) || reason || error || 'unknown';
    console.warn('[asset:save] draft normalized reference marker failed:', detail);
  }
  return answer;
}

/**
 * References of an organization need a list of candidates and a matching account. Others are
 * released for the signed-in user by draft id alone.
 */
export async function releaseDraftNormalizedReferences(release: DraftReferenceRelease): Promise<ReleaseAnswer> {
  if (release.ownerScope === 'organization') return releasePreparedReferences(release);
  const { draftId, feature = null } = release;
  const userId = userIdOf(provider.getCurrentSession());
  return releaseDraftNormalizedReferenceMarkers({ draftId, feature, userId });
}

async function releasePreparedReferences(release: DraftReferenceRelease): Promise<ReleaseAnswer> {
  const { draftId, feature, boardId, candidates, expectedUserId } = release;
  // The scope is captured once, before the first request, so all batches are sent for the same
  // account. Throws if the expected user is missing or is not the current one.
  const expectedAccountScope = captureRequiredAssetIpcAccountScope(expectedUserId);
  if (!Array.isArray(candidates)) throw codedError('team_prepared_candidates_required');
  let count = 0;
  // With 70 candidates, for example, this sends three requests of 32, 32 and 6, one after the
  // other.
  for (const preparedReferenceImages of slicesOf(candidates, CANDIDATES_PER_REQUEST)) {
    const answer = await assetStorePorts.preparedReferences.schedulePreSubmitPreparedReferenceCleanup({
      draftId,
      feature,
      ownerScope: 'organization',
      boardId: boardId ?? '',
      expectedAccountScope,
      userId: expectedAccountScope.userId ?? '',
      preparedReferenceImages,
    });
    // The first refusal ends the loop and is returned as it is. Earlier batches stay scheduled,
    // but their count is not part of that answer.
    if (!answer.ok) return answer;
    count += answer.count ?? 0;
  }
  return { ok: true, count };
}

/** Protects a reference image that was uploaded for an AI request while the request is being prepared. */
import { firstPresent, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { type AssetLifecycleRepository, assetLifecycleRepository } from './assetLifecycleRepository.ts';
import { buildDraftNormalizedReferenceRefId, draftFeature } from './assetReferenceCollectors.ts';

export const DRAFT_NORMALIZED_REFERENCE_REF_TYPE = 'draft_normalized_reference';
/**
 * Release and cleanup both pass this list as the filter, so they ask for references of this one
 * type and leave those that boards or library items hold on the same asset.
 */
const REF_TYPES = [DRAFT_NORMALIZED_REFERENCE_REF_TYPE] as const;

interface Dependencies {
  repository?: Pick<
    AssetLifecycleRepository,
    'upsertAssetReference' | 'softDeleteReferencesByContext' | 'listActiveReferencesByContext'
  >;
}

/**
 * Missing input is answered with a skipped result before the repository is touched, so an
 * incomplete request writes no row. Errors that the repository throws pass through to the caller.
 */
export async function markDraftNormalizedReferenceAsset(
  request: { draftReferenceMarker: unknown; userId: unknown; assetObjectId: unknown },
  { repository = assetLifecycleRepository }: Dependencies = {},
) {
  const marker = recordOf(request.draftReferenceMarker);
  // Markers arrive with camelCase or snake_case keys, so both spellings are read here and again
  // for the board and node ids below.
  const draftId = textOf(firstPresent(marker.draftId, marker.draft_id));
  const feature = draftFeature(marker.feature);
  // The ref id depends on the draft id and the normalized feature alone. Release builds it in the
  // same way, so a change to either side must be made in both, or release would no longer find the
  // reference written here.
  const refId = buildDraftNormalizedReferenceRefId({ draftId, feature });
  const userId = textOf(request.userId);
  const assetObjectId = textOf(request.assetObjectId);
  // The order of these checks decides which reason is reported when several values are missing.
  if (!refId) return skipped('missing_draft_marker');
  if (!userId) return skipped('missing_user_id');
  if (!assetObjectId) return skipped('missing_asset_object_id');
  const repositoryResult = await repository.upsertAssetReference({
    assetObjectId,
    refType: DRAFT_NORMALIZED_REFERENCE_REF_TYPE,
    refId,
    userId,
    boardId: textOf(firstPresent(marker.boardId, marker.board_id)) || null,
    nodeId: textOf(firstPresent(marker.nodeId, marker.node_id)) || null,
  });
  const { ok, reason } = repositoryResult;
  return { ok, draftId, feature, refId, assetObjectId, repositoryResult, reason };
}

export async function releaseDraftNormalizedReferenceMarkers(
  draft: { draftId: unknown; feature?: unknown; userId: unknown },
  { repository = assetLifecycleRepository }: Dependencies = {},
) {
  const userId = textOf(draft.userId);
  const draftId = textOf(draft.draftId);
  const feature = draftFeature(draft.feature);
  const refId = buildDraftNormalizedReferenceRefId({ draftId, feature });
  // The account is checked first here, whereas marking checks the ref id first. With both missing,
  // this returns missing_user_id and marking returns missing_draft_marker.
  if (!userId) return { ...skipped('missing_user_id'), count: 0 };
  if (!refId) return { ...skipped('missing_draft_ref_id'), count: 0 };
  // No asset is named, so the request covers whatever was marked under this draft and feature for
  // the user.
  const repositoryResult = await repository.softDeleteReferencesByContext({ userId, refId, refTypes: REF_TYPES });
  const { ok } = repositoryResult;
  return { ok, draftId, feature, refId, count: 0, assetObjectIds: [], schedule: null, repositoryResult };
}

/** Called at startup, because drafts do not survive the end of the program. */
export async function cleanupActiveDraftNormalizedReferenceMarkers(
  account: { userId: unknown },
  { repository = assetLifecycleRepository }: Dependencies = {},
) {
  const userId = textOf(account.userId);
  if (!userId) return { ...skipped('missing_user_id'), count: 0 };
  return repository.listActiveReferencesByContext({ userId, refTypes: REF_TYPES });
}

/**
 * The type parameter keeps the literal text of the reason in the result type, so callers can
 * compare against exact reasons. A skip has ok: true, so callers that must know whether something
 * was written have to look at skipped.
 */
function skipped<Reason extends string>(reason: Reason) {
  return { ok: true, skipped: true, reason } as const;
}

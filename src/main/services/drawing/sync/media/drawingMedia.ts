/**
 * Synchronizes the images of a document with the server. An image never blocks the document itself: if one cannot be
 * sent, the error is reported as `mediaIssue` and the image is tried again later.
 */
import { createPermits } from '../../../../../shared/async/permits.ts';
import { mediaIdOfAsset } from '../../../../../shared/drawing/drawingIds.ts';
import type { DrawingManifest } from '../../../../../shared/drawing/drawingManifest.ts';
import { codedError, codeOf } from '../../../../../shared/errors/codedError.ts';
import { listOf } from '../../../../../shared/records/looseValues.ts';
import { sha256Of } from '../../../../utils/contentHash.ts';
import { createDurableFiles } from '../../../../utils/durableFiles.ts';
import { isTooLargeToShow } from '../../../file/assets/images/scaleDownImage.ts';
import { drawingDocumentAssetPath, drawingDocumentAssetsDir } from '../../drawingPaths.ts';
import type { LeaseCalls } from '../leaseCalls.ts';
import { type CallContext, serverError } from '../serverCalls.ts';
import { DOCUMENT_NOT_FOUND, EDIT_FORBIDDEN, EDIT_LEASE_LOST } from '../syncCodes.ts';
import { isTeam, type SyncParts } from '../syncParts.ts';
import type { DrawingServerSyncState } from '../syncState.ts';
import { type DrawingMediaPlan, mediaIssueOf, type PlannedMedia } from './mediaPlan.ts';
import type { MediaTransfers } from './mediaTransfers.ts';

const MEDIA_SYNC_ROUNDS = 25;
const LEASE_RENEW_MS = 10_000;
const TRANSFERS_AT_ONCE = 4;

/** These errors affect more than the images, so they end the push. */
const BLOCKING_MEDIA_ERRORS = [
  EDIT_LEASE_LOST,
  EDIT_FORBIDDEN,
  DOCUMENT_NOT_FOUND,
  'markup_media_changed',
  'auth_required',
  'auth_unavailable',
];

const TEAM_MEDIA_REFUSALS = [
  'team_prepared_upload_disabled',
  'team_external_editor_disabled',
  'team_asset_access_denied',
  'team_storage_quota_exceeded',
  'team_asset_desktop_input_invalid',
  'team_asset_desktop_media_invalid',
];

/** The worst issue comes first, because the state of a document contains only one. */
const ISSUES = {
  failed: 'markup_media_upload_failed',
  refused: 'markup_media_team_unshared',
  unavailable: 'markup_media_file_missing',
} as const;

type Outcome = 'uploaded' | keyof typeof ISSUES;
type MediaState = Partial<Pick<DrawingServerSyncState, 'syncedMedia' | 'mediaIssue' | 'refusedMedia'>>;

export type DrawingMedia = ReturnType<typeof createDrawingMedia>;

export interface DrawingMediaParts extends MediaTransfers {
  parts: SyncParts;
  lease: Pick<LeaseCalls, 'proof' | 'renew'>;
}

export function createDrawingMedia({ parts, lease, ...transfers }: DrawingMediaParts) {
  const { calls, files } = parts;
  const durable = createDurableFiles(files);
  const permits = createPermits(TRANSFERS_AT_ONCE);

  /**
   * Uploads the images that the server lacks, and sets the list of images that it keeps for the document. Returns the
   * changes of the sync state.
   */
  async function syncMedia(
    context: CallContext,
    documentId: string,
    token: string,
    plan: DrawingMediaPlan,
  ): Promise<MediaState> {
    const outcomes = new Map<string, Outcome>(Object.keys(plan.refused).map((id) => [id, 'refused']));
    const proof = lease.proof(documentId, token);
    // Another user may have sent these images after we loaded the document, and our list must not remove them.
    const kept = await findStored(context, documentId, plan.missing);
    const keptIds = kept.map(mediaIdOfAsset);
    const completed = { ...plan, missing: plan.missing.filter((id) => !keptIds.includes(id)) };
    let renewedAt = performance.now();

    for (let round = 0; round < MEDIA_SYNC_ROUNDS; round += 1) {
      const ids = [...plan.ids.filter((id) => (outcomes.get(id) ?? 'uploaded') === 'uploaded'), ...kept].sort();
      const answer = await calls.rpc(context, 'rpc_markup_media_sync', { ...proof, p_asset_ids: ids });
      if (answer.success === true) return { syncedMedia: ids, ...stateOf(outcomes, completed) };
      const error = serverError(answer);
      if (BLOCKING_MEDIA_ERRORS.includes(error)) throw codedError(error);
      const missing = new Set(error === 'markup_media_missing' ? listOf(answer.missingAssetIds) : []);
      const wanted = plan.entries.filter(({ assetId }) => missing.has(assetId) && !outcomes.has(assetId));
      if (wanted.length === 0) return { mediaIssue: error };

      const distinct = new Map(wanted.map((entry) => [entry.assetId, entry]));
      const sent = [...distinct.values()].map((entry) =>
        permits.run(async () => {
          outcomes.set(entry.assetId, await sendMedia(context, documentId, entry));
          if (performance.now() - renewedAt < LEASE_RENEW_MS) return;
          // Sending many images takes longer than the lease lasts.
          renewedAt = performance.now();
          await lease.renew(context, documentId, token);
        }),
      );
      await Promise.all(sent);
    }
    return { mediaIssue: 'markup_media_missing' };
  }

  /** Returns the asset ids of those images that the server has. */
  async function findStored(
    context: CallContext,
    documentId: string,
    mediaIds: readonly string[],
  ): Promise<readonly string[]> {
    if (mediaIds.length === 0) return [];
    const answer = await calls.rpcOrThrow(context, 'rpc_markup_document_read', { p_document_id: documentId });
    const stored = listOf(answer.mediaAssetIds).filter((id) => typeof id === 'string');
    return stored.filter((id) => mediaIds.includes(mediaIdOfAsset(id)));
  }

  async function sendMedia(
    context: CallContext,
    documentId: string,
    { assetId, media, local }: PlannedMedia,
  ): Promise<Outcome> {
    const { scoped, userId, expectedAccountScope } = context;
    const path = drawingDocumentAssetPath(documentId, media.fileName, scoped.repository.rootDir);
    const buffer = local ? await files.readFile(path).catch(() => null) : null;
    if (!buffer) return 'unavailable';
    if ((await sha256Of(buffer)) !== assetId) throw codedError('markup_media_changed');
    const upload = { assetId, buffer, mimeType: media.mimeType, fileExt: media.extension, expectedAccountScope };
    const space = scoped.scope?.space;
    try {
      if (space?.kind === 'team') await transfers.uploadTeamMedia({ ...upload, boardId: space.boardId, documentId });
      else await transfers.uploadMedia({ ...upload, userId });
    } catch (failure) {
      calls.assertContextCurrent(context);
      return isTeam(scoped) && TEAM_MEDIA_REFUSALS.includes(codeOf(failure) ?? '') ? 'refused' : 'failed';
    }
    calls.assertContextCurrent(context);
    return 'uploaded';
  }

  /**
   * Downloads the images that the server has and this computer lacks. If a download fails, the image is missing until
   * the document is opened again. `only` limits this to the given media ids.
   */
  async function fetchMedia(
    context: CallContext,
    manifest: DrawingManifest,
    assetIds: readonly string[],
    only?: ReadonlySet<string>,
  ): Promise<void> {
    const wanted = assetIds.filter((id) => only?.has(mediaIdOfAsset(id)) ?? true);
    await Promise.all(wanted.map((assetId) => permits.run(() => fetchOne(context, manifest, assetId))));
  }

  async function fetchOne(context: CallContext, manifest: DrawingManifest, assetId: string): Promise<void> {
    const { scoped, expectedAccountScope } = context;
    const media = manifest.overlayMedia.find(({ id }) => id === mediaIdOfAsset(assetId));
    const path = media && drawingDocumentAssetPath(manifest.id, media.fileName, scoped.repository.rootDir);
    if (!path || (await files.exists(path))) return;
    const boardId = scoped.scope?.space.boardId ?? manifest.boardId;
    const bytes = await transfers
      .readMedia({ assetId, boardId, isTeamBoard: isTeam(scoped), expectedAccountScope })
      .catch(() => null);
    calls.assertContextCurrent(context);
    // A window would load such an image whole. Colleagues can upload anything, so check what the server sends.
    if (!bytes || (await sha256Of(bytes)) !== assetId || (await isTooLargeToShow(bytes))) return;
    await writeMedia(context, manifest.id, path, bytes);
  }

  async function writeMedia(context: CallContext, documentId: string, path: string, bytes: Uint8Array): Promise<void> {
    const { scoped } = context;
    await parts.locked(scoped, documentId, async () => {
      calls.assertContextCurrent(context);
      // The document may have been deleted meanwhile, and writing would create its folder again.
      if (!(await scoped.repository.hasLocalCopy(documentId))) return;
      await files.makeDir(drawingDocumentAssetsDir(documentId, scoped.repository.rootDir), { recursive: true });
      await durable.replace(path, bytes);
    });
  }

  return { syncMedia, findStored, fetchMedia };
}

function stateOf(outcomes: ReadonlyMap<string, Outcome>, plan: DrawingMediaPlan): MediaState {
  const found = new Set(outcomes.values());
  const worst = (Object.keys(ISSUES) as (keyof typeof ISSUES)[]).find((outcome) => found.has(outcome));
  const refused = [...outcomes].filter(([, outcome]) => outcome === 'refused');
  return {
    mediaIssue: worst ? ISSUES[worst] : mediaIssueOf(plan),
    refusedMedia: Object.fromEntries(refused.map(([id]) => [id, plan.refused[id] ?? Date.now()])),
  };
}

/**
 * The first upload protocol: the page stores each image in a journal of the main process, uploads it and records every
 * step.
 */

import type { TeamPendingImage, TeamUploadReplay } from '../../../../shared/channels/teamAssets.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { EXT_BY_MIME, isTeamImageMimeType } from '../../../../shared/teamAssets/uploadV2Values.ts';
import type { InvokeMain } from '../../../bridge/index.ts';
import { onAccountCleanup } from '../../../platform/session/accountCleanup.ts';
import type { TeamPlace, TeamUpload, TeamUploadProtocol, TeamUploadStage } from './protocol.ts';

type Pending = Pick<TeamPendingImage, 'nodeId' | 'mimeType' | 'geometry' | 'bytes'> & { replay: TeamUploadReplay };

/**
 * The images of cancelled uploads, by the operation id of the next attempt. The journal no longer has them, but undo or a
 * paste can bring them back after their board was closed.
 */
const cancelledImages = new Map<string, Pending & { boardId: ProjectId }>();
const MAX_CANCELLED = 32;

onAccountCleanup(() => cancelledImages.clear());

/** The server no longer holds the upload. */
const GONE = /team_asset_upload_(expired|unavailable)|This Team asset upload is no longer available/i;

export function createFirstProtocol(invoke: InvokeMain, { authorityKind: _, ...place }: TeamPlace): TeamUploadProtocol {
  /** The key is the first operation id of the upload. Resending an image changes its operation, but not this key. */
  const images = new Map<string, Pending>();
  const ended = new Map<string, 'finalized' | 'abandoned'>();
  const sending = new Map<string, Promise<void>>();

  function find(operationId: string): Pending {
    const image = images.get(operationId);
    if (!image) throw codedError('team_pending_image_missing');
    return image;
  }

  /** Returns the id of the asset. */
  async function checkpoint({ nodeId, mimeType, geometry, bytes, replay }: Pending): Promise<string> {
    const { sourceAssetId } = await invoke('asset:team-pending-checkpoint', {
      ...place,
      nodeId,
      mimeType,
      geometry,
      bytes,
      ...replay,
      fileExt: extensionOf(mimeType),
      transferId: transferOf(replay),
    });
    cancelledImages.delete(replay.operationId);
    return sourceAssetId;
  }

  async function send(operationId: string): Promise<void> {
    const image = find(operationId);
    const { nodeId, mimeType, bytes, replay } = image;
    const { uploadId, assetId } = await invoke('asset:team-upload-start', {
      ...place,
      nodeId,
      operationId: replay.operationId,
      finalizeRequestId: replay.finalizeRequestId,
      bytes,
      mimeType,
      fileExt: extensionOf(mimeType),
    });
    const sent = { ...image, replay: { ...replay, uploadId, assetId } };
    await checkpoint(sent);
    images.set(operationId, sent);
  }

  async function askStatus(operationId: string): Promise<TeamUploadStage> {
    if (!find(operationId).replay.uploadId) {
      await checkpoint(find(operationId)); // A cancelled image is no longer in the journal.
      await send(operationId);
    }
    const { uploadId, assetId, ...replay } = find(operationId).replay;
    const ids = { ...replay, uploadId: uploadId ?? '', assetId: assetId ?? '' };
    const { state } = await invoke('asset:team-upload-status', { ...place, ...ids });
    return state === 'finalized' ? state : 'uploaded';
  }

  /** Returns "abandoned" if the server no longer holds the upload. */
  async function askStage(operationId: string): Promise<TeamUploadStage> {
    try {
      return await askStatus(operationId);
    } catch (error) {
      if (!GONE.test(`${codeOf(error)} ${messageOf(error)}`)) throw error;
      return 'abandoned';
    }
  }

  /** The server rejects further steps of an abandoned operation, so the image gets a new one. */
  async function renew(operationId: string): Promise<void> {
    const prior = find(operationId);
    const next = { ...prior, replay: newReplay() };
    // Save the new entry first: a crash in between then duplicates the image in the journal, but never loses it.
    await checkpoint(next);
    images.set(operationId, next);
    await forget(prior, 'abandoned').catch((error: unknown) =>
      console.warn('[board] an abandoned upload stays in the journal:', messageOf(error)),
    );
  }

  async function forget({ nodeId, replay }: Pending, terminal: 'finalized' | 'abandoned'): Promise<void> {
    const transferId = transferOf(replay);
    await invoke('asset:team-pending-remove', { ...place, nodeId, ...replay, transferId, terminal });
  }

  return {
    async start({ bytes, mimeType }, { nodeId, geometry }) {
      const replay = newReplay();
      const { operationId } = replay;
      const image: Pending = { nodeId, mimeType, geometry, bytes, replay };
      const assetId = await checkpoint(image);
      images.set(operationId, image);
      const sent = send(operationId).finally(() => sending.delete(operationId));
      sent.catch(() => {}); // `sending` reports the error to the caller.
      sending.set(operationId, sent);
      return { upload: { operationId, nodeId, assetId, mimeType, geometry, isUploaded: false }, sending: sent };
    },
    async list() {
      const { records } = await invoke('asset:team-pending-list', place);
      const cancelled = [...cancelledImages.values()].filter(({ boardId }) => boardId === place.boardId);
      return Promise.all(
        [...records, ...cancelled].map(async (record): Promise<TeamUpload> => {
          const { nodeId, mimeType, geometry, bytes, replay } = record;
          const { operationId, uploadId } = replay;
          if (!images.has(operationId)) images.set(operationId, { nodeId, mimeType, geometry, bytes, replay });
          const assetId = replay.assetId ?? (await checksumOf(bytes));
          const isAbandoned = cancelledImages.has(operationId);
          return { operationId, nodeId, assetId, mimeType, geometry, isUploaded: uploadId !== null, isAbandoned };
        }),
      );
    },
    async advance(operationId) {
      let stage = await askStage(operationId);
      if (stage === 'abandoned') {
        await renew(operationId);
        stage = await askStage(operationId);
      }
      if (stage !== 'uploaded') ended.set(operationId, stage);
      return stage;
    },
    async end(operationId) {
      const terminal = ended.get(operationId);
      if (!terminal) throw codedError('team_asset_upload_not_final');
      await forget(find(operationId), terminal);
      images.delete(operationId);
      ended.delete(operationId);
    },
    async cancel(operationId) {
      await sending.get(operationId)?.catch(() => {}); // Only its end determines the ids of the journal's record.
      const prior = find(operationId);
      await forget(prior, 'abandoned');
      const next = { ...prior, replay: newReplay() };
      images.set(operationId, next);
      cancelledImages.set(next.replay.operationId, { ...next, boardId: place.boardId });
      const [oldest = ''] = cancelledImages.keys();
      if (cancelledImages.size > MAX_CANCELLED) cancelledImages.delete(oldest);
    },
  };
}

function newReplay(): TeamUploadReplay {
  return { operationId: crypto.randomUUID(), finalizeRequestId: crypto.randomUUID(), uploadId: null, assetId: null };
}

function transferOf({ operationId }: TeamUploadReplay): string {
  return `image_transfer_${operationId}`;
}

function extensionOf(mimeType: string): string {
  return isTeamImageMimeType(mimeType) ? EXT_BY_MIME[mimeType] : '';
}

async function checksumOf(bytes: Uint8Array): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', Uint8Array.from(bytes));
  return new Uint8Array(digest).toHex();
}

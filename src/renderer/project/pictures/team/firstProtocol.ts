/** The page keeps each image in a journal of the main process, uploads it and records every step there. */

import type { TeamPendingImage, TeamUploadReplay } from '../../../../shared/channels/teamAssets.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { EXT_BY_MIME, isTeamImageMimeType } from '../../../../shared/teamAssets/uploadV2Values.ts';
import type { InvokeMain } from '../../../bridge/index.ts';
import type { TeamPlace, TeamUpload, TeamUploadProtocol } from './protocol.ts';

type Pending = Pick<TeamPendingImage, 'nodeId' | 'mimeType' | 'geometry' | 'bytes'> & { replay: TeamUploadReplay };

/** The server no longer holds the upload. */
const GONE = /team_asset_upload_(expired|unavailable)|This Team asset upload is no longer available/i;

export function createFirstProtocol(invoke: InvokeMain, { authorityKind: _, ...place }: TeamPlace): TeamUploadProtocol {
  const images = new Map<string, Pending>();
  const ended = new Map<string, 'finalized' | 'abandoned'>();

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
    return sourceAssetId;
  }

  async function send(operationId: string): Promise<void> {
    const image = find(operationId);
    const { nodeId, mimeType, bytes, replay } = image;
    const { finalizeRequestId } = replay;
    const { uploadId, assetId } = await invoke('asset:team-upload-start', {
      ...place,
      nodeId,
      operationId,
      finalizeRequestId,
      bytes,
      mimeType,
      fileExt: extensionOf(mimeType),
    });
    image.replay = { ...replay, uploadId, assetId };
    await checkpoint(image);
  }

  return {
    async start({ bytes, mimeType }, { nodeId, geometry }) {
      const operationId = crypto.randomUUID();
      const ids = { operationId, finalizeRequestId: crypto.randomUUID(), uploadId: null, assetId: null };
      const image: Pending = { nodeId, mimeType, geometry, bytes, replay: ids };
      const assetId = await checkpoint(image);
      images.set(operationId, image);
      const sending = send(operationId);
      sending.catch(() => {}); // Whoever waits for it is told.
      return { upload: { operationId, nodeId, assetId, mimeType, geometry, isUploaded: false }, sending };
    },
    async list() {
      const { records } = await invoke('asset:team-pending-list', place);
      return Promise.all(
        records.map(async (record): Promise<TeamUpload> => {
          const { nodeId, mimeType, geometry, bytes, replay } = record;
          const { operationId, uploadId } = replay;
          if (!images.has(operationId)) images.set(operationId, { nodeId, mimeType, geometry, bytes, replay });
          const assetId = replay.assetId ?? (await checksumOf(bytes));
          return { operationId, nodeId, assetId, mimeType, geometry, isUploaded: uploadId !== null };
        }),
      );
    },
    async advance(operationId) {
      if (!find(operationId).replay.uploadId) await send(operationId);
      const { finalizeRequestId, uploadId, assetId } = find(operationId).replay;
      try {
        const ids = { operationId, finalizeRequestId, uploadId: uploadId ?? '', assetId: assetId ?? '' };
        const { state } = await invoke('asset:team-upload-status', { ...place, ...ids });
        if (state !== 'finalized') return 'uploaded';
        ended.set(operationId, state);
        return state;
      } catch (error) {
        if (!GONE.test(`${codeOf(error)} ${messageOf(error)}`)) throw error;
        ended.set(operationId, 'abandoned');
        return 'abandoned';
      }
    },
    async end(operationId) {
      const { nodeId, replay } = find(operationId);
      const terminal = ended.get(operationId);
      if (!terminal) throw codedError('team_asset_upload_not_final');
      await invoke('asset:team-pending-remove', {
        ...place,
        nodeId,
        ...replay,
        transferId: transferOf(replay),
        terminal,
      });
      images.delete(operationId);
      ended.delete(operationId);
    },
  };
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

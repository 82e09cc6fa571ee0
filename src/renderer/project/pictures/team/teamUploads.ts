/** Uploads the images of a team board. They belong to the team, whose storage accepts PNG, JPEG and WebP. */

import { sniffImageKind } from '../../../../shared/assets/imageSignatures.ts';
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import { pause } from '../../../../shared/async/pause.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { EXT_BY_MIME, isTeamImageMimeType, MIN_IMAGE_SIDE } from '../../../../shared/teamAssets/uploadV2Values.ts';
import type { PictureNodePlace } from '../../../board/assets/boardAssets.ts';
import type { InvokeMain } from '../../../bridge/index.ts';
import { onAccountCleanup } from '../../../platform/session/accountCleanup.ts';
import { isReadableOnBoard } from '../isReadableOnBoard.ts';
import type { PictureUploadClient, UploadAnswer, UploadName, UploadResult } from '../uploadClient.ts';
import { createFirstProtocol } from './firstProtocol.ts';
import { type TeamImage, type TeamPlace, type TeamUploadProtocol, teamAssetImportProtocol } from './protocol.ts';
import { createSecondProtocol } from './secondProtocol.ts';

const POLL_MS = 1_000;
/**
 * The server needs some seconds to save a board after an edit. If it takes longer, a later save or the next window asks
 * again.
 */
const MOST_POLLS = 20;

/**
 * Images that the server doesn't have yet, by asset id. All boards share them, because an image can be cut during its upload
 * and pasted on another board of the project.
 */
const unfinishedImages = new Map<string, Blob>();
/** More than the uploads that an account can have at a time. */
const MAX_UNFINISHED = 64;

onAccountCleanup(() => unfinishedImages.clear());

/** Retrying would fail again. */
const PERMANENT =
  /_(invalid|corrupt|disabled|drift|missing|mismatch|collision|rejected|account_changed|denied|quota_exceeded)$/;

export function createTeamUploadClient(
  invoke: InvokeMain,
  place: TeamPlace,
  wait: (ms: number) => Promise<void> = pause,
): PictureUploadClient {
  const isSecond = teamAssetImportProtocol(place.authorityKind) === 'v2';
  const protocol: TeamUploadProtocol = isSecond
    ? createSecondProtocol(invoke, place, wait)
    : createFirstProtocol(invoke, place);
  const listeners = new Set<(result: UploadResult) => void>();
  /** Status requests fail while the same image is being sent, so wait for these promises first. */
  const sending = new Map<string, Promise<unknown>>();
  /** Uploads of deleted images. Only `resume` and `retry` may send them again. */
  const cancelled = new Set<string>();
  /** Runs the steps of each upload one after another. Otherwise, a step could send an image that was just deleted. */
  const steps = createKeyedQueue();

  async function continueUpload({ operationId }: UploadName): Promise<UploadAnswer> {
    await sending.get(operationId)?.catch(() => {}); // The next request returns the actual state.
    try {
      const stage = await steps.run(operationId, () => {
        cancelled.delete(operationId);
        return protocol.advance(operationId);
      });
      if (stage === 'abandoned') throw codedError('team_asset_upload_rejected');
      return { terminal: {} };
    } catch (error) {
      throw failureOf(error);
    }
  }

  /** Returns false if the server has not saved the board with the image yet. */
  function endIfFinal(operationId: string): Promise<boolean> {
    return steps.run(operationId, async () => {
      if (cancelled.has(operationId)) throw codedError('team_asset_upload_cancelled');
      if ((await protocol.advance(operationId)) === 'uploaded') return false;
      await protocol.end(operationId);
      return true;
    });
  }

  return {
    async start(transferId, image, node) {
      const prepared = await teamImageOf(invoke, image);
      const { upload, sending: sent } = await protocol.start(prepared, { nodeId: node.id, geometry: geometryOf(node) });
      const { operationId, assetId, mimeType } = upload;
      const tell = (result: { status: 'succeeded' } | { status: 'failed'; errorCode: string }) => {
        sending.delete(operationId);
        if (result.status === 'succeeded') unfinishedImages.delete(assetId);
        for (const listener of listeners) listener({ operationId, transferId, assetId, ...result });
      };
      sending.set(operationId, sent);
      unfinishedImages.set(assetId, new Blob([Uint8Array.from(prepared.bytes)], { type: mimeType }));
      const [oldest = ''] = unfinishedImages.keys();
      if (unfinishedImages.size > MAX_UNFINISHED) unfinishedImages.delete(oldest);
      sent.then(
        () => tell({ status: 'succeeded' }),
        (error) => tell({ status: 'failed', errorCode: messageOf(failureOf(error)) }),
      );
      return { operationId, assetId, mimeType };
    },
    async list() {
      const uploads = await protocol.list();
      const records = uploads.map(({ isUploaded, ...upload }) => ({
        ...upload,
        transferId: `image_transfer_${upload.operationId}`,
        state: isUploaded ? ('succeeded_unacked' as const) : ('uploading' as const),
        errorCode: null,
      }));
      return { records, elsewhere: [] };
    },
    imageOnItsWay: (assetId) => unfinishedImages.get(assetId),
    resume: continueUpload,
    retry: continueUpload,
    removesUnfinished: true,
    isStored: (assetId) => isReadableOnBoard({ assetId, boardId: place.boardId }, invoke),
    /** Doesn't ask the server, which would keep the upload open for a day. */
    remove: ({ operationId }) =>
      steps.run(operationId, async () => {
        await protocol.cancel(operationId);
        cancelled.add(operationId);
      }),
    async acknowledgeLocalFirstUpload({ operationId }) {
      for (let poll = 1; !(await endIfFinal(operationId)); poll += 1) {
        if (poll === MOST_POLLS) throw codedError('team_asset_upload_not_final');
        await wait(POLL_MS);
      }
    },
    onResult(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

/** All other errors are treated as connection problems, so the upload is retried. */
function failureOf(error: unknown): Error {
  const code = codeOf(error) ?? messageOf(error);
  return codedError(PERMANENT.test(code) ? code : 'asset_local_first_remote_uncertain', { cause: error });
}

async function teamImageOf(invoke: InvokeMain, image: Blob): Promise<TeamImage> {
  const bytes = new Uint8Array(await image.arrayBuffer());
  // Many files have the extension of another format.
  const mimeType = sniffImageKind(bytes);
  if (isTeamImageMimeType(mimeType)) return { bytes, mimeType, fileExt: EXT_BY_MIME[mimeType] };
  const converted = await invoke('asset:prepare-import-image', { bytes, mode: 'convert' });
  if (!converted.ok) throw codedError(converted.code);
  if (!isTeamImageMimeType(converted.mimeType)) throw codedError('team_asset_upload_media_invalid');
  const { mimeType: type } = converted;
  return { bytes: Uint8Array.from(converted.bytes), mimeType: type, fileExt: EXT_BY_MIME[type] };
}

function geometryOf({ x, y, width, height }: PictureNodePlace) {
  return { x, y, width: Math.max(width, MIN_IMAGE_SIDE), height: Math.max(height, MIN_IMAGE_SIDE) };
}

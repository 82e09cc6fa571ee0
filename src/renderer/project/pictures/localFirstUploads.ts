/** Uploads the images of one board. The main process saves them on this computer first and sends them from there. */

import { IMAGE_HEAD_BYTES, imageTypeOf } from '../../../shared/assets/imageSignatures.ts';
import type {
  AssetLocalFirstStartResult,
  LocalFirstGeometry,
  LocalFirstOperation,
} from '../../../shared/channels/assetLocalFirst.ts';
import type { BoardId } from '../../../shared/ids.ts';
import type { PictureNodePlace } from '../../board/assets/boardAssets.ts';
import type { InvokeMain, OnMainEvent } from '../../bridge/index.ts';
import { imageSourceOf } from './imageSource.ts';
import type { PictureUploadClient, UploadName } from './uploadClient.ts';

/** The upload queue rejects smaller nodes. */
const SMALLEST_SIDE = 48;

export function createLocalFirstUploadClient(
  { invoke, onEvent }: { invoke: InvokeMain; onEvent: OnMainEvent },
  place: { userId: string; canvasId: BoardId },
): PictureUploadClient {
  // A project has several boards, and each handles its own images.
  const owner = { expectedUserId: place.userId, boardId: place.canvasId };
  const operation = ({ operationId, transferId, boardId = owner.boardId }: UploadName): LocalFirstOperation => ({
    ...owner,
    boardId,
    operationId,
    transferId,
  });
  /** Don't return the image data, because the board loads images from the storage. */
  const takeover = (upload: UploadName) => ({ ...operation(upload), withoutBytes: true });

  return {
    async start(transferId: string, image: Blob, node: PictureNodePlace): Promise<AssetLocalFirstStartResult> {
      const head = new Uint8Array(await image.slice(0, IMAGE_HEAD_BYTES).arrayBuffer());
      return invoke('asset:save-local-first-start', {
        ...owner,
        ...(await imageSourceOf(image)),
        transferId,
        nodeId: node.id,
        geometry: geometryOf(node),
        storageFormatRole: 'import',
        mimeType: imageTypeOf(head, image.type),
      });
    },
    async list() {
      const { records, elsewhere = [] } = await invoke('asset:local-first-list', { ...owner, withElsewhere: true });
      return { records, elsewhere };
    },
    resume: (upload: UploadName) => invoke('asset:local-first-resume', takeover(upload)),
    retry: (upload: UploadName) => invoke('asset:local-first-retry', takeover(upload)),
    remove: (upload: UploadName) => invoke('asset:local-first-remove', operation(upload)),
    /** Call it when the server has the board with the image. Removes the upload from the queue. */
    async acknowledgeLocalFirstUpload(upload: UploadName): Promise<void> {
      const { operationId, transferId } = upload;
      await invoke('asset:local-first-promotion-intent', operation(upload));
      await invoke('asset:local-first-ack', { operationId, transferId, decision: 'committed' });
    },
    onResult: (listener) => onEvent('asset:local-first-result', (_event, result) => listener(result)),
  };
}

function geometryOf({ x, y, width, height }: PictureNodePlace): LocalFirstGeometry {
  return { x, y, width: Math.max(width, SMALLEST_SIDE), height: Math.max(height, SMALLEST_SIDE) };
}

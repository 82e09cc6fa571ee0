/** The calls of one board about its pictures, which stand on this computer before they are in the account's store. */
import { imageTypeOf } from '../../../shared/assets/imageSignatures.ts';
import type {
  AssetLocalFirstStartResult,
  LocalFirstGeometry,
  LocalFirstOperation,
  LocalFirstRecord,
} from '../../../shared/channels/assetLocalFirst.ts';
import type { PictureNodePlace } from '../../board/assets/boardAssets.ts';
import type { InvokeMain } from '../../bridge/index.ts';

export interface UploadName {
  operationId: string;
  transferId: string;
}

/** What the outbox takes as the place of a picture. */
const SMALLEST_SIDE = 48;

export type LocalFirstUploads = ReturnType<typeof createLocalFirstUploads>;

export function createLocalFirstUploads(invoke: InvokeMain, place: { userId: string; canvasId: string }) {
  // A project row holds several boards: each looks after its own pictures.
  const owner = { expectedUserId: place.userId, boardId: place.canvasId };
  const operation = ({ operationId, transferId }: UploadName): LocalFirstOperation => ({
    ...{ ...owner, operationId, transferId },
  });

  return {
    async start(transferId: string, image: Blob, node: PictureNodePlace): Promise<AssetLocalFirstStartResult> {
      const bytes = new Uint8Array(await image.arrayBuffer());
      return invoke('asset:save-local-first-start', {
        ...{ ...owner, transferId, bytes, nodeId: node.id, geometry: geometryOf(node), storageFormatRole: 'import' },
        // Many files carry the name of another format.
        mimeType: imageTypeOf(bytes) ?? image.type,
      });
    },
    list: async (): Promise<LocalFirstRecord[]> => (await invoke('asset:local-first-list', owner)).records,
    resume: (upload: UploadName) => invoke('asset:local-first-resume', operation(upload)),
    retry: (upload: UploadName) => invoke('asset:local-first-retry', operation(upload)),
    remove: (upload: UploadName) => invoke('asset:local-first-remove', operation(upload)),
    /** The board is saved with the picture: nothing is left to be done for it. */
    async commit(upload: UploadName): Promise<void> {
      const { operationId, transferId } = upload;
      await invoke('asset:local-first-promotion-intent', operation(upload));
      await invoke('asset:local-first-ack', { operationId, transferId, decision: 'committed' });
    },
  };
}

function geometryOf({ x, y, width, height }: PictureNodePlace): LocalFirstGeometry {
  return { x, y, width: Math.max(width, SMALLEST_SIDE), height: Math.max(height, SMALLEST_SIDE) };
}

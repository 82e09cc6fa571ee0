/** The storage interface that `boardPictures` uses. Accounts and teams implement it differently. */

import type { AssetLocalFirstResult, LocalFirstRecord } from '../../../shared/channels/assetLocalFirst.ts';
import type { BoardId } from '../../../shared/ids.ts';
import type { PictureNodePlace } from '../../board/assets/boardAssets.ts';

export interface UploadName {
  operationId: string;
  transferId: string;
  /** The board to which the image was added, if it is a different one. */
  boardId?: BoardId;
}

export type UploadRecord = Pick<
  LocalFirstRecord,
  'transferId' | 'operationId' | 'nodeId' | 'assetId' | 'mimeType' | 'geometry' | 'state' | 'errorCode'
> & {
  /** Such an upload only continues if its node is still on the board. */
  isAbandoned?: boolean;
};

export type UploadElsewhere = UploadName & Pick<LocalFirstRecord, 'assetId' | 'state' | 'errorCode'>;

export type UploadResult = Pick<AssetLocalFirstResult, 'operationId' | 'transferId' | 'assetId'> &
  ({ status: 'succeeded' } | { status: 'failed'; errorCode: string });

/** `terminal` is set if the upload has finished. */
export interface UploadAnswer {
  terminal?: object;
}

export interface PictureUploadClient {
  /** Resolves when the image is saved on this computer. `onResult` reports the upload. */
  start(
    transferId: string,
    image: Blob,
    node: PictureNodePlace,
  ): Promise<{ operationId: string; assetId: string; mimeType: string }>;
  list(): Promise<{ records: readonly UploadRecord[]; elsewhere: readonly UploadElsewhere[] }>;
  resume(upload: UploadName): Promise<UploadAnswer>;
  retry(upload: UploadName): Promise<UploadAnswer>;
  /** Call it for an image that was deleted from its board. */
  remove(upload: UploadName): Promise<unknown>;
  /**
   * True if `remove` also ends unfinished uploads. It is then called as soon as an image is deleted, because each upload
   * takes one of a few places. If the deletion is undone, `resume` sends the image again.
   */
  removesUnfinished?: true;
  /** Returns whether the server has the image already. Only teams need it. */
  isStored?(assetId: string): Promise<boolean>;
  /** Call it when the server has the board with the image, which completes the upload. */
  acknowledgeLocalFirstUpload(upload: UploadName): Promise<void>;
  onResult(listener: (result: UploadResult) => void): () => void;
  /** Returns the image while it is not in the storage yet. */
  imageOnItsWay?(assetId: string): Blob | undefined;
}

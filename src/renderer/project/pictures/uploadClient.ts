/** What `boardPictures` needs of the storage behind a board: that of an account, or that of a team. */
import type { AssetLocalFirstResult, LocalFirstRecord } from '../../../shared/channels/assetLocalFirst.ts';
import type { PictureNodePlace } from '../../board/assets/boardAssets.ts';

export interface UploadName {
  operationId: string;
  transferId: string;
  /** Of the board that brought the picture, when it is another one. */
  boardId?: string;
}

export type UploadRecord = Pick<
  LocalFirstRecord,
  'transferId' | 'operationId' | 'nodeId' | 'assetId' | 'mimeType' | 'geometry' | 'state' | 'errorCode'
>;

export type UploadElsewhere = UploadName & Pick<LocalFirstRecord, 'assetId' | 'state' | 'errorCode'>;

export type UploadResult = Pick<AssetLocalFirstResult, 'operationId' | 'transferId' | 'assetId'> &
  ({ status: 'succeeded' } | { status: 'failed'; errorCode: string });

/** `terminal` is there once the picture is stored. */
export interface UploadAnswer {
  terminal?: object;
}

export interface PictureUploadClient {
  /** Resolves when the picture is safe on this computer. Its result follows later. */
  start(
    transferId: string,
    image: Blob,
    node: PictureNodePlace,
  ): Promise<{ operationId: string; assetId: string; mimeType: string }>;
  list(): Promise<{ records: readonly UploadRecord[]; elsewhere: readonly UploadElsewhere[] }>;
  resume(upload: UploadName): Promise<UploadAnswer>;
  retry(upload: UploadName): Promise<UploadAnswer>;
  /** For a picture that was deleted from its board. */
  remove(upload: UploadName): Promise<unknown>;
  /** Unfinished uploads go on only when somebody asks: `remove` takes those of deleted pictures to their end as well. */
  removesUnfinished?: true;
  /** The board is saved with the picture: nothing is left to be done for it. */
  acknowledgeLocalFirstUpload(upload: UploadName): Promise<void>;
  onResult(listener: (result: UploadResult) => void): () => void;
  /** While nobody can load it from the storage. */
  imageOnItsWay?(assetId: string): Blob | undefined;
}

/** Uploads photos for a comment. The server must have them before the comment is sent. */
import type { ClipboardEvent, DragEvent } from 'react';
import { imageTypeOf } from '../../../shared/assets/imageSignatures.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';
import { preparePictures, readPictures } from '../../board/clipboard/importPictures.ts';
import { hasOnlyCells } from '../../board/nodes/table/readCells.ts';
import { type InvokeMain, invokeMain } from '../../bridge/index.ts';

export const MOST_PHOTOS = 4;
const ASSET_ID = /^[0-9a-f]{64}$/;

export interface ReviewPhotoOptions {
  expectedUserId: string;
  assets: BoardAssets;
  invoke?: InvokeMain;
}

export async function uploadReviewPhoto(
  file: Blob,
  { expectedUserId, assets, invoke = invokeMain }: ReviewPhotoOptions,
): Promise<{ assetId: string; file: Blob }> {
  const read = await readPictures([file]);
  const picture = read.pictures[0] ?? (await preparePictures(assets, read.others)).pictures[0];
  if (!picture) throw codedError('board_review_media_file_required');
  const { image } = picture;
  const bytes = new Uint8Array(await image.arrayBuffer());
  const saved = await invoke('asset:save', {
    expectedUserId,
    base64Data: bytes.toBase64(),
    mimeType: imageTypeOf(bytes, image.type),
    storageFormatRole: 'import',
    includeRemoteMetadata: true,
  });
  if (!ASSET_ID.test(saved.assetId) || !saved.assetObjectId) {
    throw codedError('board_review_media_remote_metadata_missing');
  }
  return { assetId: saved.assetId, file: image };
}

/** Adds pasted and dropped files to the comment. Other content is handled as usual. */
export function fileDropPasteHandlers(intake: (files: readonly File[]) => void, enabled: boolean) {
  if (!enabled) return {};
  const acceptFiles = (event: DragEvent) => {
    if (!event.dataTransfer.types.includes('Files')) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'copy';
  };
  return {
    onPaste(event: ClipboardEvent) {
      const { files } = event.clipboardData;
      if (!files.length || hasOnlyCells(event.clipboardData)) return;
      event.preventDefault();
      intake([...files]);
    },
    // If the field appears below the files right before the drop, there is only a `dragenter` event.
    onDragEnter: acceptFiles,
    onDragOver: acceptFiles,
    onDrop(event: DragEvent) {
      const { files } = event.dataTransfer;
      if (!files.length) return;
      event.preventDefault();
      event.stopPropagation();
      intake([...files]);
    },
  };
}

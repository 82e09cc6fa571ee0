/**
 * Ends the uploads of deleted images, and sends them again if the deletion is undone. Only teams need this: each of their
 * uploads takes one of a few places until the board is saved with the image.
 */
import { createSingleFlight } from '../../../shared/async/singleFlight.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import type { PictureUploadList, Upload } from './pictureUploads.ts';
import type { PlacedPictures } from './placedPictures.ts';
import type { PictureUploadClient } from './uploadClient.ts';
import type { UploadNodes } from './uploadNodes.ts';

interface DeletedPicturesOptions {
  calls: PictureUploadClient;
  uploads: PictureUploadList;
  nodes: UploadNodes;
  placed: PlacedPictures;
  saveLocally: () => Promise<boolean>;
  onReturn: () => void;
  isClosed: () => boolean;
}

/** Returns the function to call after every change of the board. */
export function createDeletedPictures(options: DeletedPicturesOptions): () => void {
  const { calls, uploads, nodes, placed, saveLocally, onReturn, isClosed } = options;
  const follows = createSingleFlight<void>();
  const hasChanged = (upload: Upload) => nodes.isNeeded(upload) === upload.isCancelled;

  async function followNode(upload: Upload): Promise<void> {
    try {
      while (uploads.has(upload.transferId) && !isClosed() && hasChanged(upload)) {
        await (upload.isCancelled ? sendAgain(upload) : cancel(upload));
      }
    } catch (error) {
      // The next change of the board tries again, or else the next window.
      console.warn('[board] the upload of a deleted picture is still open:', messageOf(error));
    }
  }

  async function cancel(upload: Upload): Promise<void> {
    // After a crash, the board must not have the node without its upload.
    if (!(await saveLocally())) throw codedError('board_not_saved');
    if (nodes.isNeeded(upload)) return;
    upload.isCancelled = true;
    uploads.show();
    try {
      await calls.remove(upload);
    } catch (error) {
      upload.isCancelled = false;
      throw error;
    }
    placed.forget(upload.operationId);
  }

  async function sendAgain(upload: Upload): Promise<void> {
    Object.assign(upload, { isCancelled: false, isPlaced: false, isNoted: false });
    onReturn();
    await uploads.continueUpload(upload, calls.resume);
  }

  return () => {
    if (!calls.removesUnfinished) return;
    for (const upload of uploads.all()) {
      // Check immediately: an image can be deleted before the next task runs.
      if (upload.operationId !== '' && hasChanged(upload)) {
        void follows.run(upload.transferId, () => followNode(upload));
      }
    }
  };
}

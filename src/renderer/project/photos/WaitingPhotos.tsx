import { photoItemIdFromCard } from '../../../shared/board/nodes/boardPhotoDrop.ts';
import type { PendingPhoto } from '../../../shared/channels/pages.ts';
import type { BoardFeature } from '../../board/features.ts';
import { invokeMain } from '../../bridge/index.ts';
import { useWaitingItems, type WaitingItems } from '../session/useWaitingItems.ts';
import { photoDropEdits } from './photoDropEdits.ts';

const PHOTOS: WaitingItems<PendingPhoto> = {
  async list({ boardId, canvasId }) {
    const answer = await invokeMain('pages:mobile-photo-pending', { boardId, canvasId });
    return answer.success ? answer.photos : [];
  },
  markPlaced: (boardId, photoIds, cardRemoved) =>
    invokeMain('pages:mobile-photo-mark-placed', { boardId, photoIds, cardRemoved }),
  most: 40,
  idOf: photoItemIdFromCard,
  place(canvas, photos) {
    // Nobody here added them, so nobody expects undo to remove them.
    canvas.edit(photoDropEdits(canvas.content().nodes, photos), 'none');
  },
};

/** Places photos that were sent from a phone. */
function WaitingPhotos() {
  useWaitingItems(PHOTOS);
  return null;
}

export const photoFeature: BoardFeature = { id: 'photos', Overlay: WaitingPhotos };

import { unionOf } from '../../../shared/board/geometry/rects.ts';
import { photoCardId, photoItemIdFromCard } from '../../../shared/board/nodes/boardPhotoDrop.ts';
import type { PendingPhoto } from '../../../shared/channels/pages.ts';
import type { BoardFeature } from '../../board/features.ts';
import { invokeMain } from '../../bridge/index.ts';
import { textOf } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import { photoUploads } from '../index.ts';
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
  // People send photos from a phone while they look at the board on a computer, and the server doesn't report them.
  checkMs: 60_000,
  subscribe: (boardId, look) =>
    photoUploads.store.subscribe(({ items }, before) => {
      const sentTo = (uploads: typeof items) =>
        uploads.filter((item) => item.boardId === boardId && item.state === 'sent').length;
      if (sentTo(items) > sentTo(before.items)) look();
    }),
  idOf: photoItemIdFromCard,
  place(canvas, photos) {
    // Nobody here added them, so nobody expects undo to remove them.
    canvas.edit(photoDropEdits(canvas.content().nodes, photos), 'none');
    const ids = new Set(photos.map(({ id }) => photoCardId(id)));
    const show = () => {
      const area = unionOf(canvas.state.getState().scene.items.filter(({ id }) => ids.has(id)));
      if (area) canvas.viewport.fit(area, { padding: 0.3 });
    };
    addToast({
      message: textOf('phone:photos.arrived', { count: photos.length }),
      actions: [{ label: textOf('phone:photos.showArrived'), onClick: show }],
    });
  },
};

/** Places photos that were sent from a phone. */
function WaitingPhotos() {
  useWaitingItems(PHOTOS);
  return null;
}

export const photoFeature: BoardFeature = { id: 'photos', Overlay: WaitingPhotos };

/*
 * Collects the dated photos from the scene of the open board, groups them by day and shows them as
 * buttons. Nothing is stored here: the list is derived from the scene in each render, so photos
 * that arrive while the sheet is open appear by themselves. Both sending photos and showing one
 * close the sheet.
 */
import { ImageUp } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { isPhotoDateKey } from '../../../../shared/board/nodes/boardPhotoDrop.ts';
import { textOf as stringOf } from '../../../../shared/records/looseValues.ts';
import { useCanvas, useCanvasState } from '../../../board/canvas/CanvasContext.ts';
import type { SceneItem } from '../../../board/canvas/scene.ts';
import { pictureOf } from '../../../board/nodes/picture/pictureOf.ts';
import { choosePhotos, sendPhotos } from '../../../home/mobile/photoCommands.ts';
import { ProjectPicture } from '../../../home/ProjectPicture.tsx';
import { useBoardSession } from '../../../project/session/BoardSessionContext.ts';
import { Button, Dialog, Message } from '../../../ui/index.ts';
import styles from './MobileBoardBar.module.css';
import { photoDays } from './photoDays.ts';

/** Lists the photos that were sent from phones by day. Tapping one shows it on the board. */
export function PhotoSheet({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation('phone');
  const canvas = useCanvas();
  const { boardId, canvasId } = useBoardSession();
  const items = useCanvasState(({ scene }) => scene.items);
  // photoDays puts the newest day first. A photo with the date '20240315' ends up under month 3
  // and day 15, and photos of the same day keep the order of the scene.
  const days = photoDays(
    items.flatMap((item) => {
      const { id, type, data } = item.node;
      const { photoDate } = data;
      // Don't ask for the id of a photo card: pasted photos have another one. The frame of a day has a date, too.
      if (type === 'frameNode' || !isPhotoDateKey(photoDate)) return [];
      // The scene item is kept beside the node's data, because show needs it for selecting and for
      // moving the view.
      return { id, item, photoDate, assetId: pictureOf(item.node).assetId, name: stringOf(data.label) };
    }),
  );

  async function add(): Promise<void> {
    const files = await choosePhotos([boardId]);
    // If no photos were chosen, the sheet stays open.
    if (!files.length) return;
    // Closing comes before sending, so the user gets back to the board without waiting for the
    // photos.
    onClose();
    await sendPhotos({ boardId, canvasId }, files);
  }

  function show(item: SceneItem): void {
    onClose();
    // The selection needs the id, while the viewport takes the item itself as the area to fit. The
    // padding keeps some of the board around the photo visible.
    canvas.select({ nodes: [item.id] });
    canvas.viewport.fit(item, { padding: 0.3, duration: 160 });
  }

  return (
    <Dialog
      open
      onClose={onClose}
      title={t('board.photos')}
      actions={
        <Button variant="primary" icon={ImageUp} fullWidth onClick={() => void add()}>
          {t('photos.send')}
        </Button>
      }
    >
      {days.length === 0 && <Message title={t('photos.empty')} />}
      {days.map(({ date, month, day, photos }) => (
        <section key={date} className={styles.day}>
          <h3>{t('photos.day', { month, day })}</h3>
          <div>
            {photos.map(({ id, item, assetId, name }) => (
              <button key={id} type="button" aria-label={t('photos.show', { name })} onClick={() => show(item)}>
                <ProjectPicture seed={id} assetId={assetId} boardId={boardId} />
              </button>
            ))}
          </div>
        </section>
      ))}
    </Dialog>
  );
}

import { ImageUp } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { photoItemIdFromCard } from '../../../../shared/board/nodes/boardPhotoDrop.ts';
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
  const days = photoDays(
    items.flatMap((item) => {
      const id = photoItemIdFromCard(item.node);
      const { photoDate, label } = item.node.data;
      const { assetId } = pictureOf(item.node);
      return id ? [{ id, item, photoDate: stringOf(photoDate), assetId, name: stringOf(label) }] : [];
    }),
  );

  async function add(): Promise<void> {
    const files = await choosePhotos([boardId]);
    if (!files.length) return;
    onClose();
    await sendPhotos({ boardId, canvasId }, files);
  }

  function show(item: SceneItem): void {
    onClose();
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

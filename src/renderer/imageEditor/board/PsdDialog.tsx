import { Image, Layers2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import { addPictures } from '../../board/clipboard/pictures.ts';
import { createFileNotices } from '../../platform/errors/fileNotices.ts';
import { Button, Dialog } from '../../ui/index.ts';
import { flattenPsd } from '../document/psd/psdFiles.ts';
import { openInEditor } from '../page/openRequests.ts';
import { psdDrops } from './psdDrops.ts';

/** Asks whether to open a dropped Photoshop file with its layers or to add it to the board as a picture. */
export function PsdDialog() {
  const { t } = useTranslation('imageEditor');
  const canvas = useCanvas();
  const drop = useStore(psdDrops, (state) => state.drop);
  const [isReading, setReading] = useState(false);
  if (drop?.canvas !== canvas) return null;
  const { files, at } = drop;
  const [first] = files;
  const isOpen = () => psdDrops.getState().drop === drop;
  const close = () => isOpen() && psdDrops.setState({ drop: null });

  async function addFlat(): Promise<void> {
    setReading(true);
    const notify = createFileNotices();
    const flattened = files.map(async (file) => {
      try {
        const flat = await flattenPsd(file);
        return [new File([flat], file.name.replace(/\.psd$/i, '.png'), { type: flat.type })];
      } catch (error) {
        console.warn('[image editor] a Photoshop file could not be read:', messageOf(error));
        notify(file.name, t('psd.unreadable'));
        return [];
      }
    });
    const pictures = (await Promise.all(flattened)).flat();
    // Reading a large file takes a while. The user may have canceled, and may even have dropped another file.
    if (isOpen()) {
      close();
      if (pictures.length > 0) await addPictures(canvas, pictures, at);
    }
    setReading(false);
  }

  return (
    <Dialog
      open
      onClose={close}
      title={t('psd.title')}
      width={440}
      actions={
        <>
          <Button icon={Image} busy={isReading} onClick={() => void addFlat()}>
            {t('psd.asPicture')}
          </Button>
          {first && files.length === 1 && (
            <Button
              variant="primary"
              icon={Layers2}
              onClick={() => {
                close();
                openInEditor(
                  { kind: 'file', file: first },
                  { boardId: canvas.board.boardId, canvasId: canvas.viewId ?? null },
                );
              }}
            >
              {t('psd.withLayers')}
            </Button>
          )}
        </>
      }
    >
      {t('psd.detail', { name: files.map(({ name }) => name).join(', ') })}
    </Dialog>
  );
}

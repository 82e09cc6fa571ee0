import { FabricImage } from 'fabric';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { RegionPicker } from '../../../board/stage/RegionPicker.tsx';
import { Button, Dialog } from '../../../ui/index.ts';
import { cropImage, shownPart } from '../objects/crop.ts';
import { useWorkspace } from '../workspaceContext.ts';
import styles from './PropertyPanel.module.css';

/** Shows the whole original image, so that the visible part can also be enlarged again. */
export function CropDialog({ image, onClose }: { image: FabricImage; onClose: () => void }) {
  const { t } = useTranslation(['canvas', 'common']);
  const { surface } = useWorkspace();
  const [region, setRegion] = useState(() => shownPart(image));
  const confirm = () => {
    onClose();
    // If a newer version of the page was loaded meanwhile, another object now shows the image.
    const shown = surface.ownObjects().find(({ id }) => id === image.id);
    const page = surface.page();
    if (!(shown instanceof FabricImage) || !page) return;
    cropImage(shown, region, page);
    surface.commit();
  };
  return (
    <Dialog
      open
      onClose={onClose}
      title={t('picture.crop')}
      width={860}
      actions={
        <>
          <Button onClick={onClose}>{t('common:actions.cancel')}</Button>
          <Button variant="primary" onClick={confirm}>
            {t('picture.crop')}
          </Button>
        </>
      }
    >
      <section
        className={styles.crop}
        aria-label={t('picture.crop')}
        // A click beside the region, which draws a new one, also keeps the focus here.
        tabIndex={-1}
        data-autofocus
        onKeyDown={(event) => {
          if (event.key !== 'Enter') return;
          event.preventDefault();
          // Enter may still be held from the button that has opened the dialog.
          if (!event.repeat) confirm();
        }}
      >
        <RegionPicker
          picture={image.getElement() as HTMLImageElement}
          region={region}
          label={t('picture.cropArea')}
          onChange={setRegion}
        />
      </section>
    </Dialog>
  );
}

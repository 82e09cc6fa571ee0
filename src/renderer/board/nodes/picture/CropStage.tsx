import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { Button, Message } from '../../../ui/index.ts';
import { useCanvas } from '../../canvas/CanvasContext.ts';
import { tellBoard } from '../../canvas/notices.ts';
import { RegionPicker } from '../../stage/RegionPicker.tsx';
import type { Region } from '../../stage/region.ts';
import { StageFrame } from '../../stage/StageFrame.tsx';
import { cropPicture } from './cropPicture.ts';
import { shownRegion } from './cropRect.ts';
import { closeCrop } from './cropRequest.ts';
import { drawPicture } from './drawPicture.ts';
import { pictureOf } from './pictureOf.ts';
import { readPicture } from './readPicture.ts';

/** Chooses the part of a picture that its node will show. */
export function CropStage({ nodeId }: { nodeId: string }) {
  const { t } = useTranslation(['canvas', 'common']);
  const canvas = useCanvas();
  const [item] = useState(() => canvas.state.getState().scene.byId.get(nodeId));
  const [picture, setPicture] = useState<HTMLImageElement | 'missing' | null>(null);
  const [region, setRegion] = useState<Region | null>(null);
  const [isCropping, setCropping] = useState(false);

  useEffect(() => {
    let address = '';
    let isOpen = true;
    async function load(): Promise<void> {
      if (!item) return;
      const image = await readPicture(canvas.assets, pictureOf(item.node).assetId);
      address = URL.createObjectURL(await drawPicture(image, pictureOf(item.node).turns).convertToBlob());
      image.close();
      const shown = Object.assign(new Image(), { src: address });
      await shown.decode();
      if (!isOpen) return;
      setPicture(shown);
      setRegion(shownRegion(item, { width: shown.naturalWidth, height: shown.naturalHeight }));
    }
    load().catch((error) => {
      console.warn('[board] a picture could not be opened for cropping:', messageOf(error));
      if (isOpen) setPicture('missing');
    });
    return () => {
      isOpen = false;
      URL.revokeObjectURL(address);
    };
  }, [canvas, item]);

  async function crop(wanted: Region): Promise<void> {
    setCropping(true);
    try {
      await cropPicture(canvas, nodeId, wanted);
      closeCrop();
    } catch (error) {
      console.warn('[board] a picture could not be cropped:', messageOf(error));
      tellBoard('canvas:notices.pictureFailed', { type: 'error' }, { count: 1 });
      setCropping(false);
    }
  }

  const tools = region && (
    <>
      <Button onClick={closeCrop}>{t('common:actions.cancel')}</Button>
      <Button variant="primary" busy={isCropping} onClick={() => void crop(region)}>
        {t('picture.crop')}
      </Button>
    </>
  );
  return (
    <StageFrame title={t('picture.crop')} tools={tools} onClose={closeCrop}>
      {picture === 'missing' && <Message title={t('picture.missing')} />}
      {region && picture && picture !== 'missing' && (
        <RegionPicker picture={picture} region={region} label={t('picture.cropArea')} onChange={setRegion} />
      )}
    </StageFrame>
  );
}

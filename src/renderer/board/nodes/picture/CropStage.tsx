import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { isSameValue } from '../../../../shared/board/content/plainValues.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { textOf } from '../../../locales/index.ts';
import { commonFailureKeyOf, commonFailureTextOr } from '../../../platform/errors/commonFailures.ts';
import { Button, Message, Skeleton } from '../../../ui/index.ts';
import type { BoardAssets } from '../../assets/boardAssets.ts';
import { useCanvas } from '../../canvas/CanvasContext.ts';
import { showBoardNotice } from '../../canvas/notices.ts';
import { RegionPicker } from '../../stage/RegionPicker.tsx';
import type { Region } from '../../stage/region.ts';
import { StageFrame } from '../../stage/StageFrame.tsx';
import { cropPicture } from './cropPicture.ts';
import { shownRegion } from './cropRect.ts';
import { closeCrop, cropRequest } from './cropRequest.ts';
import { drawPicture } from './drawPicture.ts';
import { finalItemOf } from './finalPicture.ts';
import { type NodePicture, pictureOf } from './pictureOf.ts';
import { readPictureFile } from './readPicture.ts';

/** A larger preview would show no more detail on the screen but take longer to load. */
const PREVIEW_SIDE = 2048;

/** Lets the user select the visible part of an image. */
export function CropStage({ nodeId }: { nodeId: string }) {
  const { t } = useTranslation(['canvas', 'common']);
  const canvas = useCanvas();
  const current = useStore(canvas.state, ({ scene }) => scene.byId.get(nodeId));
  const [item, setItem] = useState(current);
  const [picture, setPicture] = useState<HTMLImageElement | null>(null);
  const [failure, setFailure] = useState<string | null>(null);
  const [region, setRegion] = useState<Region | null>(null);
  const [isCropping, setCropping] = useState(false);
  const firstRegion = useRef<Region>(null);
  // Somebody has rotated or replaced the picture, so the region would contain another part of it.
  if (current && item && !isCropping && !isSameValue(pictureOf(current.node), pictureOf(item.node))) {
    setItem(current);
    setPicture(null);
    setFailure(null);
    setRegion(null);
  }

  useEffect(() => {
    let address = '';
    let isOpen = true;
    async function load(): Promise<void> {
      if (!item) return;
      const { node } = await finalItemOf(canvas, item);
      const preview = await readPreview(canvas.assets, pictureOf(node));
      // The cleanup has already run, so it would not revoke the URL.
      if (!isOpen) return;
      address = URL.createObjectURL(preview);
      const shown = Object.assign(new Image(), { src: address });
      await shown.decode();
      if (!isOpen) return;
      setPicture(shown);
      firstRegion.current = shownRegion(item, { width: shown.naturalWidth, height: shown.naturalHeight });
      setRegion(firstRegion.current);
    }
    load().catch((error) => {
      console.warn('[board] a picture could not be opened for cropping:', messageOf(error));
      if (isOpen) setFailure(commonFailureTextOr(error, textOf('canvas:picture.missing')));
    });
    return () => {
      isOpen = false;
      URL.revokeObjectURL(address);
    };
  }, [canvas, item]);

  async function crop(wanted: Region): Promise<void> {
    // Nothing was changed, and storing the image again would only reduce its quality.
    if (isSameValue(wanted, firstRegion.current)) return closeCrop();
    setCropping(true);
    // The user can cancel while a large image is being cropped, and then crop another one.
    const request = cropRequest.getState().cropRequested;
    const isWanted = () => cropRequest.getState().cropRequested === request;
    try {
      await cropPicture(canvas, nodeId, wanted, isWanted);
      if (isWanted()) closeCrop();
    } catch (error) {
      console.warn('[board] a picture could not be cropped:', messageOf(error));
      if (!isWanted()) return;
      showBoardNotice(commonFailureKeyOf(error) ?? 'canvas:picture.notSaved', { type: 'error' });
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
    <StageFrame
      title={t('picture.crop')}
      tools={tools}
      onClose={closeCrop}
      onConfirm={() => {
        if (region && !isCropping) void crop(region);
      }}
    >
      {failure && <Message title={failure} />}
      {!failure && !picture && <Skeleton width="100%" height="100%" />}
      {region && picture && (
        <RegionPicker picture={picture} region={region} label={t('picture.cropArea')} onChange={setRegion} />
      )}
    </StageFrame>
  );
}

async function readPreview(assets: BoardAssets, { assetId, turns }: NodePicture): Promise<Blob> {
  const address = assetId && (await assets.loadAsset(assetId, PREVIEW_SIDE));
  // If there is no preview, reading the file tells why.
  const preview = address ? await (await fetch(address)).blob() : await readPictureFile(assets, assetId ?? '');
  if (!turns) return preview;
  const image = await createImageBitmap(preview);
  const turned = drawPicture(image, turns);
  image.close();
  return turned.convertToBlob();
}

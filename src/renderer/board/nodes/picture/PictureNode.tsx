import { Box, ImageDown, ImageOff } from 'lucide-react';
import { type CSSProperties, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { textOf } from '../../../../shared/records/looseValues.ts';
import { type PictureSize, pictureSizeFor, SMALLEST_PICTURE } from '../../assets/boardAssets.ts';
import { requestImage } from '../../assets/imageDecodeQueue.ts';
import { useCanvas, useCanvasState } from '../../canvas/CanvasContext.ts';
import { type Brush, drawCovering } from '../../canvas/far/brush.ts';
import { UPLOADING_RETRY_MS } from '../../canvas/far/farPictures.ts';
import type { SceneItem } from '../../canvas/scene.ts';
import { nodeDisplayTitle } from '../nodeDisplayTitle.ts';
import type { NodeView, NodeViewProps } from '../nodeView.ts';
import styles from './PictureNode.module.css';
import { pictureOf, turnedBox } from './pictureOf.ts';
import { UploadMark } from './UploadMark.tsx';

function Picture({ node, size }: NodeViewProps) {
  const { assetId, isStill, turns } = pictureOf(node);
  const longSide = Math.max(size.width, size.height);
  const detail = useCanvasState(({ restZoom }) => pictureSizeFor(longSide * restZoom * devicePixelRatio));
  // Videos are excluded because they have a play button instead of this icon.
  const isModel = isStill && !textOf(node.data.mimeType ?? node.data.assetType).startsWith('video');
  return (
    <div className={styles.picture} data-turned={turns > 0 || undefined}>
      {assetId ? (
        <AssetImage
          key={assetId}
          assetId={assetId}
          detail={detail}
          style={turnedBox(turns, size)}
          name={nodeDisplayTitle(node)}
        />
      ) : (
        <Missing />
      )}
      {assetId && <UploadMark assetId={assetId} />}
      {isModel && (
        <span className={styles.mark}>
          <Box size={16} strokeWidth={1.6} aria-hidden />
        </span>
      )}
    </div>
  );
}

const FIRST_RETRY_MS = 5_000;
const MAX_RETRY_MS = 300_000;

interface AssetImageProps {
  assetId: string;
  detail: PictureSize;
  style: CSSProperties;
  name: string;
}

/** Shows the small preview of the far view until the image is loaded, so that the node is never empty. */
export function AssetImage({ assetId, detail, style, name }: AssetImageProps) {
  const { assets, pictures } = useCanvas();
  const place = useRef<HTMLDivElement>(null);
  const [missing, setMissing] = useState<'arriving' | 'missing' | null>(null);

  useLayoutEffect(() => {
    const showSmall = () => {
      const small = place.current?.firstChild ? null : pictures.get(assetId);
      if (!small) return;
      const surface = document.createElement('canvas');
      surface.width = small.width;
      surface.height = small.height;
      surface.getContext('2d')?.drawImage(small, 0, 0);
      place.current?.replaceChildren(surface);
    };
    showSmall();
    return pictures.subscribe(showSmall);
  }, [pictures, assetId]);

  useEffect(() => {
    /** Tells the frame export that no better version of the image will follow. */
    const noteShown = () => place.current?.setAttribute('data-shown-picture', String(detail));
    // At this size the preview is sufficient.
    if (detail === SMALLEST_PICTURE && place.current?.firstChild) {
      noteShown();
      return;
    }
    let isCurrent = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const show = async () => {
      const src = await assets.loadAsset(assetId, detail);
      // Small images are decoded first, so that most of the board fills quickly.
      const image = src && isCurrent && (await requestImage({ src, priority: detail, isCurrent: () => isCurrent }));
      if (!isCurrent) return;
      if (!src) throw new Error('picture_missing');
      setMissing(null);
      if (!image) return;
      image.alt = name;
      image.draggable = false;
      place.current?.replaceChildren(image);
      noteShown();
    };
    // Retry with increasing delays, because another computer may still be uploading the image.
    const attempt = (delay: number) =>
      void show().catch(() => {
        if (!isCurrent) return;
        const isArriving = assets.isArriving?.(assetId) === true;
        setMissing(isArriving ? 'arriving' : 'missing');
        noteShown();
        if (isArriving) timer = setTimeout(attempt, UPLOADING_RETRY_MS, FIRST_RETRY_MS);
        else timer = setTimeout(attempt, delay, Math.min(delay * 2, MAX_RETRY_MS));
      });
    attempt(FIRST_RETRY_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [assets, assetId, detail, name]);

  return (
    <>
      <div ref={place} className={styles.place} style={style} data-wanted-picture={detail} />
      {missing && <Missing isArriving={missing === 'arriving'} />}
    </>
  );
}

function Missing({ isArriving = false }) {
  const { t } = useTranslation('canvas');
  const Icon = isArriving ? ImageDown : ImageOff;
  return (
    <div className={styles.missing} data-missing-picture>
      <Icon size={20} strokeWidth={1.6} aria-hidden />
      <span>{t(isArriving ? 'picture.arriving' : 'picture.missing')}</span>
    </div>
  );
}

function paint(brush: Brush, item: SceneItem): void {
  const { surface, colors } = brush;
  const { assetId, turns } = pictureOf(item.node);
  const picture = assetId && brush.picture(assetId);
  if (!picture) {
    surface.fillStyle = colors.raised;
    surface.fillRect(item.x, item.y, item.width, item.height);
    return;
  }
  if (!turns) {
    drawCovering(brush, picture, item);
    return;
  }
  const [width, height] = turns % 2 ? [item.height, item.width] : [item.width, item.height];
  surface.save();
  surface.translate(item.x + item.width / 2, item.y + item.height / 2);
  surface.rotate((turns * Math.PI) / 2);
  drawCovering(brush, picture, { x: -width / 2, y: -height / 2, width, height });
  surface.restore();
}

export const pictureView: NodeView = { View: Picture, paint };

import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import type { ReadableAssets } from '../../../board/nodes/picture/readPicture.ts';
import { commonFailureTextOr } from '../../../platform/errors/commonFailures.ts';
import { addToast, Progress } from '../../../ui/index.ts';
import { PictureViewer } from '../viewer/PictureViewer.tsx';
import type { PictureView } from '../viewer/pictureView.ts';
import { readLargePicture } from './largePicture.ts';
import styles from './Mask.module.css';
import { MaskLayer, type MaskTool } from './MaskLayer.tsx';
import { MaskTools } from './MaskTools.tsx';
import { alphaOf, shapeOfAlpha } from './maskShapes.ts';
import type { MaskEdit } from './useMask.ts';
import { type ObjectPicker, useObjectPicker } from './useObjectPicker.ts';

interface MaskEditorProps {
  picture: HTMLImageElement;
  label: string;
  mask: MaskEdit;
  tools?: readonly MaskTool[];
  /** The stored picture. It is required for selecting whole objects and for snapping the selection to edges. */
  stored?: { assets: ReadableAssets; assetId: string };
  color?: string;
  /** The visible part of the picture, if it must stay the same when another editor replaces this one. */
  view?: PictureView;
  /** Rendered between the picture and the mask. */
  below?: ReactNode;
  /** Rendered above the mask, in pixels of the picture. */
  above?: ReactNode;
}

const NO_ASSETS: ReadableAssets = { loadAsset: async () => null };
const WITH_OBJECTS: readonly MaskTool[] = ['object', 'brush', 'eraser', 'polygon'];
const SNAPPED_SIDE = 2048;

/** Lets the user select parts of a picture. It fills its parent element. */
export function MaskEditor({ picture, label, mask, tools, stored, color, view, below, above }: MaskEditorProps) {
  const { t } = useTranslation('aiTools');
  const size = { width: picture.naturalWidth, height: picture.naturalHeight };
  const assets = stored?.assets ?? NO_ASSETS;
  const objects = useObjectPicker(assets, stored?.assetId ?? null, mask.tool === 'object' && stored !== undefined);
  const [isSnapping, setSnapping] = useState(false);
  const latestShapes = useRef(mask.shapes);
  useEffect(() => {
    latestShapes.current = mask.shapes;
  });

  async function snap(assetId: string): Promise<void> {
    setSnapping(true);
    try {
      const scale = Math.min(1, SNAPPED_SIDE / Math.max(size.width, size.height));
      const rough = alphaOf(mask.shapes, {
        width: Math.round(size.width * scale),
        height: Math.round(size.height * scale),
      });
      const { refineMask } = await import('../../vision/refineMask.ts');
      const refined = await refineMask(rough, await readLargePicture(assets, assetId));
      const snapped = await shapeOfAlpha(refined.mask);
      // The new shape replaces all others, so strokes that the user has drawn in the meantime must follow it.
      const isContinued = mask.shapes.every((shape, index) => shape === latestShapes.current[index]);
      const newer = isContinued ? latestShapes.current.slice(mask.shapes.length) : [];
      mask.draw({ ...snapped, isWhole: true });
      for (const shape of newer) mask.draw(shape);
    } catch (error) {
      console.warn('[ai] the edge of a selection could not be refined:', messageOf(error));
      addToast({ type: 'error', message: commonFailureTextOr(error, t('mask.snapFailed')) });
    }
    setSnapping(false);
  }

  return (
    <PictureViewer
      size={size}
      label={label}
      view={view}
      tools={
        <MaskTools
          mask={mask}
          tools={tools ?? (stored && WITH_OBJECTS)}
          onSnap={stored && (() => void snap(stored.assetId))}
          isSnapping={isSnapping}
        />
      }
      overlay={objects && <ObjectNotice objects={objects} />}
    >
      <img src={picture.src} alt={label} draggable={false} />
      {below}
      <MaskLayer
        size={size}
        shapes={mask.shapes}
        tool={mask.tool}
        brush={mask.brush}
        color={color}
        onDraw={mask.draw}
        onPoint={(prompt, mode) => void objects?.pick(prompt, mode).then((shape) => shape && mask.draw(shape))}
      />
      {above}
    </PictureViewer>
  );
}

/** Shows the progress and the errors of the object selection. It shows nothing while everything works. */
function ObjectNotice({ objects: { status, percent, isStandIn } }: { objects: ObjectPicker }) {
  const { t } = useTranslation('aiTools');
  if (status === 'ready' && !isStandIn) return null;
  return (
    <div className={styles.notice} role="status">
      {status === 'loading' && <Progress label={t('mask.objectLoading')} percent={percent} />}
      {status === 'selecting' && t('mask.objectSelecting')}
      {status === 'unavailable' && t('mask.objectUnavailable')}
      {status === 'ready' && t('mask.objectStandIn')}
    </div>
  );
}

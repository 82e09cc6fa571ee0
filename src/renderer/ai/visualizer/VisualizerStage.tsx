/** Shows the picture with its new materials, and the editor for the selection or the perspective. */
import { CircleAlert, ScanLine } from 'lucide-react';
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { ReadableAssets } from '../../board/nodes/picture/readPicture.ts';
import { addToast, Button, Message } from '../../ui/index.ts';
import { MaskEditor } from '../kit/mask/MaskEditor.tsx';
import { MaskUndo } from '../kit/mask/MaskTools.tsx';
import { LivePicture } from '../kit/viewer/LivePicture.tsx';
import { PictureViewer } from '../kit/viewer/PictureViewer.tsx';
import { CageLayer } from './CageLayer.tsx';
import { ProcessingAreaOutline } from './ProcessingAreaOutline.tsx';
import { useSurfaceMask } from './useSurfaceMask.ts';
import { createPictureDrawing, type LaidPicture, laidSurfaces } from './visualizerDrawing.ts';
import type { VisualizerWork } from './visualizerWork.ts';

/**
 * The `area` view opens the mask editor. The other two share one picture viewer, where
 * `perspective` adds the outline, the cage and the button for a new estimate.
 */
export type VisualizerView = 'area' | 'perspective' | 'result';

interface VisualizerStageProps {
  work: VisualizerWork;
  view: VisualizerView;
  image: HTMLImageElement;
  name: string;
  assets: ReadableAssets;
  assetId: string;
}

export function VisualizerStage({ work, view, image, name, assets, assetId }: VisualizerStageProps) {
  const { t } = useTranslation(['materialVisualizer', 'common']);
  // Without a selector, this subscribes to the whole store, so every change of its state renders
  // the stage again.
  const { cage, isEstimating, selectedId } = useStore(work.store);
  // Both views get this one mask object, so the undo button of the viewer acts on the same edits
  // as the mask editor.
  const mask = useSurfaceMask(work);
  // Set by `onFailure` of the laid materials and cleared only by the retry button.
  const [isFailed, setFailed] = useState(false);
  const size = { width: image.naturalWidth, height: image.naturalHeight };
  // Keeps the same object between renders until the assets or the id change.
  const stored = useMemo(() => ({ assets, assetId }), [assets, assetId]);
  async function estimateAgain(): Promise<void> {
    // A falsy result counts as a failure and is reported here. The busy state of the button comes
    // from `isEstimating` in the store, not from this promise.
    if (!(await work.estimate())) addToast({ type: 'error', message: t('estimateFailed') });
  }
  // Must stay below the hooks, because React needs the same hook calls in every render. While this
  // message is shown, the laid materials are unmounted, so a retry mounts them from scratch.
  if (isFailed) {
    return (
      <Message icon={CircleAlert} title={t('notDrawn')}>
        <Button onClick={() => setFailed(false)}>{t('common:actions.retry')}</Button>
      </Message>
    );
  }
  const laid = (
    <LaidMaterials
      work={work}
      assets={assets}
      assetId={assetId}
      name={name}
      // The selected surface is shown without its new material, so that its edges are visible.
      withoutId={view === 'area' ? selectedId : null}
      onFailure={() => setFailed(true)}
    />
  );
  if (view === 'area') {
    return <MaskEditor picture={image} label={name} mask={mask} stored={stored} below={laid} />;
  }
  return (
    <PictureViewer
      size={size}
      label={name}
      tools={
        <>
          <MaskUndo edit={mask} />
          {view === 'perspective' && (
            <Button size="sm" icon={ScanLine} busy={isEstimating} onClick={() => void estimateAgain()}>
              {t('estimateAgain')}
            </Button>
          )}
        </>
      }
    >
      <img src={image.src} alt={name} draggable={false} />
      {laid}
      {view === 'perspective' && <ProcessingAreaOutline shapes={mask.shapes} size={size} />}
      {view === 'perspective' && cage && <CageLayer size={size} cage={cage} onChange={work.dragCage} />}
    </PictureViewer>
  );
}

interface LaidMaterialsProps extends Pick<VisualizerStageProps, 'work' | 'assets' | 'assetId' | 'name'> {
  /**
   * With null, no surface is left out.
   */
  withoutId: string | null;
  onFailure: () => void;
}

/** Renders nothing if no material is selected, so that the photo keeps its full sharpness. */
function LaidMaterials({ work, assets, assetId, name, withoutId, onFailure }: LaidMaterialsProps) {
  const { surfaces, masks, cage, measuredPlanes, photoId } = useStore(work.store);
  // The drawing gets a function instead of the masks themselves, so it can read the current masks
  // from the store when it needs them. A changed mask therefore doesn't create a new drawing; only
  // other assets or another `work` do.
  const drawing = useMemo(() => createPictureDrawing(assets, () => work.store.getState().masks), [assets, work]);
  const laid = laidSurfaces(
    surfaces.filter(({ id }) => id !== withoutId),
    masks,
  );
  // Nothing is laid without a cage either. The same happens in the `area` view if the selected
  // surface is the only one with a material, because it was filtered out above.
  if (!cage || laid.length === 0) return null;
  const request: LaidPicture = { assetId, photoId, cage, measuredPlanes, surfaces: laid };
  return <LivePicture request={request} drawing={drawing} label={name} onFailure={onFailure} />;
}

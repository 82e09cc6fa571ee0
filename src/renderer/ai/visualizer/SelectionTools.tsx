/** Tools for selecting a surface: detects it automatically, or removes the furniture from a rough selection. */
import { Armchair, WandSparkles } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import type { AlphaMask } from '../../../shared/vision/masks.ts';
import type { ReadableAssets } from '../../board/nodes/picture/readPicture.ts';
import { commonFailureTextOr } from '../../platform/errors/commonFailures.ts';
import { addToast, Button } from '../../ui/index.ts';
import { isMaskEmpty, type MaskShape, shapeOfAlpha } from '../kit/mask/maskShapes.ts';
import type { SourcePicture } from '../kit/source/sourcePicture.ts';
import { isDailyLimit } from '../regions/analysis/sceneAnalysis.ts';
import { autoSelect } from './selection/autoSelect.ts';
import type { VisualizerSurface } from './surfaces.ts';
import styles from './Visualizer.module.css';
import { withoutObjects } from './visualizerDrawing.ts';
import type { VisualizerWork } from './visualizerWork.ts';

interface SelectionToolsProps {
  work: VisualizerWork;
  assets: ReadableAssets;
  source: SourcePicture;
  surface: VisualizerSurface;
}

/**
 * One shared array, because the store selector must return the same value for the same state. A
 * new empty array on each call would look like a change every time and make React render again
 * without end.
 */
const NO_SHAPES: readonly MaskShape[] = [];

/**
 * The button whose work is in progress. That one is shown as busy, and the other one is disabled.
 */
type Running = 'find' | 'exclude' | null;

/**
 * Both buttons go through `replace` and differ in how they get the mask. Finding starts from the
 * picture and the type of the surface. Excluding also needs the current shapes, so it is disabled
 * while the selection is empty.
 */
export function SelectionTools({ work, assets, source, surface: { id, type } }: SelectionToolsProps) {
  const { t } = useTranslation(['materialVisualizer', 'regions']);
  const shapes = useStore(work.store, ({ masks }) => memberOf(masks, id) ?? NO_SHAPES);
  const [running, setRunning] = useState<Running>(null);
  const { assetId, nodeId } = source;

  /** Replaces the whole selection. */
  async function replace(step: Running, select: () => Promise<AlphaMask | null>): Promise<void> {
    setRunning(step);
    try {
      // The new shape is drawn inside `apply`, after all waiting is over. `isWhole` marks it as
      // the complete selection rather than one more stroke. A missing mask and a mask that yields
      // no shape both count as "not found", but after an abort there is no warning, since nobody
      // is waiting for the result.
      await work.inserts.run(async ({ signal, apply }) => {
        const mask = await select();
        const shape = mask && (await shapeOfAlpha(mask));
        if (shape) apply(() => work.drawMask(id, { ...shape, isWhole: true }));
        else if (!signal.aborted) addToast({ type: 'warning', message: t('notFound') });
      });
    } catch (error) {
      console.warn('[MaterialVisualizer] a selection could not be made:', messageOf(error));
      // The daily limit is a warning with its own text, because it is not a failure of this
      // picture. Other errors get the common text if there is one, or else the text of the step.
      if (isDailyLimit(error)) addToast({ type: 'warning', message: t('regions:analysisLimit') });
      else {
        const text = t(step === 'find' ? 'findFailed' : 'excludeFailed');
        addToast({ type: 'error', message: commonFailureTextOr(error, text) });
      }
    }
    // Reached after success and failure alike, because the errors are handled above.
    setRunning(null);
  }

  return (
    <div className={styles.selection}>
      <Button
        size="sm"
        icon={WandSparkles}
        disabled={running === 'exclude'}
        busy={running === 'find'}
        onClick={() =>
          void replace('find', () => autoSelect({ key: `asset:${assetId}`, assets, assetId, nodeId }, type))
        }
      >
        {t('find')}
      </Button>
      <Button
        size="sm"
        icon={Armchair}
        disabled={running === 'find' || isMaskEmpty(shapes)}
        busy={running === 'exclude'}
        onClick={() => void replace('exclude', () => withoutObjects(assets, assetId, { shapes, type }))}
      >
        {t('exclude')}
      </Button>
    </div>
  );
}

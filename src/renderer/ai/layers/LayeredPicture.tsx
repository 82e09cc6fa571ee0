import { useEffect, useMemo, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { isLayerImageOutdated, type LayerStackSnapshot, layersOf } from '../../../shared/layers/layerStack.ts';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import type { NodeView, NodeViewProps } from '../../board/nodes/nodeView.ts';
import { pictureView } from '../../board/nodes/picture/PictureNode.tsx';
import { pictureOf, turnedBox } from '../../board/nodes/picture/pictureOf.ts';
import { currentExpectedUserId } from '../../bridge/index.ts';
import { textOf } from '../../locales/index.ts';
import { Button, Progress } from '../../ui/index.ts';
import { openStage } from '../board/stage.ts';
import { failureText } from '../run/failures.ts';
import { aiJobs } from '../run/jobs.ts';
import { cancelJob, discardRun, resubmit } from '../run/runs.ts';
import { useListOfUnknownJob } from '../run/useWaitingView.ts';
import { waitingViewOf } from '../run/waitingView.ts';
import { drawLayers } from './drawLayers.ts';
import styles from './Layers.module.css';
import { changesKey, layerChanges } from './layerChanges.ts';
import { layerRuns } from './layerRuns.ts';

const { View } = pictureView;

/** Shows a picture and the progress of its new layers. */
function LayeredPicture(props: NodeViewProps) {
  const { board } = useCanvas();
  const key = changesKey(board.boardId, props.node.id);
  const changed = useStore(layerChanges, (changes) => changes.get(key)?.preview ?? null);
  const merged = useMemo(() => (isLayerImageOutdated(props.node) ? layersOf(props.node) : null), [props.node]);
  const preview = changed ?? merged;
  const jobIds = useStore(layerRuns, (runs) => runs.get(key));
  return (
    <div className={styles.picture}>
      <View {...props} />
      {preview && <LayerPreview {...props} stack={preview} />}
      {jobIds && (
        <div className={styles.runs}>
          {jobIds.map((jobId) => (
            <LayerProgress key={jobId} jobId={jobId} />
          ))}
        </div>
      )}
    </div>
  );
}

export const layeredView: NodeView = {
  ...pictureView,
  View: LayeredPicture,
  open: (canvas, { id: nodeId }) => openStage(canvas, { kind: 'viewer', nodeId }),
};

const LAYERS = 'layers';

function LayerPreview({ node, size, stack }: NodeViewProps & { stack: LayerStackSnapshot }) {
  const { assets } = useCanvas();
  const surface = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    let isCurrent = true;
    const draw = async () => {
      // Waits for the next frame, because a slider changes more often than the screen.
      await new Promise(requestAnimationFrame);
      if (!isCurrent) return;
      const drawn = await drawLayers(assets, stack);
      const shown = surface.current;
      if (!isCurrent || !shown) return;
      shown.width = drawn.width;
      shown.height = drawn.height;
      shown.getContext('2d')?.drawImage(drawn, 0, 0);
    };
    draw()
      // The error is not shown, because the final picture follows shortly afterwards.
      .catch((error) => console.warn('[layers] a preview could not be drawn:', messageOf(error)))
      // The frame export waits for this. Otherwise, the PDF would show the picture without its new layers.
      .finally(() => surface.current?.parentElement?.setAttribute('data-shown-picture', LAYERS));
    return () => {
      isCurrent = false;
    };
  }, [assets, stack]);
  const { turns } = pictureOf(node);
  return (
    <div className={styles.preview} data-turned={turns > 0 || undefined} data-wanted-picture={LAYERS}>
      <canvas ref={surface} style={turnedBox(turns, size)} />
    </div>
  );
}

function LayerProgress({ jobId }: { jobId: string }) {
  const { t } = useTranslation(['layers', 'activity', 'common']);
  const { assets } = useCanvas();
  const job = useStore(aiJobs.store, ({ jobs }) => jobs.get(jobId) ?? null);
  const isMissing = useStore(aiJobs.store, ({ missing }) => missing.has(jobId));
  useListOfUnknownJob(!job && isMissing);
  if (!job && !isMissing) return null;
  const userId = currentExpectedUserId();
  const view = waitingViewOf({ ownerUserId: userId ?? '', failure: null }, job, { userId, isMissing });
  return (
    <div className={styles.progress} data-own-pointer>
      {view.kind === 'unconfirmed' ? (
        <>
          <span>{failureText(view.reason ?? '', 'activity:unconfirmedDetail')}</span>
          <Button size="sm" onClick={() => void resubmit(jobId, null, assets)}>
            {t('common:actions.retry')}
          </Button>
          {isMissing && (
            <Button size="sm" variant="quiet" onClick={() => void discardRun(jobId)}>
              {t('common:actions.cancel')}
            </Button>
          )}
        </>
      ) : (
        <Progress
          label={view.kind === 'running' && job?.status !== 'success' ? textOf(view.text) : t('running')}
          percent={view.kind === 'running' && job?.status !== 'success' ? view.percent : null}
          {...(view.kind === 'running' && view.canCancel && { onCancel: () => void cancelJob(jobId) })}
        />
      )}
    </div>
  );
}

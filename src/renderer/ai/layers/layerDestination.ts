/** Adds AI results to pictures as layers. `newLayer.ts` loads this, because the board page may not have been opened yet. */
import { textOf } from '../../locales/index.ts';
import { openBoards } from '../../project/index.ts';
import { addToast } from '../../ui/index.ts';
import { type FinishedRun, registerDestination } from '../run/destinations.ts';
import { canRetry, jobFailureText } from '../run/failures.ts';
import { startRun } from '../run/runs.ts';
import { requestKeyOf } from '../run/waitingNode.ts';
import { isPictureGone, LAYER_DESTINATION, readLayerTarget } from './layerTarget.ts';

registerDestination({
  name: LAYER_DESTINATION,
  place: async (run) => (await import('./placeLayer.ts')).placeLayer(run),
  async fail(run) {
    const { job } = run;
    const retry = retryOf(run);
    if (job.status === 'failed')
      addToast({
        type: 'error',
        title: textOf('layers:failed'),
        message: jobFailureText(job.error ?? ''),
        duration: 0,
        ...(retry
          ? {
              actions: [{ label: textOf('common:actions.retry'), onClick: retry }],
              // `startRun` dismisses this toast if the user starts the same run on the board.
              replaceKey: requestKeyOf(run.generation),
            }
          : { replaceKey: `layer-failed-${job.error}` }),
      });
  },
});

/**
 * The board forgets the painted selection once the server has accepted the run. Without a retry, the user would have to
 * paint it again. The page for editing areas keeps its selections, and offers them again itself.
 */
function retryOf({ job, generation, target }: FinishedRun): (() => void) | null {
  const layer = readLayerTarget(target);
  const session = layer && openBoards.get(layer.boardId);
  if (!session || generation.tool !== 'erase' || !canRetry(job.error ?? '')) return null;
  const { boardId, pendingLayer } = layer;
  const place = { name: LAYER_DESTINATION, target, boardId, nodeId: pendingLayer.parentNodeId };
  return () => {
    if (isPictureGone(layer)) {
      addToast({ type: 'error', title: textOf('layers:failed'), message: textOf('activity:failures.pictureGone') });
      return;
    }
    void startRun({ ...generation, assets: session.assets, destination: { kind: 'feature', ...place } });
  };
}

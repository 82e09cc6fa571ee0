/** Adds AI results to pictures as layers. `newLayer.ts` loads this, because the board page may not have been opened yet. */
import { textOf } from '../../locales/index.ts';
import { openBoards } from '../../project/index.ts';
import { addToast } from '../../ui/index.ts';
import { type FinishedRun, registerDestination } from '../run/destinations.ts';
import { canRetry, jobFailureText } from '../run/failures.ts';
import { startRun } from '../run/runs.ts';
import { type Generation, requestKeyOf } from '../run/waitingNode.ts';
import { isSamePicture, LAYER_DESTINATION, readLayerTarget } from './layerTarget.ts';

registerDestination({
  name: LAYER_DESTINATION,
  place: async (run) => (await import('./placeLayer.ts')).placeLayer(run),
  async fail(run) {
    const { job, generation } = run;
    if (job.status === 'failed') showFailure(generation, jobFailureText(job.error ?? ''), retryOf(run));
  },
});

function showFailure(generation: Generation, message: string, retry: (() => void) | null): void {
  addToast({
    type: 'error',
    title: textOf('layers:failed'),
    message,
    duration: 0,
    ...(retry
      ? {
          actions: [{ label: textOf('common:actions.retry'), onClick: retry }],
          // `startRun` dismisses this toast if the user starts the same run on the board.
          replaceKey: requestKeyOf(generation),
        }
      : { replaceKey: `layer-failed-${message}` }),
  });
}

/**
 * The board forgets the painted selection once the server has accepted the run. Without a retry, the user would have to
 * paint it again. The page for editing areas keeps its selections, and offers them again itself.
 */
function retryOf({ job, generation, target }: FinishedRun): (() => void) | null {
  const layer = readLayerTarget(target);
  if (!layer || generation.tool !== 'erase' || !canRetry(job.error ?? '')) return null;
  const { boardId, pendingLayer } = layer;
  const nodeId = pendingLayer.parentNodeId;
  const retry = () => {
    const session = openBoards.get(boardId);
    // The picture keeps its id if it is cut and pasted on another board of the project.
    const node = session?.board.store.getState().content.nodes.find(({ id }) => id === nodeId);
    if (!session || !node) return showFailure(generation, textOf('activity:failures.pictureElsewhere'), retry);
    if (!isSamePicture(node, layer)) return showFailure(generation, textOf('activity:failures.pictureGone'), null);
    const place = { name: LAYER_DESTINATION, target: { ...target, canvasId: session.canvasId }, boardId, nodeId };
    void startRun({ ...generation, assets: session.assets, destination: { kind: 'feature', ...place } });
  };
  return retry;
}

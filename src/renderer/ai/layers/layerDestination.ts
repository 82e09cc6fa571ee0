/** Adds AI results to pictures as layers. `newLayer.ts` loads this, because the board page may not have been opened yet. */
import { textOf } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import { isRunShown } from '../kit/page/toolState.ts';
import { registerDestination } from '../run/destinations.ts';
import { jobFailureText } from '../run/failures.ts';
import { LAYER_DESTINATION } from './layerTarget.ts';

registerDestination({
  name: LAYER_DESTINATION,
  place: async (run) => (await import('./placeLayer.ts')).placeLayer(run),
  async fail({ job, generation }) {
    // The page of the tool shows the error itself.
    if (job.status !== 'failed' || isRunShown(generation.tool, job.id)) return;
    const message = jobFailureText(job.error ?? '');
    addToast({
      type: 'error',
      title: textOf('layers:failed'),
      message,
      duration: 0,
      replaceKey: `layer-failed-${message}`,
    });
  },
});

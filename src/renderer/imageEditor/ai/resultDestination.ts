/**
 * Registers the image editor as a destination for AI results. The board and the editor both import this file, so that
 * it is registered whichever is opened first.
 */
import { registerDestination } from '../../ai/run/destinations.ts';
import { jobFailureText } from '../../ai/run/failures.ts';
import { i18n, textOf } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import { DOCUMENT_DESTINATION } from './startEditorRun.ts';

registerDestination({
  name: DOCUMENT_DESTINATION,
  notifies: true,
  place: async (run) => (await import('./placeResult.ts')).placeResult(run),
  async fail({ job }) {
    if (job.status !== 'failed') return;
    await i18n.loadNamespaces('imageEditor');
    addToast({
      type: 'error',
      title: textOf('imageEditor:ai.failed'),
      message: jobFailureText(job.error ?? ''),
      duration: 0,
      replaceKey: `layer-failed-${job.error}`,
    });
  },
});

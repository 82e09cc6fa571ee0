/*
 * Finds the local file of a model and saves a copy in its existing format through a dialog.
 * Failures end in a toast, so callers needn't handle a rejection.
 */
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import { invokeMain } from '../../bridge/index.ts';
import { textOf } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import { modelPath } from './modelFiles.ts';

/** To the place that the user chooses. */
export async function downloadModel({ assetId, boardId, name }: { assetId: string; boardId: string; name: string }) {
  try {
    const localPath = await modelPath(assetId, boardId);
    const extension = /\.\w+$/.exec(localPath)?.[0] ?? '.glb';
    // For a `.glb` file, `Chair` becomes `Chair.glb`, while `Chair.GLB` stays as it is.
    const defaultName = name.toLowerCase().endsWith(extension) ? name : name + extension;
    const saved = await invokeMain('export:save-download-interactive', { source: { localPath }, defaultName });
    // Closing the dialog isn't a success either, but it must not show an error.
    if (!saved.success && !('canceled' in saved)) throw codedError(saved.error);
  } catch (error) {
    console.warn('[ai] a model could not be saved:', messageOf(error));
    addToast({ type: 'error', message: textOf('tools:threed.notDownloaded') });
  }
}

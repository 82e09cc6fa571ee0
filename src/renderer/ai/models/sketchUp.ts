/** Sends models to SketchUp, where our extension imports them. */

import { messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { invokeMain } from '../../bridge/index.ts';
import { textOf } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import { modelPath } from './modelFiles.ts';

/**
 * Looks for SketchUp first, so the model file is only resolved when something can receive it. A
 * failure in the check, in modelPath or in the transfer ends in the same error message, so callers
 * need no catch of their own.
 */
export async function sendToSketchUp({
  assetId,
  boardId,
}: {
  assetId: string;
  boardId: ProjectId | null;
}): Promise<void> {
  try {
    // A missing SketchUp is not treated as an error: the user gets a hint with a button that saves
    // the extension, and the model is not sent.
    if (!(await invokeMain('check-sketchup'))) {
      addToast({
        type: 'info',
        title: textOf('tools:threed.sketchUpAbsent'),
        message: textOf('tools:threed.sketchUpAbsentDetail'),
        duration: 0,
        actions: [{ label: textOf('tools:threed.savePlugin'), onClick: () => void savePlugin() }],
      });
      return;
    }
    await invokeMain('send-to-sketchup', await modelPath(assetId, boardId));
    addToast({ type: 'success', message: textOf('tools:threed.sketchUpSent') });
  } catch (error) {
    console.warn('[ai] a model did not get to SketchUp:', messageOf(error));
    addToast({ type: 'error', message: textOf('tools:threed.sketchUpFailed') });
  }
}

/**
 * Runs from a click on the message, long after sendToSketchUp has returned, so it has to catch its
 * own errors. An answer without `saved` shows nothing; only a rejected call counts as a failure.
 */
async function savePlugin(): Promise<void> {
  try {
    const answer = await invokeMain('download-plugin');
    if (answer.saved) addToast({ type: 'success', message: textOf('tools:threed.pluginSaved') });
  } catch (error) {
    console.warn('[ai] the extension for SketchUp could not be saved:', messageOf(error));
    addToast({ type: 'error', message: textOf('tools:threed.pluginFailed') });
  }
}

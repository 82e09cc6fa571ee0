/** Adjusts pictures directly on the board. Each result is placed beside its source. */
import type { PlainRecord } from '../../../shared/board/model.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { finishOnBoard } from '../../board/assets/finishOnBoard.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import type { SceneItem } from '../../board/canvas/scene.ts';
import { startAddition } from '../../board/clipboard/pendingAdditions.ts';
import { finalItemOf } from '../../board/nodes/picture/finalPicture.ts';
import { readPictureFile } from '../../board/nodes/picture/readPicture.ts';
import { addToast } from '../../ui/index.ts';
import { placeBeside } from '../board/places.ts';
import { type MadePicture, storeResult } from '../kit/page/saveResult.ts';
import { sourceOfNode } from '../kit/source/sourcePicture.ts';
import { failureText } from '../run/failures.ts';
import { toggleAutoAdjust } from './autoAdjust.ts';
import { warpPlanOf } from './perspective/warpPixels.ts';
import { encodePerspective, encodeRetouch, findPerspective, measurePicture } from './retouchWork.ts';
import type { RetouchSource } from './retouchWorker.ts';
import { RETOUCH_DEFAULTS, type RetouchSettings, savedSettings } from './settings.ts';

/**
 * What a tool hands over to be stored: the settings to record, and a function that makes the
 * picture, so that the encoding has not started yet when `work` returns.
 */
interface Made {
  settings: PlainRecord;
  make: () => Promise<MadePicture>;
}

/**
 * The frame that all three adjustments share. It finds the source of the item, reads its file,
 * lets `work` prepare the adjustment, and stores the result. The tools differ only in `tool` and
 * `work`.
 */
async function addBeside(
  canvas: BoardCanvasCore,
  item: SceneItem,
  tool: string,
  work: (source: RetouchSource) => Promise<Made>,
): Promise<void> {
  // Started before the first wait, so that a cancellation is also noticed while the file is being
  // read or measured.
  const addition = startAddition(canvas.board);
  // Passed on as a function, so that the place is chosen when it is asked for and not before the
  // work starts. A canceled addition gets no place and ends with an error instead.
  const place = () => {
    if (addition.isCanceled()) throw codedError('cancelled');
    return placeBeside(canvas, item);
  };
  try {
    await finishOnBoard(canvas, async () => {
      const source = await sourceOfNode(canvas, (await finalItemOf(canvas, item)).node);
      const file = await readPictureFile(canvas.assets, source.assetId);
      const made = await work({ assetId: source.assetId, file });
      const { merge } = addition;
      await storeResult({ ...made, tool, source, board: canvas.board, place, merge });
    });
  } catch (error) {
    // Without an error, the canceled picture would count as adjusted, and the next ones would still be adjusted.
    throw addition.isCanceled() ? codedError('cancelled') : error;
  } finally {
    // Runs after success, failure and cancellation alike, so that no addition stays pending.
    addition.finish();
  }
}

/**
 * The record gets the settings in their saved form, while the encoder gets the full ones.
 */
export function retouchOnBoard(canvas: BoardCanvasCore, item: SceneItem, settings: RetouchSettings): Promise<void> {
  return addBeside(canvas, item, 'retouch', async (source) => ({
    settings: savedSettings(settings),
    make: () => encodeRetouch({ source, settings }),
  }));
}

export function autoAdjustOnBoard(canvas: BoardCanvasCore, item: SceneItem): Promise<void> {
  return addBeside(canvas, item, 'retouch', async (source) => {
    // Starts from the defaults, so the result depends only on the measurements of this picture and
    // not on settings from elsewhere.
    const settings = toggleAutoAdjust(RETOUCH_DEFAULTS, (await measurePicture(source)).auto);
    return { settings: savedSettings(settings), make: () => encodeRetouch({ source, settings }) };
  });
}

export function straightenOnBoard(canvas: BoardCanvasCore, item: SceneItem): Promise<void> {
  return addBeside(canvas, item, 'perspective', async (source) => {
    // Neither result depends on the other, so both are computed at the same time. The warp plan
    // needs the two together.
    const [{ settings }, size] = await Promise.all([findPerspective(source), measurePicture(source)]);
    return { settings: { ...settings }, make: () => encodePerspective(source, warpPlanOf(size, settings)) };
  });
}

/** Shows an error notification if the work fails, but not if the user has canceled it. */
export async function withFailureShown(work: Promise<void>): Promise<void> {
  try {
    await work;
  } catch (error) {
    // `addBeside` turns any error after a cancellation into this code, so a canceled picture ends
    // here without a notification.
    if (codeOf(error) === 'cancelled') return;
    console.warn('[Retouch] a picture of the board could not be adjusted:', messageOf(error));
    addToast({ type: 'error', message: failureText(messageOf(error), 'aiTools:result.notStored') });
  }
}

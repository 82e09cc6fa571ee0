/** What the retouch pages ask of their workers. */
import { createWorkerClient } from '../../platform/workers/workerClient.ts';
import type { MadePicture } from '../kit/page/saveResult.ts';
import type { DrawPreview } from '../kit/viewer/useLivePreview.ts';
import type { AutoPerspective } from './perspective/autoPerspective.ts';
import type { WarpPlan } from './perspective/warpPixels.ts';
import type { PictureFacts, RetouchSource, RetouchTasks } from './retouchWorker.ts';
import type { RetouchSettings } from './settings.ts';

const openWorker = () =>
  createWorkerClient<RetouchTasks>(
    () => new Worker(new URL('./retouchWorker.ts', import.meta.url), { type: 'module' }),
  );

/** Two workers, because a slider must not wait until the last full-size picture is finished. */
const sketches = openWorker();
const finished = openWorker();

/** Small enough for processors without the help of a graphics card. */
const SKETCH_SIDE = 1440;
/** As large as other pictures of the pages are shown. */
const PREVIEW_SIDE = 4096;
const THUMBNAIL_SIDE = 160;

export interface RetouchRequest {
  source: RetouchSource;
  settings: RetouchSettings;
}

export const drawRetouch: DrawPreview<RetouchRequest> = (request, isFinal) =>
  isFinal
    ? finished.run('draw', { ...request, side: PREVIEW_SIDE })
    : sketches.run('draw', { ...request, side: SKETCH_SIDE });

export function drawThumbnail(request: RetouchRequest): Promise<ImageBitmap> {
  return finished.run('draw', { ...request, side: THUMBNAIL_SIDE });
}

export function measurePicture(source: RetouchSource): Promise<PictureFacts> {
  return sketches.run('measure', source);
}

export function encodeRetouch(request: RetouchRequest): Promise<MadePicture> {
  return finished.run('encode', request);
}

export function findPerspective(source: RetouchSource): Promise<AutoPerspective> {
  return sketches.run('findPerspective', source);
}

export function encodePerspective(source: RetouchSource, plan: WarpPlan): Promise<MadePicture> {
  return finished.run('warp', { source, plan });
}

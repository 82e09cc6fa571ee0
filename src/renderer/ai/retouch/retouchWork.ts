/** The interface to the workers of the retouch pages. */
import { createWorkerClient } from '../../platform/workers/workerClient.ts';
import type { MadePicture } from '../kit/page/saveResult.ts';
import type { PictureDrawing } from '../kit/viewer/LivePicture.tsx';
import type { AutoPerspective } from './perspective/autoPerspective.ts';
import type { WarpPlan } from './perspective/warpPixels.ts';
import type { PictureFacts, RetouchDrawing, RetouchSource, RetouchTasks } from './retouchWorker.ts';
import { isNeutral } from './settings.ts';

const openWorker = () =>
  createWorkerClient<RetouchTasks>(
    () => new Worker(new URL('./retouchWorker.ts', import.meta.url), { type: 'module' }),
  );

/** Previews have a worker of their own, so that a slider doesn't have to wait for a full-size picture. */
const sketches = openWorker();
const finished = openWorker();

/** Small enough for computers without a graphics card. */
const SKETCH_SIDE = 1440;
const THUMBNAIL_SIDE = 160;

export type RetouchRequest = Omit<RetouchDrawing, 'side'>;

/** The final preview is also the file that is saved. */
export const RETOUCH_DRAWING: PictureDrawing<RetouchRequest> = {
  sketch: (request) => sketches.run('draw', { ...request, side: SKETCH_SIDE }),
  finish: async (request) => (isNeutral(request.settings) ? request.source.file : (await encodeRetouch(request)).file),
};

let lastEncoded: { key: string; picture: Promise<MadePicture> } | null = null;

export function encodeRetouch({ source, settings }: RetouchRequest): Promise<MadePicture> {
  const key = JSON.stringify([source.assetId, settings]);
  if (lastEncoded?.key === key) return lastEncoded.picture;
  const picture = finished.run('encode', { source, settings });
  const encoded = { key, picture };
  lastEncoded = encoded;
  picture.catch(() => {
    if (lastEncoded === encoded) lastEncoded = null;
  });
  return picture;
}

export function drawThumbnail(request: RetouchRequest): Promise<ImageBitmap> {
  return sketches.run('draw', { ...request, side: THUMBNAIL_SIDE });
}

export function measurePicture(source: RetouchSource): Promise<PictureFacts> {
  return sketches.run('measure', source);
}

export function findPerspective(source: RetouchSource): Promise<AutoPerspective> {
  return sketches.run('findPerspective', source);
}

export function encodePerspective(source: RetouchSource, plan: WarpPlan): Promise<MadePicture> {
  return finished.run('warp', { source, plan });
}

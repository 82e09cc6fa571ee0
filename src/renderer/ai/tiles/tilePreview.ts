/** Draws tile patterns in workers. */

import { createWorkerClient } from '../../platform/workers/workerClient.ts';
import type { PictureDrawing } from '../kit/viewer/LivePicture.tsx';
import type { TileDrawing, TileTasks } from './tileWorker.ts';

const openWorker = () =>
  createWorkerClient<TileTasks>(() => new Worker(new URL('./tileWorker.ts', import.meta.url), { type: 'module' }));

/** Two workers, because a change must not wait until the last full-size picture is finished. */
const sketches = openWorker();
const finished = openWorker();

const SKETCH_SIDE = 1024;

export type TileRequest = Pick<TileDrawing, 'texture' | 'settings'>;

export const TILE_DRAWING: PictureDrawing<TileRequest & { repeats: number }> = {
  sketch: (request) => sketches.run('draw', { ...request, side: SKETCH_SIDE }),
  finish: (request) => finished.run('finish', { ...request, side: request.settings.outputSize }),
};

/** The result as a PNG, the same pixels as the preview after a moment. */
export function encodeTiles(request: TileRequest): Promise<string> {
  return finished.run('encode', { ...request, side: request.settings.outputSize });
}

/** Draws tile patterns in workers. */

import { createWorkerClient } from '../../platform/workers/workerClient.ts';
import type { PictureDrawing } from '../kit/viewer/LivePicture.tsx';
import type { TileDrawing, TileTasks } from './tileWorker.ts';

const openWorker = () =>
  createWorkerClient<TileTasks>(() => new Worker(new URL('./tileWorker.ts', import.meta.url), { type: 'module' }));

/** Previews have a worker of their own, so that a change doesn't have to wait for a full-size picture. */
const sketches = openWorker();
const finished = openWorker();

const SKETCH_SIDE = 1024;

export type TileRequest = Pick<TileDrawing, 'texture' | 'settings'>;

export const TILE_DRAWING: PictureDrawing<TileRequest & { repeats: number }> = {
  sketch: (request) => sketches.run('draw', { ...request, side: SKETCH_SIDE }),
  finish: (request) => finished.run('finish', { ...request, side: request.settings.outputSize }),
};

/** Returns the result as a PNG, with the same pixels as the final preview. */
export function encodeTiles(request: TileRequest): Promise<string> {
  return finished.run('encode', { ...request, side: request.settings.outputSize });
}

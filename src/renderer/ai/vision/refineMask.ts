/*
 * Hands a mask and a picture to a worker that refines and traces them. The worker client belongs
 * to the module, so all calls share it.
 */
import type { AlphaMask } from '../../../shared/vision/masks.ts';
import { createWorkerClient } from '../../platform/workers/workerClient.ts';
import type { MaskPolygonResult } from './masks/maskLoops.ts';
import type { AutoSelectMaskTasks } from './workers/autoSelectMaskWorker.ts';

export interface RefinedMask {
  mask: AlphaMask;
  outline: MaskPolygonResult;
}

const worker = createWorkerClient<AutoSelectMaskTasks>(
  () => new Worker(new URL('./workers/autoSelectMaskWorker.ts', import.meta.url), { type: 'module' }),
);

/** Snaps the edge of a rough selection to the edges in the photo, and traces its outline. */
export async function refineMask(
  mask: AlphaMask,
  picture: Blob | ImageBitmap,
  { guidedRefine = true, signal }: { guidedRefine?: boolean; signal?: AbortSignal } = {},
): Promise<RefinedMask> {
  // A new bitmap is made even if the caller passes one, because the transfer detaches it. The
  // caller's own picture stays usable.
  const guide = await createImageBitmap(picture);
  return worker.run('refine', { mask, guide, guidedRefine }, { signal, transfer: [guide] });
}

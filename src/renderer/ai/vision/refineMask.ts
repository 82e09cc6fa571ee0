import type { Point, Size } from '../../../shared/board/model.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { AlphaMask } from '../../../shared/vision/masks.ts';

export interface RefinedMask {
  mask: AlphaMask;
  outline: MaskPolygonResult;
}

export interface MaskPolygonResult {
  /** Points are pixel corners of the mask. */
  coordinateSpace: 'source-alpha';
  /** Closed outlines. Holes are outlines of their own, in the other direction. */
  loops: readonly (readonly Point[])[];
  metrics: MaskPolygonMetrics;
  size: Size;
}

export interface MaskPolygonMetrics {
  durationMs: number;
  inputLoopCount: number;
  inputPointCount: number;
  loopCount: number;
  outputPointCount: number;
  maxPointsPerLoop: number;
  minArea: number;
  simplifyTolerance: number;
  smoothingIterations: number;
  threshold: number;
}

/** Moves the edge of a rough selection to the edges in the photograph, and traces its outline. */
export async function refineMask(
  _mask: AlphaMask,
  _picture: Blob | ImageBitmap,
  _options: { guidedRefine?: boolean; signal?: AbortSignal } = {},
): Promise<RefinedMask> {
  throw codedError('auto_select_mask_worker_failed');
}

import type { ImageDocument } from '../../../../shared/imageEditor/imageDocument.ts';
import type { SurfaceField } from '../surfaces.ts';
import type { PsdImport } from './psdToImageDocument.ts';

/** Canvases cannot be moved between a worker and its window, bitmaps can. */
export type MovedSurface = readonly [layerId: string, field: SurfaceField, bitmap: ImageBitmap];

export interface LayeredPsd extends Omit<PsdImport, 'canvases'> {
  surfaces: readonly MovedSurface[];
}

export type PsdTasks = {
  /** The picture that the file itself has of all its layers, as PNG. */
  flat: { argument: ArrayBuffer; answer: Blob };
  layered: { argument: { bytes: ArrayBuffer; untitled: string }; answer: LayeredPsd };
  write: { argument: { doc: ImageDocument; surfaces: readonly MovedSurface[] }; answer: Blob };
};

import type { Size } from '../../../../shared/board/model.ts';
import type { ImageDocument } from '../../../../shared/imageEditor/imageDocument.ts';
import type { SurfaceField } from '../surfaces.ts';
import type { PsdImport } from './psdToImageDocument.ts';

/** A worker can't transfer a canvas to its window, but it can transfer a bitmap. */
export type MovedSurface = readonly [layerId: string, field: SurfaceField, bitmap: ImageBitmap];

/** The pixels as RGBA. Transferring the bytes costs nothing, while the window would have to copy a bitmap. */
export interface ReadSurface extends Size {
  layerId: string;
  field: SurfaceField;
  pixels: Uint8ClampedArray<ArrayBuffer>;
}

export type PsdTasks = {
  /** Returns the flattened picture that is stored in the file, as PNG. */
  flat: { argument: ArrayBuffer; answer: Blob };
  layered: {
    argument: { bytes: ArrayBuffer; untitled: string };
    answer: Omit<PsdImport, 'canvases'> & { surfaceCount: number };
  };
  /** Returns the pixels of the next layer or mask in the file that "layered" has opened. */
  nextSurface: { argument: null; answer: ReadSurface };
  write: { argument: { doc: ImageDocument; surfaces: readonly MovedSurface[] }; answer: Blob };
};

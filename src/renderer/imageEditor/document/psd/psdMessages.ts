import type { Size } from '../../../../shared/board/model.ts';
import type { ImageDocument } from '../../../../shared/imageEditor/imageDocument.ts';
import type { SurfaceField } from '../surfaces.ts';
import type { PsdImport } from './psdToImageDocument.ts';

/** Canvases cannot be moved between a worker and its window, bitmaps can. */
export type MovedSurface = readonly [layerId: string, field: SurfaceField, bitmap: ImageBitmap];

/** RGBA. Moving the bytes is free, while the window copies a bitmap when it arrives. */
export interface ReadSurface extends Size {
  layerId: string;
  field: SurfaceField;
  pixels: Uint8ClampedArray<ArrayBuffer>;
}

export type PsdTasks = {
  /** The picture that the file itself has of all its layers, as PNG. */
  flat: { argument: ArrayBuffer; answer: Blob };
  layered: {
    argument: { bytes: ArrayBuffer; untitled: string };
    answer: Omit<PsdImport, 'canvases'> & { surfaceCount: number };
  };
  /** The pixels of the file that "layered" has opened. Each call reads the next ones. */
  nextSurface: { argument: null; answer: ReadSurface };
  write: { argument: { doc: ImageDocument; surfaces: readonly MovedSurface[] }; answer: Blob };
};

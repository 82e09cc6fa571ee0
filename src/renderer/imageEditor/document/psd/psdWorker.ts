/*
 * Reads and writes Photoshop files in a worker, as tasks that the window calls. An import with
 * layers takes several calls: `layered` returns the document and the number of surfaces, whose
 * compressed pixels stay in `waiting`, and each `nextSurface` then decodes and hands over one of
 * them. `flat` and `write` don't touch that list. Errors of the library while reading are turned
 * into one error code.
 */
import {
  getCompositeImageData,
  getLayerImageData,
  getLayerMaskImageData,
  initializeCanvas,
  type Psd,
  type Layer as PsdLayer,
  type ReadOptions,
  readPsd,
  writePsd,
} from 'ag-psd';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { serveTasks } from '../../../platform/workers/serveTasks.ts';
import { type Canvas, createCanvas, createSurfaceStore, penOf } from '../surfaces.ts';
import { imageDocumentToPsd } from './imageDocumentToPsd.ts';
import { exceedsImportLimits } from './psdLimits.ts';
import type { PsdTasks } from './psdMessages.ts';
import {
  convertPsd,
  type PsdPixels,
  type PsdSurface,
  psdPixelsToImageData,
  readPsdSurface,
} from './psdToImageDocument.ts';

const STRUCTURE: ReadOptions = { skipLayerImageData: true, skipCompositeImageData: true };

/**
 * Ids above this one count as pixels of the layer itself, for example -1, 0 and 1. The mask needs
 * exactly this id.
 */
const USER_MASK = -2;

/** Keeps the pixels compressed until they are needed. */
const ENCODED: PsdPixels = {
  // The last resort is for the layer that `convertPsd` creates from the flattened picture. It has
  // no raw channels, but its image data is already decoded.
  ofLayer: (layer) =>
    hasChannel(layer, (id) => id > USER_MASK) && hasArea(layer)
      ? () => getLayerImageData(layer)
      : layer.imageData
        ? () => layer.imageData
        : null,
  ofMask: (layer) =>
    layer.mask && hasChannel(layer, (id) => id === USER_MASK) && hasArea(layer.mask)
      ? () => getLayerMaskImageData(layer)
      : null,
};

function hasChannel({ rawData }: PsdLayer, isWanted: (id: number) => boolean): boolean {
  return rawData?.channels.some(({ id, data }) => isWanted(id) && data !== undefined) ?? false;
}

/**
 * Missing edges count as 0, so a layer or mask without a box has no area.
 */
function hasArea({ left = 0, top = 0, right = 0, bottom = 0 }: Pick<PsdLayer, 'left' | 'top' | 'right' | 'bottom'>) {
  return right > left && bottom > top;
}

/** The remaining pixels of the file that is being imported. */
let waiting: PsdSurface[] = [];

// By default, the library creates canvases with `document`, which doesn't exist in a worker.
initializeCanvas(
  (width, height) => createCanvas(width, height) as unknown as HTMLCanvasElement,
  (width, height) => new ImageData(width, height),
);

serveTasks<PsdTasks>({
  async flat(bytes) {
    const psd = read(bytes, { skipLayerImageData: true });
    const { imageData, width, height } = psd;
    if (!imageData || !hasFlatPicture(psd)) throw codedError('psd_unreadable');
    const canvas = createCanvas(width, height);
    penOf(canvas).putImageData(psdPixelsToImageData(imageData, penOf(canvas)), 0, 0);
    return canvas.convertToBlob({ type: 'image/png' });
  },

  layered({ bytes, untitled }) {
    // Reads the file without pixels first, so that one that is too large is rejected before its
    // channels are loaded.
    const structure = read(bytes, STRUCTURE);
    // This stays outside `damagedIfFailed`, which would replace the error code with
    // `psd_unreadable`.
    if (exceedsImportLimits(structure)) throw codedError('psd_too_large');
    return damagedIfFailed(() => {
      const layers = convertPsd(read(bytes, { useRawData: true, skipCompositeImageData: true }), { untitled }, ENCODED);
      // If no layer has pixels, the file is read again together with its flattened picture.
      const { surfaces, ...converted } = layers.surfaces.length > 0 ? layers : convertFlat(bytes, untitled);
      waiting = surfaces;
      return { ...converted, surfaceCount: surfaces.length };
    });
  },

  nextSurface(_, { transfer }) {
    // Surfaces come in the order of the conversion. Each is removed before it is decoded, so a
    // failed one isn't tried again.
    const surface = waiting.shift();
    if (!surface) throw codedError('psd_unreadable');
    const { layerId, field } = surface;
    const { width, height, data } = damagedIfFailed(() => readPsdSurface(surface, createCanvas));
    // Transferring moves the memory instead of copying it, so the pixels can't be used here
    // afterwards.
    transfer(data.buffer);
    return { layerId, field, width, height, pixels: data as Uint8ClampedArray<ArrayBuffer> };
  },

  write({ doc, surfaces }) {
    const store = createSurfaceStore();
    for (const [id, field, bitmap] of surfaces) store.assign(id, field, canvasOf(bitmap));
    // With `noBackground`, an opaque layer at the bottom remains a normal layer.
    const bytes = writePsd(imageDocumentToPsd(doc, store), { noBackground: true });
    return new Blob([bytes], { type: 'image/vnd.adobe.photoshop' });
  },
});

function convertFlat(bytes: ArrayBuffer, untitled: string) {
  const psd = read(bytes, { useRawData: true });
  // A file without layers uses its flattened picture even if the flag says that it is empty, as
  // there is nothing else to show.
  const imageData = (!psd.children?.length || hasFlatPicture(psd)) && getCompositeImageData(psd);
  return convertPsd(imageData ? { ...psd, imageData } : psd, { untitled }, ENCODED);
}

/** Without this flag, the file contains an empty picture instead of a flattened one. */
const hasFlatPicture = ({ imageResources }: Psd) => imageResources?.versionInfo?.hasRealMergedData !== false;

/**
 * `options` come last and can override these defaults.
 */
function read(bytes: ArrayBuffer, options: ReadOptions): Psd {
  return damagedIfFailed(() =>
    readPsd(bytes, { skipThumbnail: true, skipLinkedFilesData: true, useImageData: true, ...options }),
  );
}

/** Treats any error of the library as a damaged file. */
function damagedIfFailed<Result>(task: () => Result): Result {
  try {
    return task();
  } catch (error) {
    throw codedError('psd_unreadable', { cause: error });
  }
}

function canvasOf(bitmap: ImageBitmap): Canvas {
  const canvas = createCanvas(bitmap.width, bitmap.height);
  penOf(canvas).drawImage(bitmap, 0, 0);
  // Frees the memory of the bitmap at once. Its size has to be read before, since a closed bitmap
  // is 0x0.
  bitmap.close();
  return canvas;
}

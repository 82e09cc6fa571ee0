import { initializeCanvas, type Psd, type ReadOptions, readPsd, writePsd } from 'ag-psd';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { serveTasks } from '../../../platform/workers/serveTasks.ts';
import { type Canvas, createCanvas, createSurfaceStore, penOf } from '../surfaces.ts';
import { imageDocumentToPsd } from './imageDocumentToPsd.ts';
import { exceedsImportLimits } from './psdLimits.ts';
import type { PsdTasks } from './psdMessages.ts';
import { psdPixelsToImageData, psdToImageDocument } from './psdToImageDocument.ts';

const STRUCTURE: ReadOptions = { skipLayerImageData: true, skipCompositeImageData: true };

initializeCanvas(
  (width, height) => createCanvas(width, height) as unknown as HTMLCanvasElement,
  (width, height) => new ImageData(width, height),
);

serveTasks<PsdTasks>({
  async flat(bytes) {
    const { imageData, width, height, imageResources } = read(bytes, { skipLayerImageData: true });
    // Without this mark, programs store an empty picture beside the layers.
    if (!imageData || imageResources?.versionInfo?.hasRealMergedData === false) throw codedError('psd_unreadable');
    const canvas = createCanvas(width, height);
    penOf(canvas).putImageData(psdPixelsToImageData(imageData, penOf(canvas)), 0, 0);
    return canvas.convertToBlob({ type: 'image/png' });
  },

  layered({ bytes, untitled }, { transfer }) {
    if (exceedsImportLimits(read(bytes, STRUCTURE))) throw codedError('psd_too_large');
    const { canvases, ...imported } = convert(read(bytes, {}), untitled);
    const surfaces = canvases.map(([id, field, canvas]) => [id, field, canvas.transferToImageBitmap()] as const);
    transfer(...surfaces.map(([, , bitmap]) => bitmap));
    return { ...imported, surfaces };
  },

  write({ doc, surfaces }) {
    const store = createSurfaceStore();
    for (const [id, field, bitmap] of surfaces) store.assign(id, field, canvasOf(bitmap));
    const bytes = writePsd(imageDocumentToPsd(doc, store), { noBackground: true });
    return new Blob([bytes], { type: 'image/vnd.adobe.photoshop' });
  },
});

/** Any failure of the reader means a damaged file, or one that nobody should try again. */
function read(bytes: ArrayBuffer, options: ReadOptions): Psd {
  try {
    return readPsd(bytes, { skipThumbnail: true, skipLinkedFilesData: true, useImageData: true, ...options });
  } catch (error) {
    throw codedError('psd_unreadable', { cause: error });
  }
}

function convert(psd: Psd, untitled: string) {
  try {
    return psdToImageDocument(psd, { createCanvas, untitled });
  } catch (error) {
    throw codeOf(error) ? error : codedError('psd_unreadable', { cause: error });
  }
}

function canvasOf(bitmap: ImageBitmap): Canvas {
  const canvas = createCanvas(bitmap.width, bitmap.height);
  penOf(canvas).drawImage(bitmap, 0, 0);
  bitmap.close();
  return canvas;
}

/** Imports and exports Photoshop files. Each call uses a new worker, so that its memory is freed afterwards. */
import { codeOf } from '../../../../shared/errors/codedError.ts';
import { mapLayers, type TextLayer, walkLayers } from '../../../../shared/imageEditor/imageDocument.ts';
import { createWorkerClient } from '../../../platform/workers/workerClient.ts';
import { composeDocument } from '../compositing/composeDocument.ts';
import { drawTextLayer, textBounds } from '../compositing/textLayers.ts';
import { createRasterLayer } from '../documentActions.ts';
import type { EditorDocument, SurfaceTriple } from '../editorDocument.ts';
import {
  type Canvas,
  canvasOfPixels,
  createCanvas,
  createSurfaceStore,
  penOf,
  type SurfaceField,
} from '../surfaces.ts';
import type { MovedSurface, PsdTasks } from './psdMessages.ts';
import type { PsdImport } from './psdToImageDocument.ts';

export function isPsdFile({ name, type }: Pick<File, 'name' | 'type'>): boolean {
  return /\.psd$/i.test(name) || type === 'image/vnd.adobe.photoshop';
}

interface ImportOptions {
  untitled: string;
  onProgress?: ((done: number, total: number) => void) | undefined;
}

/** Rejects with "psd_unreadable" or "psd_too_large". */
export async function importPsd(file: Blob, { untitled, onProgress }: ImportOptions): Promise<PsdImport> {
  const bytes = await file.arrayBuffer();
  return inWorker(async (worker) => {
    const { surfaceCount, ...imported } = await worker.run('layered', { bytes, untitled }, { transfer: [bytes] });
    const canvases: SurfaceTriple[] = [];
    for (let done = 0; done < surfaceCount; done += 1) {
      onProgress?.(done, surfaceCount);
      const { layerId, field, width, height, pixels } = await worker.run('nextSurface', null);
      canvases.push([layerId, field, await canvasOfPixels(new ImageData(pixels, width, height))]);
    }
    return { ...imported, canvases };
  });
}

/** Returns the whole picture as PNG. Rejects with "psd_unreadable" or "psd_too_large". */
export async function flattenPsd(file: Blob): Promise<Blob> {
  const bytes = await file.arrayBuffer();
  try {
    return await inWorker((worker) => worker.run('flat', bytes, { transfer: [bytes] }));
  } catch (error) {
    if (codeOf(error) !== 'psd_unreadable') throw error;
    // Photoshop stores no flattened picture if "Maximize compatibility" is off, so draw the layers instead.
    const { doc, canvases } = await importPsd(file, { untitled: '' });
    const surfaces = createSurfaceStore();
    for (const [layerId, field, canvas] of canvases) surfaces.assign(layerId, field, canvas);
    return composeDocument(doc, surfaces).convertToBlob({ type: 'image/png' });
  }
}

export async function exportPsd({ state, surfaces }: Pick<EditorDocument, 'state' | 'surfaces'>): Promise<Blob> {
  const drawn = new Map<string, Canvas>();
  const { doc } = state.getState();
  const layers = mapLayers(doc.layers, (layer) => {
    if (layer.type !== 'text') return layer;
    const { canvas, box } = drawText(layer);
    drawn.set(layer.id, canvas);
    const { type: _, ...raster } = createRasterLayer(layer.name, box);
    const { id, visible, opacity, blend, clipped, mask } = layer;
    return {
      type: 'raster',
      ...raster,
      id,
      visible,
      opacity,
      blend,
      ...(clipped && { clipped }),
      ...(mask && { mask }),
    };
  });
  const moved: Promise<MovedSurface>[] = [];
  const move = (id: string, field: SurfaceField, canvas: Canvas | undefined) => {
    if (canvas) moved.push(createImageBitmap(canvas).then((bitmap) => [id, field, bitmap] as const));
  };
  for (const { id } of walkLayers(layers)) {
    const entry = surfaces.get(id);
    move(id, 'canvas', drawn.get(id) ?? entry?.canvas);
    move(id, 'maskCanvas', entry?.maskCanvas);
  }
  const bitmaps = await Promise.all(moved);
  const transfer = bitmaps.map(([, , bitmap]) => bitmap);
  return inWorker((worker) => worker.run('write', { doc: { ...doc, layers }, surfaces: bitmaps }, { transfer }));
}

type PsdWorker = ReturnType<typeof createWorkerClient<PsdTasks>>;

async function inWorker<Answer>(task: (worker: PsdWorker) => Promise<Answer>): Promise<Answer> {
  const worker = createWorkerClient<PsdTasks>(
    () => new Worker(new URL('./psdWorker.ts', import.meta.url), { type: 'module' }),
  );
  try {
    return await task(worker);
  } finally {
    worker.stop();
  }
}

function drawText(layer: TextLayer) {
  const box = textBounds(layer);
  const canvas = createCanvas(box.width, box.height);
  const pen = penOf(canvas);
  pen.translate(-box.x, -box.y);
  drawTextLayer(pen, layer);
  return { canvas, box };
}

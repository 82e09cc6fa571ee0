/** Loads the pixels of a saved document. */
import { createPermits } from '../../../../shared/async/permits.ts';
import { type ImageDocument, type StoredSurface, walkLayers } from '../../../../shared/imageEditor/imageDocument.ts';
import type { SurfaceTriple } from '../editorDocument.ts';
import { createCanvas, penOf, type SurfaceField } from '../surfaces.ts';
import type { SavedSurfaces } from './surfaceTiles.ts';

export interface PixelSource {
  /** Reads a stored tile. */
  readTile(assetId: string): Promise<Blob>;
  onProgress?(done: number, total: number): void;
}

const READS_AT_ONCE = 6;

export async function readSurfaces(doc: ImageDocument, source: PixelSource) {
  const canvases: SurfaceTriple[] = [];
  const saved = new Map<string, StoredSurface>();
  const permits = createPermits(READS_AT_ONCE);
  const tasks: (() => Promise<void>)[] = [];
  let done = 0;

  function add(layerId: string, field: SurfaceField, stored: StoredSurface | null | undefined): void {
    if (!stored) return;
    const canvas = createCanvas(stored.width, stored.height);
    canvases.push([layerId, field, canvas]);
    saved.set(`${layerId}:${field === 'canvas' ? 'pixels' : 'mask'}`, stored);
    for (const { col, row, assetId } of stored.tiles) {
      tasks.push(async () => {
        const bitmap = await createImageBitmap(await source.readTile(assetId));
        penOf(canvas).drawImage(bitmap, col * stored.tile, row * stored.tile);
        bitmap.close();
      });
    }
  }

  for (const layer of walkLayers(doc.layers)) {
    if (layer.type === 'raster') add(layer.id, 'canvas', layer.pixels);
    if (layer.mask) add(layer.id, 'maskCanvas', layer.mask.pixels);
  }
  await Promise.all(
    tasks.map((task) =>
      permits.run(async () => {
        await task();
        done += 1;
        source.onProgress?.(done, tasks.length);
      }),
    ),
  );
  return { canvases, saved: saved as SavedSurfaces };
}

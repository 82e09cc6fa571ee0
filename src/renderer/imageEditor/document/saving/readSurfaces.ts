/** Loads the pixels of a saved document. */
import { createPermits } from '../../../../shared/async/permits.ts';
import { type ImageDocument, type StoredSurface, walkLayers } from '../../../../shared/imageEditor/imageDocument.ts';
import type { SurfaceTriple } from '../editorDocument.ts';
import { createCanvas, penOf, type SurfaceField } from '../surfaces.ts';
import type { SavedSurfaces } from './surfaceTiles.ts';

export interface PixelSource {
  /** Reads a stored tile. If it returns null, this part of the layer stays transparent. */
  readTile(assetId: string): Promise<Blob | null>;
  onProgress?(done: number, total: number): void;
}

const READS_AT_ONCE = 6;

/**
 * Creates one canvas for each stored surface and queues one task per tile. All tasks are queued
 * before the first one runs, so `total` stays constant. A tile that returns null still counts as
 * done, but a read or decoding error rejects the whole call.
 */
export async function readSurfaces(doc: ImageDocument, source: PixelSource) {
  const canvases: SurfaceTriple[] = [];
  const saved = new Map<string, StoredSurface>();
  const permits = createPermits(READS_AT_ONCE);
  const tasks: (() => Promise<void>)[] = [];
  let done = 0;

  function add(layerId: string, field: SurfaceField, stored: StoredSurface | null | undefined): void {
    if (!stored) return;
    const canvas = createCanvas(stored.width, stored.height);
    // Must have the same form as the keys in `surfaceTiles.ts`, which are split at the colon to
    // find the layer.
    const key = `${layerId}:${field === 'canvas' ? 'pixels' : 'mask'}`;
    canvases.push([layerId, field, canvas]);
    saved.set(key, stored);
    for (const { col, row, assetId } of stored.tiles) {
      tasks.push(async () => {
        const file = await source.readTile(assetId);
        // The canvas stays in `canvases`, but its surface is no longer listed as saved.
        // `createSurfaceTiles` then cuts all its tiles again instead of reusing a reference to the
        // missing one.
        if (!file) return void saved.delete(key);
        const bitmap = await createImageBitmap(file);
        const [x, y] = [col * stored.tile, row * stored.tile];
        // Tiles at the right and bottom edges are cut off: with a width of 1300 and tiles of 512,
        // column 2 starts at 1024 and is 276 wide.
        const width = Math.min(stored.tile, stored.width - x);
        const height = Math.min(stored.tile, stored.height - y);
        // For example, a 512 × 276 picture for a 276 × 512 place. The areas must be equal, because
        // `ImageData` throws if the number of bytes does not fit its size.
        if (bitmap.width !== width && bitmap.width * bitmap.height === width * height) {
          penOf(canvas).putImageData(new ImageData(pixelsOf(bitmap), width, height), x, y);
        } else penOf(canvas).drawImage(bitmap, x, y);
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

/**
 * Older versions stored a wide and a high tile of one color as the same picture. Its pixels are complete, but have to be
 * arranged in other rows.
 */
function pixelsOf(bitmap: ImageBitmap) {
  const canvas = createCanvas(bitmap.width, bitmap.height);
  penOf(canvas).drawImage(bitmap, 0, 0);
  return penOf(canvas).getImageData(0, 0, bitmap.width, bitmap.height).data;
}

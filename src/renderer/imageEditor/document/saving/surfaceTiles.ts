/**
 * Divides the pixels of an open document into tiles, which is how they are stored. Only tiles that have been painted on
 * since the last time are checked again.
 */
import { createPermits } from '../../../../shared/async/permits.ts';
import type { Rect } from '../../../../shared/board/geometry/rects.ts';
import {
  findLayer,
  type ImageDocument,
  mapLayers,
  type StoredSurface,
  type StoredTile,
  walkLayers,
} from '../../../../shared/imageEditor/imageDocument.ts';
import { assetIdsOf } from '../../../../shared/imageEditor/imageDocumentShape.ts';
import { slicesOf } from '../../../../shared/records/slices.ts';
import { createWorkerClient } from '../../../platform/workers/workerClient.ts';
import type { EditorDocument, PixelChange } from '../editorDocument.ts';
import { type Canvas, penOf, type SurfaceField } from '../surfaces.ts';
import type { TileTasks } from './tileMessages.ts';

interface KnownSurface {
  canvas: Canvas;
  version: number;
  stored: StoredSurface;
  /** The keys ("column:row") of the tiles that were painted on, or 'all'. */
  stale: Set<string> | 'all';
}

/** Keyed by "<layer id>:pixels" and "<layer id>:mask". */
export type SavedSurfaces = ReadonlyMap<string, StoredSurface | null>;

export interface DocumentTiles {
  /** The document, with references to the stored pixels. */
  doc: ImageDocument;
  surfaces: SavedSurfaces;
}

export type SurfaceTiles = ReturnType<typeof createSurfaceTiles>;

const SMALL_TILE = 512;
const LARGE_TILE = 1024;
const LARGE_DOCUMENT = 32_000_000;
/** Limits how many tiles are read at a time, so that the window stays responsive. */
const TILES_AT_ONCE = 4;
const WORKERS = 3;

/**
 * `saved` describes the stored pixels of the opened document. `unsaved` contains the tiles that are not on the server
 * yet.
 */
export function createSurfaceTiles(
  editor: EditorDocument,
  saved: SavedSurfaces = new Map(),
  unsaved: Map<string, Uint8Array> = new Map(),
) {
  const { state, surfaces, onPixels } = editor;
  const workers = Array.from({ length: WORKERS }, () =>
    createWorkerClient<TileTasks>(() => new Worker(new URL('./tileWorker.ts', import.meta.url), { type: 'module' })),
  );
  const permits = createPermits(WORKERS);
  let turn = 0;

  function nextWorker() {
    turn += 1;
    return workers[turn % WORKERS] as (typeof workers)[number];
  }
  const known = new Map<string, KnownSurface>();
  /** Maps the SHA-256 of the pixels to the asset id. */
  const assets = new Map<string, string>();
  /** The tiles in `unsaved` that have already been uploaded. */
  const uploaded = new Set<string>();

  noteSaved(saved);

  function noteSaved(surfaces: SavedSurfaces): void {
    known.clear();
    for (const [key, stored] of surfaces) {
      const { canvas, version } = surfaceOf(key);
      if (canvas && stored) known.set(key, { canvas, version, stored, stale: new Set() });
      for (const { sha256, assetId } of stored?.tiles ?? []) assets.set(sha256, assetId);
    }
  }

  function surfaceOf(key: string): { canvas: Canvas | undefined; version: number } {
    const [layerId = '', field] = key.split(':');
    const entry = surfaces.get(layerId);
    if (field === 'mask') return { canvas: entry?.maskCanvas, version: entry?.maskVersion ?? 0 };
    return { canvas: entry?.canvas, version: entry?.version ?? 0 };
  }

  const stop = onPixels(({ layerId, field, area }: PixelChange) => {
    if (layerId && area) {
      const surface = known.get(keyOf(layerId, field));
      if (surface) note(surface, layerId, field, area);
      return;
    }
    for (const [key, surface] of known) {
      const { canvas, version } = surfaceOf(key);
      if (surface.canvas !== canvas || surface.version !== version) surface.stale = 'all';
    }
  });

  function note(surface: KnownSurface, layerId: string, field: SurfaceField, area: Rect): void {
    surface.version = surfaceOf(keyOf(layerId, field)).version;
    if (surface.stale === 'all' || area.width <= 0) return;
    const layer = findLayer(state.getState().doc.layers, layerId);
    const { x = 0, y = 0 } = (field === 'maskCanvas' ? layer?.mask : (layer as Partial<Rect> | undefined)) ?? {};
    const { tile } = surface.stored;
    const [left, top] = [Math.floor((area.x - x) / tile), Math.floor((area.y - y) / tile)];
    for (let row = top; row * tile < area.y - y + area.height; row += 1) {
      for (let col = left; col * tile < area.x - x + area.width; col += 1) surface.stale.add(`${col}:${row}`);
    }
  }

  /** Returns the tiles that must be checked again, or null if there are no pixels. */
  function staleTilesOf(key: string, tile: number) {
    const { canvas, version } = surfaceOf(key);
    if (!canvas) return null;
    const before = known.get(key);
    const stored = before?.canvas === canvas && before.version === version ? before.stored : null;
    const stale = before?.stale === 'all' ? null : before?.stale;
    const earlier = stored && stale ? stored : null;
    const side = earlier?.tile ?? tile;
    const places: { col: number; row: number }[] = [];
    if (earlier && stale?.size === 0) return { canvas, version, earlier, side, places };
    for (let row = 0; row * side < canvas.height; row += 1) {
      for (let col = 0; col * side < canvas.width; col += 1)
        if (!earlier || stale?.has(`${col}:${row}`)) places.push({ col, row });
    }
    return { canvas, version, earlier, side, places };
  }

  async function cut(key: string, tile: number): Promise<StoredSurface | null> {
    const found = staleTilesOf(key, tile);
    if (!found) {
      known.delete(key);
      return null;
    }
    const { canvas, version, earlier, side, places } = found;
    if (earlier && places.length === 0) return earlier;
    const { width, height } = canvas;
    // Strokes from now on belong to the next save.
    const next: KnownSurface = {
      canvas,
      version,
      stored: earlier ?? { width, height, tile: side, tiles: [] },
      stale: new Set(),
    };
    known.set(key, next);
    const tiles = new Map<string, StoredTile>(next.stored.tiles.map((each) => [`${each.col}:${each.row}`, each]));
    try {
      const slices = slicesOf(places, TILES_AT_ONCE);
      const encoded = await Promise.all(slices.map((slice) => permits.run(() => encode(canvas, side, slice))));
      for (const tile of encoded.flat()) tiles.set(`${tile.col}:${tile.row}`, tile);
    } catch (error) {
      next.stale = 'all';
      throw error;
    }
    next.stored = { width, height, tile: side, tiles: [...tiles.values()] };
    return next.stored;
  }

  async function encode(canvas: Canvas, side: number, places: readonly { col: number; row: number }[]) {
    // Reading pixels during a stroke would make the brush lag.
    await editor.idle();
    // Pixels are read directly: `createImageBitmap` would copy the whole canvas, even for a small part of it.
    const cuts = places.map(({ col, row }) => {
      const [x, y] = [col * side, row * side];
      const size = { width: Math.min(side, canvas.width - x), height: Math.min(side, canvas.height - y) };
      return { col, row, ...size, pixels: penOf(canvas).getImageData(x, y, size.width, size.height).data };
    });
    const transfer = cuts.map(({ pixels }) => pixels.buffer);
    const encoded = await nextWorker().run('encode', { tiles: cuts, known: assets }, { transfer });
    return encoded.map(({ bytes, ...tile }) => {
      if (bytes) unsaved.set(tile.assetId, bytes);
      assets.set(tile.sha256, tile.assetId);
      return tile;
    });
  }

  /** Deletes tiles that are no longer needed. Otherwise, each stroke would use more memory until the next save. */
  function forgetUnused(): void {
    // This includes layers that undo can restore.
    const used = new Set([...known.values()].flatMap(({ stored }) => stored.tiles.map(({ assetId }) => assetId)));
    for (const [sha256, assetId] of assets) {
      if (used.has(assetId) || !unsaved.delete(assetId)) continue;
      assets.delete(sha256);
      uploaded.delete(assetId);
    }
  }

  return {
    /** Call this after the document was replaced by another saved version, with the stored pixels of that version. */
    noteSaved,
    /** Returns a consistent state of the document, taken between two strokes. */
    async collect(): Promise<DocumentTiles> {
      for (;;) {
        await editor.idle();
        const { doc, revision } = state.getState();
        const tile = doc.width * doc.height > LARGE_DOCUMENT ? LARGE_TILE : SMALL_TILE;
        const keys = [...walkLayers(doc.layers)].flatMap((layer) => [
          ...(layer.type === 'raster' ? [`${layer.id}:pixels`] : []),
          ...(layer.mask ? [`${layer.id}:mask`] : []),
        ]);
        const saved = new Map<string, StoredSurface | null>();
        for (const key of keys) saved.set(key, await cut(key, tile));
        if (state.getState().revision !== revision || editor.isPainting()) continue;
        forgetUnused();
        return { doc: applySavedLayerPixels(doc, saved), surfaces: saved };
      }
    },
    unsaved: unsaved as ReadonlyMap<string, Uint8Array>,
    /** Returns the sizes of the document's tiles that are not saved on the server, by asset id. */
    unsavedSizes(doc: ImageDocument): Map<string, number> {
      const used = [...assetIdsOf(doc)].flatMap((assetId) => {
        const bytes = unsaved.get(assetId);
        return bytes ? [[assetId, bytes.length] as const] : [];
      });
      return new Map(used);
    },
    /**
     * Marks a tile as uploaded. The working copy still keeps it until a saved document refers to it, because the server
     * may delete unused tiles.
     */
    markUploaded: (assetId: string) => void uploaded.add(assetId),
    isUploaded: (assetId: string): boolean => uploaded.has(assetId),
    /** Call this after the document was saved. */
    forgetUploaded(): void {
      for (const assetId of uploaded) unsaved.delete(assetId);
      uploaded.clear();
    },
    /**
     * Makes the next `collect` encode these tiles again, because the server has lost them. They can get new asset ids: the
     * browser that encoded them first may have compressed the same pixels differently.
     */
    encodeAgain(lost: ReadonlySet<string>): void {
      for (const assetId of lost) uploaded.delete(assetId);
      const isGone = (assetId: string) => lost.has(assetId) && !unsaved.has(assetId);
      for (const [sha256, assetId] of assets) if (isGone(assetId)) assets.delete(sha256);
      for (const { stored, stale } of known.values()) {
        if (stale === 'all') continue;
        for (const { col, row, assetId } of stored.tiles) if (isGone(assetId)) stale.add(`${col}:${row}`);
      }
    },
    close(): void {
      stop();
      for (const worker of workers) worker.stop();
    },
  };
}

function keyOf(layerId: string, field: SurfaceField): string {
  return `${layerId}:${field === 'canvas' ? 'pixels' : 'mask'}`;
}

/** A raster layer without pixels becomes empty. */
export function applySavedLayerPixels(doc: ImageDocument, saved: SavedSurfaces): ImageDocument {
  const layers = mapLayers(doc.layers, (layer) => {
    const pixels = saved.get(`${layer.id}:pixels`);
    const mask = saved.get(`${layer.id}:mask`);
    const masked = mask !== undefined && layer.mask ? { ...layer, mask: { ...layer.mask, pixels: mask } } : layer;
    if (pixels === undefined || masked.type !== 'raster') return masked;
    return pixels ? { ...masked, pixels } : { ...masked, x: 0, y: 0, width: 0, height: 0, pixels: null };
  });
  return { ...doc, layers };
}

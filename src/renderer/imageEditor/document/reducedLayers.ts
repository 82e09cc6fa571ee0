/**
 * Caches copies of large layers at 1/2, 1/4, 1/8 and so on of their size, for drawing them at a small zoom. After a
 * stroke, only the painted area is updated.
 */
import { pause } from '../../../shared/async/pause.ts';
import { type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import { type Canvas, createCanvas, inBands, penOf, type SurfaceStore } from './surfaces.ts';

interface Reduced {
  original: Canvas;
  version: number;
  /** The first copy has half the size, and each further copy has half the size of the one before. */
  levels: Canvas[];
  /** The area that was painted since the copies were drawn. */
  stale: Rect | null;
}

export type ReducedLayers = ReturnType<typeof createReducedLayers>;

export function createReducedLayers(surfaces: SurfaceStore) {
  const layers = new Map<string, Reduced>();

  function knownOf(layerId: string, canvas: Canvas): Reduced {
    const version = surfaces.get(layerId)?.version ?? 0;
    const before = layers.get(layerId);
    if (before?.original === canvas && before.version === version) return before;
    const known = { original: canvas, version, levels: [], stale: null };
    layers.set(layerId, known);
    return known;
  }

  /** Returns null if the smallest copy is already small enough. */
  function nextLevelOf({ original, levels }: Reduced): Canvas | null {
    const source = levels.at(-1) ?? original;
    if (source.width < 64 || source.height < 64) return null;
    return createCanvas(Math.ceil(source.width / 2), Math.ceil(source.height / 2));
  }

  /** Returns false if no further copy is needed or if the layer has changed in the meantime. */
  async function addLevelSlowly(known: Reduced, isCurrent: () => boolean): Promise<boolean> {
    const target = nextLevelOf(known);
    if (!target) return false;
    const { version, levels } = known;
    const level = levels.length;
    const source = levels.at(-1) ?? known.original;
    const { width } = source;
    await inBands(source, (top, rows) =>
      penOf(target).drawImage(source, 0, top, width, rows, 0, top / 2, width / 2, rows / 2),
    );
    if (!isCurrent() || known.version !== version || known.stale || levels.length !== level) return false;
    levels.push(target);
    return true;
  }

  function draw({ original, levels }: Reduced, level: number, area: Rect): void {
    const source = levels[level - 1] ?? original;
    const target = levels[level];
    if (!target) return;
    const factor = 2 ** (level + 1);
    const left = Math.max(0, Math.floor(area.x / factor) - 1);
    const top = Math.max(0, Math.floor(area.y / factor) - 1);
    const width = Math.min(target.width, Math.ceil((area.x + area.width) / factor) + 1) - left;
    const height = Math.min(target.height, Math.ceil((area.y + area.height) / factor) + 1) - top;
    if (width <= 0 || height <= 0) return;
    const part = width < target.width || height < target.height;
    const shown = part ? copyOf(source, { x: left * 2, y: top * 2, width: width * 2, height: height * 2 }) : source;
    const pen = penOf(target);
    pen.clearRect(left, top, width, height);
    // Because the copy has exactly half the size, each pixel is the average of four pixels.
    pen.drawImage(shown, left, top, shown.width / 2, shown.height / 2);
  }

  /** Redraws the painted area once per frame, even after several strokes. */
  function drawStale(known: Reduced): void {
    const { stale } = known;
    known.stale = null;
    if (stale) for (const level of known.levels.keys()) draw(known, level, stale);
  }

  return {
    /** Returns the smallest copy that still has enough pixels for `scale`, or the layer itself. */
    pick(layerId: string, canvas: Canvas, scale: number): Canvas {
      const wanted = levelFor(scale);
      if (wanted < 1) return canvas;
      const known = knownOf(layerId, canvas);
      drawStale(known);
      while (known.levels.length < wanted) {
        const level = nextLevelOf(known);
        if (!level) break;
        known.levels.push(level);
        draw(known, known.levels.length - 1, { x: 0, y: 0, width: canvas.width, height: canvas.height });
      }
      return known.levels[Math.min(wanted, known.levels.length) - 1] ?? canvas;
    },
    /** Call this after painting. `area` is in pixels of the layer. */
    refresh(layerId: string, area: Rect): void {
      const known = layers.get(layerId);
      if (!known || surfaces.get(layerId)?.canvas !== known.original) return;
      if (area.width > 0) known.stale = unionOf(known.stale ? [known.stale, area] : [area]);
      known.version = surfaces.get(layerId)?.version ?? 0;
    },
    /** Creates the copies in small steps, so that the window stays responsive. */
    async prepare(scale: number): Promise<void> {
      const wanted = levelFor(scale);
      for (const [layerId, { canvas }] of [...surfaces.surfaces]) {
        if (!canvas || wanted < 1) continue;
        const known = knownOf(layerId, canvas);
        while (known.levels.length < wanted && (await addLevelSlowly(known, () => layers.get(layerId) === known)));
        this.pick(layerId, canvas, scale);
        await pause(0);
      }
    },
  };
}

/** Returns how many times a layer is halved for this scale. */
function levelFor(scale: number): number {
  return Math.floor(Math.log2(1 / scale) + 1e-6);
}

/**
 * Reads only the needed part. If a canvas is alternately painted on and used as a source, the browser copies the whole
 * canvas each time.
 */
function copyOf(source: Canvas, { x, y, width, height }: Rect): Canvas {
  const copy = createCanvas(Math.min(width, source.width - x), Math.min(height, source.height - y));
  penOf(copy).putImageData(penOf(source).getImageData(x, y, copy.width, copy.height), 0, 0);
  return copy;
}

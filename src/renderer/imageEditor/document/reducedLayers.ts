/** Copies of large layers at a half, a quarter and so on of their size, for showing them small. A stroke updates them in place. */
import { pause } from '../../../shared/async/pause.ts';
import { type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import { type Canvas, createCanvas, inBands, penOf, type SurfaceStore } from './surfaces.ts';

interface Reduced {
  original: Canvas;
  version: number;
  /** The first one has half the size. */
  levels: Canvas[];
  /** Painted since the levels were drawn. */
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

  /** Null if the last one is small enough for everything. */
  function nextLevelOf({ original, levels }: Reduced): Canvas | null {
    const source = levels.at(-1) ?? original;
    if (source.width < 64 || source.height < 64) return null;
    return createCanvas(Math.ceil(source.width / 2), Math.ceil(source.height / 2));
  }

  /** False if there is none to add, or if the layer has changed meanwhile. */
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
    // At exactly half the size, this is the average of four pixels.
    pen.drawImage(shown, left, top, shown.width / 2, shown.height / 2);
  }

  /** Several strokes of one frame are drawn together. */
  function drawStale(known: Reduced): void {
    const { stale } = known;
    known.stale = null;
    if (stale) for (const level of known.levels.keys()) draw(known, level, stale);
  }

  return {
    /** The smallest copy that is not smaller than `scale`, or the layer itself. */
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
    /** After painting in `area` of the layer's own pixels. */
    refresh(layerId: string, area: Rect): void {
      const known = layers.get(layerId);
      if (!known || surfaces.get(layerId)?.canvas !== known.original) return;
      if (area.width > 0) known.stale = unionOf(known.stale ? [known.stale, area] : [area]);
      known.version = surfaces.get(layerId)?.version ?? 0;
    },
    /** Makes the copies in small steps, so that the window can react meanwhile. */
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

/** How often a layer is halved for this scale. */
function levelFor(scale: number): number {
  return Math.floor(Math.log2(1 / scale) + 1e-6);
}

/** The browser copies a whole canvas that is drawn and painted in turn. Reading only a part avoids that. */
function copyOf(source: Canvas, { x, y, width, height }: Rect): Canvas {
  const copy = createCanvas(Math.min(width, source.width - x), Math.min(height, source.height - y));
  penOf(copy).putImageData(penOf(source).getImageData(x, y, copy.width, copy.height), 0, 0);
  return copy;
}

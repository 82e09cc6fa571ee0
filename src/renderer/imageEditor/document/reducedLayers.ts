/** Copies of large layers at a half, a quarter and so on of their size, for showing them small. A stroke updates them in place. */
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import { type Canvas, createCanvas, penOf, type SurfaceStore } from './surfaces.ts';

interface Reduced {
  original: Canvas;
  version: number;
  /** The first one has half the size. */
  levels: Canvas[];
}

export function createReducedLayers(surfaces: SurfaceStore) {
  const layers = new Map<string, Reduced>();

  function draw({ original, levels }: Reduced, level: number, area: Rect): void {
    const source = levels[level - 1] ?? original;
    const target = levels[level];
    if (!target) return;
    const factor = 2 ** (level + 1);
    const left = Math.floor(area.x / factor) - 1;
    const top = Math.floor(area.y / factor) - 1;
    const width = Math.ceil((area.x + area.width) / factor) + 1 - left;
    const height = Math.ceil((area.y + area.height) / factor) + 1 - top;
    const pen = penOf(target);
    pen.save();
    pen.beginPath();
    pen.rect(left, top, width, height);
    pen.clip();
    pen.clearRect(left, top, width, height);
    // At exactly half the size, this is the average of four pixels.
    pen.drawImage(source, 0, 0, source.width / 2, source.height / 2);
    pen.restore();
  }

  return {
    /** The smallest copy that is not smaller than `scale`, or the layer itself. */
    pick(layerId: string, canvas: Canvas, scale: number): Canvas {
      const wanted = Math.floor(Math.log2(1 / scale) + 1e-6);
      if (wanted < 1) return canvas;
      const version = surfaces.get(layerId)?.version ?? 0;
      let known = layers.get(layerId);
      if (known?.original !== canvas || known.version !== version) {
        known = { original: canvas, version, levels: [] };
        layers.set(layerId, known);
      }
      for (let level = known.levels.length; level < wanted; level += 1) {
        const source = known.levels[level - 1] ?? canvas;
        if (source.width < 64 || source.height < 64) break;
        known.levels.push(createCanvas(Math.ceil(source.width / 2), Math.ceil(source.height / 2)));
        draw(known, level, { x: 0, y: 0, width: canvas.width, height: canvas.height });
      }
      return known.levels[Math.min(wanted, known.levels.length) - 1] ?? canvas;
    },
    /** After painting in `area` of the layer's own pixels. */
    refresh(layerId: string, area: Rect): void {
      const known = layers.get(layerId);
      if (!known || surfaces.get(layerId)?.canvas !== known.original) return;
      if (area.width > 0) for (const level of known.levels.keys()) draw(known, level, area);
      known.version = surfaces.get(layerId)?.version ?? 0;
    },
    clear: () => layers.clear(),
  };
}

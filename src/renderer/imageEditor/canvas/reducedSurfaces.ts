/** Smaller copies of layers: zoomed out, a large document would otherwise read all of its pixels for each frame. */
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import { type Canvas, createCanvas, penOf } from '../document/surfaces.ts';

interface Reduced {
  canvas: Canvas;
  /** How often its sides were halved. */
  level: number;
  version: number;
}

export type ReducedSurfaces = ReturnType<typeof createReducedSurfaces>;

export function createReducedSurfaces() {
  const copies = new WeakMap<Canvas, Reduced>();

  /** The layer with its sides halved `level` times. */
  function read(source: Canvas, version: number, level: number): Canvas {
    if (level <= 0) return source;
    const known = copies.get(source);
    if (known?.level === level && known.version === version) return known.canvas;
    const canvas = halved(source, { x: 0, y: 0, width: source.width, height: source.height }, level);
    copies.set(source, { canvas, level, version });
    return canvas;
  }

  /** After a change within `rect`, so that the copy isn't made anew. */
  function patch(source: Canvas, version: number, rect: Rect): void {
    const known = copies.get(source);
    if (!known) return;
    const { level, canvas } = known;
    const side = 2 ** level;
    const [x, y] = [Math.floor(rect.x / side), Math.floor(rect.y / side)];
    const right = Math.min(canvas.width, Math.ceil((rect.x + rect.width) / side));
    const bottom = Math.min(canvas.height, Math.ceil((rect.y + rect.height) / side));
    if (right > x && bottom > y) {
      const area = { x: x * side, y: y * side, width: (right - x) * side, height: (bottom - y) * side };
      const pen = penOf(canvas);
      pen.clearRect(x, y, right - x, bottom - y);
      pen.drawImage(halved(source, area, level), x, y);
    }
    known.version = version;
  }

  return { read, patch };
}

/** Halving step by step takes the mean of all pixels, so that thin lines stay. */
function halved(source: Canvas, area: Rect, level: number): Canvas {
  let { x, y, width, height } = area;
  let current = source;
  for (let step = 0; step < level; step += 1) {
    const next = createCanvas(Math.ceil(width / 2), Math.ceil(height / 2));
    penOf(next).drawImage(current, x, y, width, height, 0, 0, width / 2, height / 2);
    [x, y, width, height] = [0, 0, width / 2, height / 2];
    current = next;
  }
  return current;
}

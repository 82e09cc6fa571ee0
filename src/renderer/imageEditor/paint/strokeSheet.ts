/**
 * Collects the dabs of one stroke separately from the layer. Otherwise, a transparent stroke would get more opaque
 * where it crosses itself.
 */
import { overlaps, type Rect } from '../../../shared/board/geometry/rects.ts';
import { type Canvas, createCanvas, type Pen, penOf } from '../document/surfaces.ts';

/**
 * Several small canvases are used, because a browser copies the whole canvas if it is alternately changed and used as a
 * source.
 */
const SIDE = 512;

export function createStrokeSheet() {
  const tiles = new Map<string, { canvas: Canvas; area: Rect }>();

  function tilesIn({ x, y, width, height }: Rect) {
    const found: { canvas: Canvas; area: Rect }[] = [];
    for (let row = Math.floor(y / SIDE); row * SIDE < y + height; row += 1) {
      for (let col = Math.floor(x / SIDE); col * SIDE < x + width; col += 1) {
        const key = `${col}:${row}`;
        const area = { x: col * SIDE, y: row * SIDE, width: SIDE, height: SIDE };
        const tile = tiles.get(key) ?? { canvas: createCanvas(SIDE, SIDE), area };
        tiles.set(key, tile);
        found.push(tile);
      }
    }
    return found;
  }

  return {
    /** `draw` uses document pixels. */
    mark(area: Rect, draw: (pen: Pen) => void): void {
      for (const tile of tilesIn(area)) {
        const pen = penOf(tile.canvas);
        pen.save();
        pen.translate(-tile.area.x, -tile.area.y);
        draw(pen);
        pen.restore();
      }
    },
    drawTo(pen: Pen, area: Rect): void {
      for (const tile of tiles.values()) {
        if (overlaps(tile.area, area)) pen.drawImage(tile.canvas, tile.area.x, tile.area.y);
      }
    },
  };
}

/**
 * Draws the strokes of the brush, the eraser and the clone stamp. A stroke consists of many dabs along the path of the
 * pointer.
 */
import { expandRect, type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import type { Point } from '../../../shared/board/model.ts';
import type { Painting } from '../document/painting.ts';
import { type Canvas, createCanvas, type Pen, penOf } from '../document/surfaces.ts';
import { type BrushShape, createTip, spacingOf } from './brushes.ts';
import { createStrokeSheet } from './strokeSheet.ts';

export interface StrokeOptions extends BrushShape {
  color: string;
  /** The opacity of the whole stroke, from 0 to 1. */
  opacity: number;
  /** The opacity of a single dab, from 0 to 1. Slow movements cover more. */
  flow: number;
  erases?: boolean;
  /** For the clone stamp: draws the copied pixels of an area, instead of a color. */
  copyFrom?: (pen: Pen, area: Rect) => void;
}

export interface BrushPoint extends Point {
  /** From 0 to 1. A mouse always paints at full size, because it reports no pressure. */
  pressure: number;
}

export function createBrushStroke(painting: Painting, options: StrokeOptions) {
  const { opacity, flow, erases = false, copyFrom } = options;
  const tip = createTip(options, options.color);
  const sheet = createStrokeSheet();
  const spacing = spacingOf(options);
  let last: BrushPoint | null = null;
  /** The distance since the last dab. */
  let rest = 0;

  function dab(pen: Pen, { x, y, pressure }: BrushPoint): void {
    const side = tip.width * pressure;
    const area = { x: x - side / 2, y: y - side / 2, width: side, height: side };
    pen.globalAlpha = flow;
    if (copyFrom) pen.drawImage(copied(area), area.x, area.y);
    else pen.drawImage(tip, area.x, area.y, side, side);
  }

  function copied(area: Rect): Canvas {
    const canvas = createCanvas(Math.ceil(area.width), Math.ceil(area.height));
    const pen = penOf(canvas);
    pen.save();
    pen.translate(-area.x, -area.y);
    copyFrom?.(pen, area);
    pen.restore();
    pen.globalCompositeOperation = 'destination-in';
    pen.drawImage(tip, 0, 0, area.width, area.height);
    return canvas;
  }

  function dabsTo(next: BrushPoint): BrushPoint[] {
    if (!last) return [next];
    const [dx, dy] = [next.x - last.x, next.y - last.y];
    const length = Math.hypot(dx, dy);
    const dabs: BrushPoint[] = [];
    let way = spacing - rest;
    for (; way <= length; way += spacing) {
      const share = way / length;
      const pressure = last.pressure + (next.pressure - last.pressure) * share;
      dabs.push({ x: last.x + dx * share, y: last.y + dy * share, pressure });
    }
    rest = length - (way - spacing);
    return dabs;
  }

  return {
    /** Draws all points of one animation frame together. */
    moveTo(points: readonly BrushPoint[]): void {
      const dabs = points.flatMap((point) => {
        const found = dabsTo(point);
        last = point;
        return found;
      });
      const reach = tip.width / 2 + 1;
      const area = unionOf(dabs.map(({ x, y }) => expandRect({ x, y, width: 0, height: 0 }, reach)));
      if (!area) return;
      sheet.mark(area, (pen) => {
        for (const point of dabs) dab(pen, point);
      });
      painting.restore(area);
      painting.draw(area, (pen) => {
        pen.globalAlpha = opacity;
        pen.globalCompositeOperation = erases ? 'destination-out' : 'source-over';
        sheet.drawTo(pen, area);
      });
    },
    commit: () => painting.commit(),
    cancel: () => painting.cancel(),
  };
}

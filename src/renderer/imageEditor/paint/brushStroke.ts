/** Paints with the brush, the eraser and the clone stamp: all of them leave marks along the way of the pointer. */
import { grown, type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import type { Point } from '../../../shared/board/model.ts';
import type { Painting } from '../document/painting.ts';
import { type Canvas, createCanvas, type Pen, penOf } from '../document/surfaces.ts';
import { type BrushShape, createTip, spacingOf } from './brushes.ts';
import { createStrokeSheet } from './strokeSheet.ts';

export interface StrokeOptions extends BrushShape {
  color: string;
  /** Of the whole stroke, 0 to 1. */
  opacity: number;
  /** Of a single dab, 0 to 1. Slow movements cover more. */
  flow: number;
  erases?: boolean;
  /** The clone stamp paints what this gives for a place instead of a color. */
  copyFrom?: (pen: Pen, area: Rect) => void;
}

export interface BrushPoint extends Point {
  /** 0 to 1. A mouse has no pressure, so that it always paints in full size. */
  pressure: number;
}

export function createBrushStroke(painting: Painting, options: StrokeOptions) {
  const { opacity, flow, erases = false, copyFrom } = options;
  const tip = createTip(options, options.color);
  const sheet = createStrokeSheet();
  const spacing = spacingOf(options);
  let last: BrushPoint | null = null;
  /** The way since the last dab. */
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
    /** Several points of one frame are drawn at once. */
    moveTo(points: readonly BrushPoint[]): void {
      const dabs = points.flatMap((point) => {
        const found = dabsTo(point);
        last = point;
        return found;
      });
      const reach = tip.width / 2 + 1;
      const area = unionOf(dabs.map(({ x, y }) => grown({ x, y, width: 0, height: 0 }, reach)));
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

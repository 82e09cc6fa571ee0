/*
 * Splits the text of a layer into measured lines, paints them on a canvas and works out the area
 * they cover. Painting and bounds share one layout, so both start from the same line widths and
 * line distance. That layout is relative to the anchor: the matrix applies around the anchor
 * first, and the position of the layer is added afterwards.
 */
import type { Rect } from '../../../../shared/board/geometry/rects.ts';
import type { TextLayer } from '../../../../shared/imageEditor/imageDocument.ts';
import { createCanvas, type Pen, penOf } from '../surfaces.ts';

export interface TextLayout {
  lines: readonly { text: string; width: number }[];
  /** The distance between two lines. */
  step: number;
  /** The box relative to the anchor of the layer, before its matrix is applied. */
  box: Rect;
}

export function layoutTextLayer(pen: Pen, layer: TextLayer): TextLayout {
  const { text, size, leading, align } = layer;
  pen.font = fontOf(layer);
  const lines = text.split(/\r\n|\r|\n/).map((line) => ({ text: line, width: pen.measureText(line).width }));
  // The leading is a percentage of the font size. Size 20 with leading 150 gives a step of 30, so
  // three lines make a box 2 * 30 + 1.2 * 20 = 84 high.
  const step = (size * leading) / 100;
  // Empty text still yields one line of width 0, so the minimum keeps the box from having no
  // width.
  const width = Math.max(1, ...lines.map((line) => line.width));
  return {
    lines,
    step,
    box: { x: startOf(align, width), y: 0, width, height: (lines.length - 1) * step + 1.2 * size },
  };
}

export function drawTextLayer(pen: Pen, layer: TextLayer): void {
  const { x, y, matrix, size, align, color, underline, strike } = layer;
  const { lines, step } = layoutTextLayer(pen, layer);
  pen.save();
  pen.translate(x, y);
  if (matrix) pen.transform(...matrix);
  pen.font = fontOf(layer);
  pen.fillStyle = color;
  pen.textBaseline = 'top';
  const thickness = Math.max(1, size / 16);
  for (const [index, { text, width }] of lines.entries()) {
    const top = index * step;
    // Lines are aligned one by one around the anchor: a centered line of width 80 starts at -40, a
    // right-aligned one at -80.
    const left = startOf(align, width);
    pen.fillText(text, left, top);
    if (underline) pen.fillRect(left, top + 1.05 * size, width, thickness);
    if (strike) pen.fillRect(left, top + 0.55 * size, width, thickness);
  }
  pen.restore();
}

export function fontOf({ italic, bold, size, font }: TextLayer): string {
  // Font names with digits or Korean letters are only valid in quotes.
  return `${italic ? 'italic ' : ''}${bold ? 'bold ' : ''}${size}px "${font.replace(/["\\]/g, '')}", sans-serif`;
}

function startOf(align: TextLayer['align'], width: number): number {
  if (align === 'center') return -width / 2;
  return align === 'right' ? -width : 0;
}

/** Returns the box of the text in whole document pixels. Letters can extend slightly beyond their lines. */
export function textBounds(layer: TextLayer): Rect {
  const { box } = layoutTextLayer(penOf(createCanvas(1, 1)), layer);
  const reach = layer.size / 4;
  const matrix = new DOMMatrix(layer.matrix ? [...layer.matrix] : undefined);
  // A matrix can rotate or skew the box, so the extremes must be taken from all four transformed
  // corners.
  const corners = [box.x - reach, box.x + box.width + reach].flatMap((x) =>
    [box.y - reach, box.y + box.height + reach].map((y) => matrix.transformPoint({ x, y })),
  );
  const left = Math.floor(layer.x + Math.min(...corners.map(({ x }) => x)));
  const top = Math.floor(layer.y + Math.min(...corners.map(({ y }) => y)));
  const right = Math.ceil(layer.x + Math.max(...corners.map(({ x }) => x)));
  const bottom = Math.ceil(layer.y + Math.max(...corners.map(({ y }) => y)));
  return { x: left, y: top, width: right - left, height: bottom - top };
}

import type { Rect } from '../../../../shared/board/geometry/rects.ts';
import type { TextLayer } from '../../../../shared/imageEditor/imageDocument.ts';
import type { Pen } from '../surfaces.ts';

export interface TextLayout {
  lines: readonly { text: string; width: number }[];
  /** The distance of two lines. */
  step: number;
  /** Around the anchor of the layer, without its matrix. */
  box: Rect;
}

export function layoutTextLayer(pen: Pen, layer: TextLayer): TextLayout {
  const { text, size, leading, align } = layer;
  pen.font = fontOf(layer);
  const lines = text.split(/\r\n|\r|\n/).map((line) => ({ text: line, width: pen.measureText(line).width }));
  const step = (size * leading) / 100;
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
    const left = startOf(align, width);
    pen.fillText(text, left, top);
    if (underline) pen.fillRect(left, top + 1.05 * size, width, thickness);
    if (strike) pen.fillRect(left, top + 0.55 * size, width, thickness);
  }
  pen.restore();
}

export function fontOf({ italic, bold, size, font }: TextLayer): string {
  // Quotes keep names with digits or Korean letters valid.
  return `${italic ? 'italic ' : ''}${bold ? 'bold ' : ''}${size}px "${font.replace(/["\\]/g, '')}", sans-serif`;
}

function startOf(align: TextLayer['align'], width: number): number {
  if (align === 'center') return -width / 2;
  return align === 'right' ? -width : 0;
}

/** The mark that a brush leaves with each dab. */
import { type Canvas, createCanvas, penOf } from '../document/surfaces.ts';

export interface BrushShape {
  /** The diameter in pixels of the document. */
  size: number;
  /** 0 to 1. How much of the mark is solid. */
  hardness: number;
}

/** Of the size of the brush. Closer dabs cost time and look the same. */
const SPACING = 0.08;

export function spacingOf({ size }: BrushShape): number {
  return Math.max(0.5, size * SPACING);
}

export function createTip({ size, hardness }: BrushShape, color: string): Canvas {
  // A pixel of room on each side for the smooth edge.
  const side = Math.ceil(size) + 2;
  const canvas = createCanvas(side, side);
  const pen = penOf(canvas);
  const middle = side / 2;
  const radius = Math.max(0.5, size / 2);
  const gradient = pen.createRadialGradient(middle, middle, 0, middle, middle, radius + 0.5);
  const solid = Math.min(hardness, (radius - 0.5) / (radius + 0.5));
  gradient.addColorStop(0, 'black');
  for (let step = 0; step <= 8; step += 1) {
    // A smooth fall without a visible ring at its start and end.
    const share = step / 8;
    const alpha = (1 + Math.cos(Math.PI * share)) / 2;
    gradient.addColorStop(Math.min(1, solid + (1 - solid) * share), `rgb(0 0 0 / ${alpha})`);
  }
  pen.fillStyle = gradient;
  pen.fillRect(0, 0, side, side);
  pen.globalCompositeOperation = 'source-in';
  pen.fillStyle = color;
  pen.fillRect(0, 0, side, side);
  return canvas;
}

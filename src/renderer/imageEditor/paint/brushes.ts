/** Creates the shape of a single dab. */
import { type Canvas, createCanvas, penOf } from '../document/surfaces.ts';

export interface BrushShape {
  /** The diameter in document pixels. */
  size: number;
  /** The share of the dab that is solid, from 0 to 1. */
  hardness: number;
}

/**
 * The distance between two dabs, as a share of the brush size. A smaller distance takes more time and looks the same.
 */
const SPACING = 0.08;

export function spacingOf({ size }: BrushShape): number {
  return Math.max(0.5, size * SPACING);
}

export function createTip({ size, hardness }: BrushShape, color: string): Canvas {
  // Adds one pixel on each side for the antialiased edge.
  const side = Math.ceil(size) + 2;
  const canvas = createCanvas(side, side);
  const pen = penOf(canvas);
  const middle = side / 2;
  const radius = Math.max(0.5, size / 2);
  const gradient = pen.createRadialGradient(middle, middle, 0, middle, middle, radius + 0.5);
  const solid = Math.min(hardness, (radius - 0.5) / (radius + 0.5));
  gradient.addColorStop(0, 'black');
  for (let step = 0; step <= 8; step += 1) {
    // A smooth falloff, without a visible ring where it starts and ends.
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

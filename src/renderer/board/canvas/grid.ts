/** The grid has fine lines, which fade with the zoom, and coarse lines at four times their distance. */
import type { Size } from '../../../shared/board/model.ts';

export const MAJOR_EVERY = 4;
const GAP = 16;
/** The fine lines fade in between these distances, in window pixels. */
const FAINT = 10;
const CLEAR = 40;

/** Returns the grid distance in board units and the opacity of the fine lines in percent. */
export function gridAt(zoom: number): { gap: number; strength: number } {
  let gap = GAP;
  while (gap * zoom < FAINT) gap *= MAJOR_EVERY;
  while (gap * zoom >= FAINT * MAJOR_EVERY) gap /= MAJOR_EVERY;
  const strength = Math.round((100 * (gap * zoom - FAINT)) / (CLEAR - FAINT));
  return { gap, strength: Math.min(100, Math.max(0, strength)) };
}

/** Returns the SVG path of the grid. It starts at the top left corner, where lines of both grids cross. */
export function gridPath(step: number, { width, height }: Size): string {
  const lines: string[] = [];
  for (let left = 0; left < width; left += step) lines.push(`M${Math.round(left)} 0v${height}`);
  for (let top = 0; top < height; top += step) lines.push(`M0 ${Math.round(top)}h${width}`);
  return lines.join('');
}

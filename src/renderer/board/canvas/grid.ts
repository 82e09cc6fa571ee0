/** Two line grids: a fine one whose lines come and go with the zoom, and one of four times its gap. */
import type { Size } from '../../../shared/board/model.ts';

export const MAJOR_EVERY = 4;
const GAP = 16;
/** Between these the fine lines fade in; in window pixels. */
const FAINT = 10;
const CLEAR = 40;

/** The gap on the board, and the strength of the fine lines in per cent. */
export function gridAt(zoom: number): { gap: number; strength: number } {
  let gap = GAP;
  while (gap * zoom < FAINT) gap *= MAJOR_EVERY;
  while (gap * zoom >= FAINT * MAJOR_EVERY) gap /= MAJOR_EVERY;
  const strength = Math.round((100 * (gap * zoom - FAINT)) / (CLEAR - FAINT));
  return { gap, strength: Math.min(100, Math.max(0, strength)) };
}

/** From the upper left corner on, where a line of both grids runs. */
export function gridPath(step: number, { width, height }: Size): string {
  const lines: string[] = [];
  for (let left = 0; left < width; left += step) lines.push(`M${Math.round(left)} 0v${height}`);
  for (let top = 0; top < height; top += step) lines.push(`M0 ${Math.round(top)}h${width}`);
  return lines.join('');
}

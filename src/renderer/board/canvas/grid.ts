/** How wide the fine lines of the backdrop stand, and how strong they are. */

export const MAJOR_EVERY = 4;
const GAP = 16;
/** Between these the fine lines fade in; in window pixels. */
const FAINT = 10;
const CLEAR = 40;

export function gridAt(zoom: number): { gap: number; strength: number } {
  let gap = GAP;
  while (gap * zoom < FAINT) gap *= MAJOR_EVERY;
  while (gap * zoom >= FAINT * MAJOR_EVERY) gap /= MAJOR_EVERY;
  const strength = Math.round((100 * (gap * zoom - FAINT)) / (CLEAR - FAINT));
  return { gap, strength: Math.min(100, Math.max(0, strength)) };
}

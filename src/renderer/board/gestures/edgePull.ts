import { CLICK_DISTANCE } from './gesture.ts';

/** The distance from an edge at which scrolling starts, in window pixels. */
const EDGE = 32;

/**
 * Returns how fast a drag near an edge scrolls, from -1 (towards `start`) to 1 (towards `end`). `from` is where the pointer
 * was pressed: a click near an edge doesn't scroll, and a drag that starts there scrolls only when it moves closer to it.
 */
export function edgePull(place: number, { from, start, end }: { from: number; start: number; end: number }): number {
  const before = Math.min(start + EDGE, from - CLICK_DISTANCE) - place;
  const after = place - Math.max(end - EDGE, from + CLICK_DISTANCE);
  return Math.min(1, Math.max(0, after) / EDGE) - Math.min(1, Math.max(0, before) / EDGE);
}

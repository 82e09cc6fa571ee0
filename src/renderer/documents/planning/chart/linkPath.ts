import type { ChartBar } from './chartLayout.ts';

export interface PlacedBar extends ChartBar {
  /** The vertical center of the row. */
  y: number;
}

const STEP = 8;
const ROW_GAP = 14;

/** Returns an SVG path from the end of one bar to the start of another. */
export function linkPath(source: PlacedBar, target: PlacedBar): string {
  const [from, to] = [source.x + source.width, target.x];
  if (to - from >= STEP * 2) return `M${from} ${source.y}H${from + STEP}V${target.y}H${to}`;
  const between = source.y + (target.y > source.y ? ROW_GAP : -ROW_GAP);
  return `M${from} ${source.y}H${from + STEP}V${between}H${to - STEP}V${target.y}H${to}`;
}

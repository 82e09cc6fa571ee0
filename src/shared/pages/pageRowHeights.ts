/** Heights of table rows in pixels, stored in a prop of the table: "[null,64]" gives the second row a height. */
import { listOf, parsedJson } from '../records/looseValues.ts';

export const PAGE_ROW_HEIGHTS_PROP = 'rowHeights';

export type RowHeights = (number | null)[];

const MIN_HEIGHT = 24;
const MAX_HEIGHT = 2_000;

export function parseRowHeights(value: unknown): RowHeights {
  const heights = typeof value === 'string' && value ? listOf(parsedJson(value)) : [];
  return heights.map((height) => (typeof height === 'number' ? clampRowHeight(height) : null));
}

export function serializeRowHeights(heights: RowHeights): string {
  const kept = heights.slice(0, heights.findLastIndex((height) => height !== null) + 1);
  return kept.length > 0 ? JSON.stringify(kept) : '';
}

export function clampRowHeight(height: number): number {
  return Math.round(Math.min(MAX_HEIGHT, Math.max(MIN_HEIGHT, height)));
}

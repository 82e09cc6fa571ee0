/**
 * The lines of table cells, stored in the table as JSON: a list for each row with an entry for each of its cells. An
 * entry has one letter for each side, from the top clockwise.
 */
import { listOf } from '../records/looseValues.ts';

export const CELL_BORDERS_PROP = 'cellBorders';

export type CellGrid = (string | null)[][];

/** Null means a cell with default lines. */
export const BORDER_KINDS = { '-': 'default', t: 'thick', d: 'dotted', n: 'none' } as const;
export type BorderKind = (typeof BORDER_KINDS)[keyof typeof BORDER_KINDS];
const BORDERS = /^[-tdn]{4}$/;

export function parseBorderGrid(value: unknown): CellGrid {
  try {
    const rows = listOf(JSON.parse(typeof value === 'string' && value ? value : '[]'));
    return rows.map((row) => listOf(row).map((entry) => (BORDERS.test(String(entry)) ? String(entry) : null)));
  } catch {
    return []; // If it is damaged, the table has its default borders.
  }
}

export function serializeBorderGrid(grid: CellGrid): string {
  const rows = grid.map((row) => row.slice(0, row.findLastIndex(Boolean) + 1));
  const kept = rows.slice(0, rows.findLastIndex((row) => row.length > 0) + 1);
  return kept.length ? JSON.stringify(kept) : '';
}

/** Returns the line of each side, or null for a cell with default lines. */
export function cellBordersOf(entry: string | null | undefined) {
  if (!entry) return null;
  const [top, right, bottom, left] = [...entry].map((letter) => BORDER_KINDS[letter as keyof typeof BORDER_KINDS]);
  return { top, right, bottom, left };
}

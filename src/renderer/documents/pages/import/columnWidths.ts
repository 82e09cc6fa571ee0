/** Computes the column widths of an imported table, in pixels. */
import { widthOfText } from './textWidth.ts';

/** Damaged files can contain any number. */
export const MAX_COLUMNS = 200;

export interface CellWidth {
  column: number;
  colspan: number;
  width: number;
}

/** A merged cell only contains the width of its columns together. Returns 0 for unknown widths. */
export function columnWidthsOf(count: number, cells: readonly CellWidth[]): number[] {
  const widths = new Map(
    cells.filter(({ width }) => width > 0).map((cell) => [`${cell.column} ${cell.colspan}`, cell]),
  );
  /** The left edge of each column, and the right edge of the table. */
  const edges: (number | undefined)[] = [0, ...Array.from({ length: count }, () => undefined)];
  let isChanged = true;
  while (isChanged) {
    isChanged = false;
    for (const { column, colspan, width } of widths.values()) {
      const [left, right] = [edges[column], edges[column + colspan]];
      if (column + colspan > count || (left === undefined) === (right === undefined)) continue;
      if (left === undefined) edges[column] = Number(right) - width;
      else edges[column + colspan] = left + width;
      isChanged = true;
    }
  }
  return Array.from({ length: count }, (_, column) => {
    const start = edges.findLastIndex((edge, index) => index <= column && edge !== undefined);
    const end = edges.findIndex((edge, index) => index > column && edge !== undefined);
    // Columns that are always merged share their width equally.
    return end < 0 ? 0 : Math.max(0, (Number(edges[end]) - Number(edges[start])) / (end - start));
  });
}

/** The width of a table on A4 paper. */
export const ROOM = 650;
/** The padding and border of a cell. */
const CELL_PADDING = 22;
/** Longer words, for example web addresses, may be broken. */
const MAX_WORD = 16;
/** Korean text can break within a word, but in short words like "수량" that looks like an error. */
const UNBROKEN = /[!-~¡-ÿ₩㎀-㏟]+|(?<![가-힣])[가-힣]{1,3}(?![가-힣])/g;

/**
 * The text of a page is larger than that of most files, so narrow columns would break numbers and words in the middle.
 * Such columns take some width from the others.
 */
export function withRoomForWords(widths: readonly number[], textsOf: (column: number) => readonly string[]): number[] {
  const needed = widths.map((_, column) => {
    const words = textsOf(column).flatMap((text) => text.match(UNBROKEN) ?? []);
    return Math.max(0, ...words.filter((word) => word.length <= MAX_WORD).map(widthOfText)) + CELL_PADDING;
  });
  if (widths.some((width) => width <= 0)) return [...widths];
  const wanted = widths.map((width, column) => Math.max(width, needed[column] ?? 0));
  const tooWide = sumOf(wanted) - Math.max(ROOM, sumOf(widths));
  if (tooWide <= 0) return wanted;
  const spare = wanted.map((width, column) => width - (needed[column] ?? 0));
  const share = Math.min(1, tooWide / (sumOf(spare) || 1));
  return wanted.map((width, column) => width - (spare[column] ?? 0) * share);
}

function sumOf(values: readonly number[]): number {
  return values.reduce((sum, value) => sum + value, 0);
}

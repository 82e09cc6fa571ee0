/**
 * Vertical alignment and line spacing of table cells, stored in the table as JSON. For example, [[null,"b2"],["m"]] is
 * a plain cell and a bottom-aligned cell with double spacing, followed by a middle-aligned cell in the next row.
 */
import { parsedJson, recordOf } from '../records/looseValues.ts';
import { normalizeLineSpacing } from './pageSpacingContract.ts';

export const PAGE_CELL_FORMAT_PROP = 'cellFormat';
export const PAGE_CELL_VALIGNS = Object.freeze(['top', 'middle', 'bottom'] as const);
export type PageCellValign = (typeof PAGE_CELL_VALIGNS)[number];

export interface PageCellFormat {
  valign: PageCellValign;
  line: number | null;
}

/** Null means a cell without special formats. */
export type CellFormatGrid = (string | null)[][];

const LETTERS = { top: '-', middle: 'm', bottom: 'b' } as const;
const CODE = /^([-mb])(\d+(?:\.\d+)?)?$/;

export function cleanCellFormatCode(value: unknown): string | null {
  return cellFormatCode(cellFormatOf(value));
}

export function cellFormatCode(format: unknown): string | null {
  const { valign, line } = recordOf(format);
  const letter = valign === 'middle' || valign === 'bottom' ? LETTERS[valign] : LETTERS.top;
  const spacing = normalizeLineSpacing(line);
  return letter === LETTERS.top && spacing === null ? null : `${letter}${spacing ?? ''}`;
}

export function cellFormatOf(code: unknown): PageCellFormat {
  const [, letter, line] = (typeof code === 'string' && CODE.exec(code)) || [];
  return {
    valign: PAGE_CELL_VALIGNS.find((name) => LETTERS[name] === letter) ?? 'top',
    line: normalizeLineSpacing(line),
  };
}

export function parseCellFormats(value: unknown): CellFormatGrid {
  const grid = typeof value === 'string' && value ? parsedJson(value) : null;
  if (!Array.isArray(grid)) return [];
  return grid.map((row) => (Array.isArray(row) ? row.map(cleanCellFormatCode) : []));
}

/** Omits plain cells at the end of a row and plain rows at the end of the table. */
export function serializeCellFormats(grid: CellFormatGrid): string {
  const rows = withoutEnd(
    grid.map((row) => withoutEnd(row.map(cleanCellFormatCode), (code) => code === null)),
    (row) => row.length === 0,
  );
  return rows.length > 0 ? JSON.stringify(rows) : '';
}

export function normalizeCellFormats(value: unknown): string {
  return serializeCellFormats(parseCellFormats(value));
}

export function cellFormatStyleText(code: unknown): string {
  const { valign, line } = cellFormatOf(code);
  return [valign !== 'top' && `vertical-align: ${valign}`, line && `line-height: ${line}`].filter(Boolean).join('; ');
}

function withoutEnd<Item>(items: readonly Item[], isPlain: (item: Item) => boolean): Item[] {
  return items.slice(0, items.findLastIndex((item) => !isPlain(item)) + 1);
}

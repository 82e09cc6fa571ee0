/** Creates workbooks without the sheet editor, either empty or from a table. */
import { amountCell } from './amountCell.ts';
import type { CellSnapshot, SheetSnapshot, WorkbookSnapshot } from './workbookSnapshot.ts';

export type CellValue = string | number | boolean | null;

const ROWS = 1000;
const COLUMNS = 26;
const CELL_TYPES = { string: 1, number: 2, boolean: 3 } as const;
/** Wide enough for a date and for ₩100,000,000. The editor shows longer numbers as "####". */
export const COLUMN_WIDTH = 140;

/** Strings that start with "=" are treated as formulas. */
export function newWorkbook(sheetName: string, rows: readonly (readonly CellValue[])[] = []): WorkbookSnapshot {
  const sheet = {
    id: 'sheet1',
    name: sheetName,
    cellData: Object.fromEntries(rows.map((row, index) => [index, cellsOf(row)])),
    rowCount: Math.max(ROWS, rows.length),
    columnCount: Math.max(COLUMNS, ...rows.map(({ length }) => length)),
    defaultColumnWidth: COLUMN_WIDTH,
  } satisfies SheetSnapshot;
  return { sheetOrder: [sheet.id], sheets: { [sheet.id]: sheet }, styles: {} };
}

function cellsOf(row: readonly CellValue[]): Record<string, CellSnapshot> {
  const cells = row.flatMap((value, column): [number, CellSnapshot][] => {
    if (value === null || value === '') return [];
    if (typeof value === 'string' && /^=./.test(value)) return [[column, { f: value }]];
    const amount = typeof value === 'string' && amountCell(value);
    if (amount) return [[column, amount]];
    const type = CELL_TYPES[typeof value as keyof typeof CELL_TYPES];
    return [[column, { v: typeof value === 'boolean' ? Number(value) : value, t: type }]];
  });
  return Object.fromEntries(cells);
}

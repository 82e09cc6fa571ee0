/** Creates workbooks without the sheet editor, either empty or from a table. */
import { readDateKey } from '../records/dateKeys.ts';
import { amountCell } from './amounts.ts';
import type { CellSnapshot, SheetSnapshot, WorkbookSnapshot } from './workbookSnapshot.ts';

export type CellValue = string | number | boolean | null;

const ROWS = 1000;
const COLUMNS = 26;
const CELL_TYPES = { string: 1, number: 2, boolean: 3 } as const;
const DAY_MS = 86_400_000;
/** The serial number of 1970-01-01 in Excel. */
const UNIX_EPOCH_DAY = 25_569;
/** Before this day, Excel has other serial numbers or none. */
const FIRST_DATE = '1900-03-01';

/** Strings that start with "=" are treated as formulas. */
export function newWorkbook(sheetName: string, rows: readonly (readonly CellValue[])[] = []): WorkbookSnapshot {
  const amountColumns = columnsWithAmounts(rows);
  const sheet = {
    id: 'sheet1',
    name: sheetName,
    cellData: Object.fromEntries(rows.map((row, index) => [index, cellsOf(row, amountColumns)])),
    rowCount: Math.max(ROWS, rows.length),
    columnCount: Math.max(COLUMNS, ...rows.map(({ length }) => length)),
    // Wide enough for a date.
    defaultColumnWidth: 110,
  } satisfies SheetSnapshot;
  return { sheetOrder: [sheet.id], sheets: { [sheet.id]: sheet }, styles: {} };
}

/** Below "1,250", the text "950" is an amount, too. Otherwise, totals would leave it out. */
function columnsWithAmounts(rows: readonly (readonly CellValue[])[]): ReadonlySet<number> {
  const columns = rows.flatMap((row) =>
    row.flatMap((value, column) =>
      typeof value === 'string' && /,\d{3}|[₩$€£¥원]/.test(value) && amountCell(value) ? [column] : [],
    ),
  );
  return new Set(columns);
}

function cellsOf(row: readonly CellValue[], amountColumns: ReadonlySet<number>): Record<string, CellSnapshot> {
  const cells = row.flatMap((value, column): [number, CellSnapshot][] => {
    if (value === null || value === '') return [];
    if (typeof value === 'string' && /^=./.test(value)) return [[column, { f: value }]];
    // AI programs often write amounts such as "₩1,250,000". Elsewhere, a text with only digits can be the number of an article.
    const canBeAmount = typeof value === 'string' && (amountColumns.has(column) || /[^\d.]/.test(value));
    const number = dateCell(String(value)) ?? (canBeAmount ? amountCell(value) : null);
    if (number) return [[column, { ...number, t: CELL_TYPES.number }]];
    const type = CELL_TYPES[typeof value as keyof typeof CELL_TYPES];
    return [[column, { v: typeof value === 'boolean' ? Number(value) : value, t: type }]];
  });
  return Object.fromEntries(cells);
}

/** Returns null for texts that are no dates. Sums by month would leave out dates that are stored as text. */
function dateCell(text: string): CellSnapshot | null {
  const key = readDateKey(text);
  if (!key || key < FIRST_DATE) return null;
  return { v: Date.parse(key) / DAY_MS + UNIX_EPOCH_DAY, s: { n: { pattern: 'yyyy-mm-dd' } } };
}

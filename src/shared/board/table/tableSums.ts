/** The sum of the chosen cells, as spreadsheets show it beside the table. */
import { contains, rectOf, type TableModel, type TableRect, visibleTableCells } from './tableModel.ts';

export interface CellSum {
  total: number;
  /** What stands around all of the numbers alike: a currency before them, or a unit behind them. */
  before: string;
  behind: string;
}

const AMOUNT = /^([₩$€£¥]?)\s*([-+−]?)\s*(\d{1,3}(?:,\d{3})+|\d+)(\.\d+)?(\s*[\p{L}\p{So}%°][^\d-]*\d?)?$/u;

/** Null for fewer than two numbers; cells without one, such as headings, do not count. */
export function sumOfCells(table: TableModel, selection: TableRect): CellSum | null {
  const amounts = visibleTableCells(table)
    .filter((cell) => contains(selection, rectOf(cell)))
    .flatMap(({ cell }) => amountOf(cell.text) ?? []);
  const [first] = amounts;
  if (!first || amounts.length < 2) return null;
  const total = amounts.reduce((sum, { total: amount }) => sum + amount, 0);
  const common = (side: 'before' | 'behind') => (amounts.every((one) => one[side] === first[side]) ? first[side] : '');
  // Without what binary fractions leave behind.
  return { total: Number(total.toPrecision(12)), before: common('before'), behind: common('behind') };
}

function amountOf(text: string): CellSum | null {
  const [, before = '', sign = '', whole = '', fraction = '', behind = ''] = AMOUNT.exec(text.trim()) ?? [];
  if (!whole) return null;
  const size = Number(whole.replaceAll(',', '') + fraction);
  return { total: sign && sign !== '+' ? -size : size, before, behind };
}

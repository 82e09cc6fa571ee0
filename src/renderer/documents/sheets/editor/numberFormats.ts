/** Corrects what the editor's number formats do to texts and amounts. */
import {
  BEFORE_CELL_EDIT,
  getSheetCommandTarget,
  SetNumfmtCommand,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core';
import {
  CellValueType,
  currencySymbols,
  type ICellData,
  ICommandService,
  type Injector,
  IUniverInstanceService,
  type Nullable,
} from '@univerjs/presets';
import { isCode } from '../../../../shared/office/amounts.ts';

interface NumberFormat {
  row: number;
  col: number;
  /** Missing for "General". */
  pattern?: string;
  type?: string;
}

/** Calls `onFormat` with the columns whose format changes. */
export function correctNumberFormats(injector: Injector, onFormat: (columns: Set<number>) => void): void {
  // The panel with more formats proposes the first currency, which was the Indonesian rupiah.
  currencySymbols.unshift(...currencySymbols.splice(currencySymbols.indexOf('₩'), 1));
  injector.get(ICommandService).beforeCommandExecuted(({ id, params }) => {
    if (id !== SetNumfmtCommand.id) return;
    const { values } = params as { values: NumberFormat[] };
    const worksheet = getSheetCommandTarget(injector.get(IUniverInstanceService), params as object)?.worksheet;
    for (const value of values) {
      if (value.pattern) value.pattern = withMinus(withoutWonDecimals(value.pattern, value.type));
      // Without a pattern, the editor converts texts to numbers: 01012345678 would lose its zero, even after an undo.
      else if (mustStayText(worksheet?.getCellRaw(value.row, value.col))) value.pattern = 'General';
    }
    onFormat(new Set(values.map(({ col }) => col)));
  });
  // In a cell with the format General"평", the user would edit "12평", and sums would leave out the new text.
  injector.get(SheetInterceptorService).writeCellInterceptor.intercept(BEFORE_CELL_EDIT, {
    // Before the editor decides how it shows dates and percentages.
    priority: 1,
    handler(cell, { worksheet, row, col }, next) {
      const stored = worksheet.getCellRaw(row, col);
      const isNumber = stored?.t === CellValueType.NUMBER && !stored.f && !stored.si;
      return next(cell && isNumber ? { ...cell, v: stored.v } : cell);
    },
  });
}

function mustStayText(cell: Nullable<ICellData>): boolean {
  if (typeof cell?.v !== 'string') return false;
  return Boolean(cell.f || cell.si) || isCode(cell.v) || String(Number(cell.v)) !== cell.v;
}

/**
 * The editor's currency formats have two decimals, but amounts in won have none. Formats that the user has changed with
 * the decimal buttons have no type and stay as they are.
 */
const withoutWonDecimals = (pattern: string, type?: string): string =>
  type === 'currency' ? pattern.replaceAll('"₩"#,##0.00', '"₩"#,##0') : pattern;

/** Some of the editor's formats show negative amounts only in red, so that a printed discount looks like a charge. */
const withMinus = (pattern: string): string => pattern.replace(/^([^;]+?)(_\);(?:\[Red\])?|;\[Red\])\1$/, '$1$2-$1');

/**
 * Corrects the sum and the other statistics of the selected cells. The editor also adds up dates, and uses the format of the
 * first cell for all results, so the highest amount beside a date would be a day in the year 5322.
 */
import {
  IStatusBarService,
  SetRangeValuesMutation,
  SheetsSelectionsService,
  StatusBarController,
} from '@univerjs/preset-sheets-core';
import {
  CellValueType,
  CommandType,
  type ICellData,
  ICommandService,
  type Injector,
  type IRange,
  isDefaultFormat,
  numfmt,
  type Worksheet,
} from '@univerjs/presets';

const DELAY_MS = 100;

/** These are not public. */
interface Statistics {
  _calculateSelection(ranges: IRange[]): void;
  _getCellValue(row: number, column: number, sheet: Worksheet, ...others: unknown[]): ICellData | null;
}

export function correctStatistics(injector: Injector): void {
  const bar = injector.get(IStatusBarService);
  const selections = injector.get(SheetsSelectionsService);
  const statistics = injector.get(StatusBarController) as unknown as Statistics;
  const calculate = statistics._calculateSelection.bind(statistics);
  const read = statistics._getCellValue.bind(statistics);
  const show = bar.setState.bind(bar);
  /** The formats of the selected numbers and dates. */
  const numbers = new Set<string>();
  const dates = new Set<string>();
  let hasOnlyDates = false;

  statistics._getCellValue = (row, column, sheet, ...others) => {
    const cell = read(row, column, sheet, ...others);
    if (typeof cell?.v !== 'number') return cell;
    const pattern = sheet.getComposedCellStyle(row, column).n?.pattern ?? '';
    const isDate = numfmt.isDateFormat(pattern);
    (isDate ? dates : numbers).add(isDefaultFormat(pattern) ? '' : pattern);
    return isDate && !hasOnlyDates ? { ...cell, t: CellValueType.STRING } : cell;
  };
  // The editor passes the cells over which the user has dragged before, although another one may be selected meanwhile.
  statistics._calculateSelection = () => {
    const ranges = selections.getCurrentSelections().map(({ range }) => range);
    numbers.clear();
    dates.clear();
    hasOnlyDates = false;
    calculate(ranges);
    if (dates.size === 0 || numbers.size > 0) return;
    hasOnlyDates = true;
    calculate(ranges);
  };
  bar.setState = (status) => {
    const [pattern = '', ...others] = hasOnlyDates ? dates : numbers;
    const type = pattern && numfmt.getFormatInfo(pattern).type;
    // The sum of some dates is a date in another century. Working hours can be added up.
    const hasNoSum = type === 'date' || type === 'datetime';
    show(
      status && {
        values: status.values.filter(({ func }) => !(hasNoSum && func === 'SUM')),
        pattern: hasOnlyDates || others.length === 0 ? pattern : null,
      },
    );
  };

  // The editor only notices new values, not that other cells have moved into the selection, for example from a deleted column.
  let timer: ReturnType<typeof setTimeout> | undefined;
  injector.get(ICommandService).onCommandExecuted(({ id, type }) => {
    if (type !== CommandType.MUTATION || !id.startsWith('sheet.') || id === SetRangeValuesMutation.id) return;
    clearTimeout(timer);
    timer = setTimeout(() => statistics._calculateSelection([]), DELAY_MS);
  });
}

/**
 * Copies a single number when a row is filled down, like other spreadsheets. The editor only does that if nothing but
 * numbers is selected. Otherwise, copies of the item "Door, 1, EA, 45,000" would get the quantity 2 and the price 45,001.
 */
import {
  AUTO_FILL_APPLY_TYPE,
  AutoFillCommand,
  AutoFillTools,
  IAutoFillService,
  type IRefillCommandParams,
  RefillCommand,
} from '@univerjs/preset-sheets-core';
import {
  type ICellData,
  ICommandService,
  type Injector,
  IUniverInstanceService,
  type Nullable,
  UniverInstanceType,
  type Workbook,
} from '@univerjs/presets';
import { fillMonthlyDates } from './filledSeries.ts';

const { SERIES } = AUTO_FILL_APPLY_TYPE;

export function copySingleNumbers(injector: Injector): void {
  /** Whether the user has chosen "Series" in the menu that appears after filling. */
  let isSeriesChosen = false;
  injector.get(ICommandService).beforeCommandExecuted(({ id, params }) => {
    if (id === AutoFillCommand.id) isSeriesChosen = false;
    if (id === RefillCommand.id) isSeriesChosen = (params as IRefillCommandParams).type === SERIES;
  });

  const units = injector.get(IUniverInstanceService);
  /** Returns true for "2026-03", whose day is hidden. */
  const isMonth = (cell: Nullable<ICellData>) => {
    const workbook = units.getCurrentUnitOfType<Workbook>(UniverInstanceType.UNIVER_SHEET);
    const pattern = workbook?.getStyles().getStyleByCell(cell)?.n?.pattern ?? '';
    return /m/i.test(pattern) && !/[dhs]/i.test(pattern);
  };

  const rules = injector.get(IAutoFillService).getRules();
  for (const [index, rule] of rules.entries()) {
    const fillSeries = rule.applyFunctions?.[SERIES];
    if (!fillSeries || !['number', 'date'].includes(rule.type)) continue;
    // All editors share the rule object, so replace it instead of changing it.
    rules[index] = {
      ...rule,
      applyFunctions: {
        ...rule.applyFunctions,
        [SERIES]: (numbers, length, direction, ...rest) => {
          const [number, ...others] = numbers.data;
          // Dates count the days. Times are less than a day, so 8 working hours would become 32.
          const isDate = rule.type === 'date' && Number(number?.v) >= 1;
          const isSeries = isSeriesChosen || isDate || others.length > 0;
          if (!isSeries) return AutoFillTools.fillCopy(numbers.data, length);
          const isMonthly = others.length > 0 || isMonth(number);
          const monthlyDates = isDate && isMonthly && fillMonthlyDates(numbers, length, direction);
          return monthlyDates || fillSeries(numbers, length, direction, ...rest);
        },
      },
    };
  }
}

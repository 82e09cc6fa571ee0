/**
 * Shows the results of formulas with dates and times as such, like other spreadsheets. The editor loses the format when it
 * adds or subtracts, and would show 46415 for "=A1+30".
 */
import type {
  ArrayValueObject,
  BaseValueObject,
  FunctionVariantType,
  NumberValueObject,
} from '@univerjs/preset-sheets-core';
import { type Injector, numfmt } from '@univerjs/presets';
import { correctFunction } from './correctFunction.ts';

/** Unlike "h:mm", it shows 30 hours as 30:00, not as 6:00. */
const HOURS = '[h]:mm';
const DATE = 'yyyy-mm-dd';

export function keepDatesInSums(injector: Injector): void {
  correctFunction(injector, ['PLUS', 'MINUS'], (calculate, name) => (...values) => {
    const result = calculate(...values);
    if (!isNumber(result)) return result;
    const dates = values.filter(isDate);
    const days = dates.filter((date) => !isTime(date));
    if (days.length === 0 && dates.length === 2) showHours(result);
    // The difference of two dates is a number of days. A date plus a time is still a date.
    const [date, other] = days.length > 0 ? days : dates;
    if (date && !other && (name === 'PLUS' || date === values[0])) result.setPattern(date.getPattern());
    return result;
  });
  correctFunction(injector, ['SUM'], (calculate) => (...values) => {
    const result = calculate(...values);
    const first = firstCell(values[0] as FunctionVariantType);
    if (isNumber(first) && isTime(first) && isNumber(result)) showHours(result);
    return result;
  });
}

/** MAX and MIN already do this. */
export function keepDatesInStatistics(injector: Injector): void {
  correctFunction(injector, ['AVERAGE', 'MEDIAN', 'LARGE', 'SMALL'], (calculate) => (...values) => {
    const result = calculate(...values);
    const first = firstCell(values[0] as FunctionVariantType);
    if (isDate(first) && isNumber(result)) result.setPattern(first.getPattern());
    return result;
  });
}

export function showCalculatedDays(injector: Injector): void {
  correctFunction(injector, ['EOMONTH', 'WORKDAY', 'WORKDAY.INTL'], (calculate) => (...values) => {
    // WORKDAY.INTL would count from 1900 if the first day is in a cell.
    const cells = values.map((value) => (hasOneCell(value) ? firstCell(value) : value));
    const result = calculate(...cells);
    const [start] = cells;
    if (isNumber(result)) result.setPattern(start && isDate(start) ? start.getPattern() : DATE);
    return result;
  });
}

/** Negative times can't be shown. */
function showHours(result: NumberValueObject): void {
  if (result.getValue() >= 0) result.setPattern(HOURS);
}

function hasOneCell(value: FunctionVariantType): boolean {
  const cells = value as ArrayValueObject;
  return !value.isArray() || (cells.getRowCount() === 1 && cells.getColumnCount() === 1);
}

function firstCell(value: FunctionVariantType): FunctionVariantType {
  return value.isArray() ? (value as ArrayValueObject).getFirstCell() : value;
}

function isNumber(value: FunctionVariantType): value is NumberValueObject {
  return value.isValueObject() && (value as BaseValueObject).isNumber();
}

function isDate(value: FunctionVariantType): value is NumberValueObject {
  return isNumber(value) && value.isDateFormat();
}

function isTime(value: NumberValueObject): boolean {
  return numfmt.getFormatInfo(value.getPattern()).type === 'time';
}

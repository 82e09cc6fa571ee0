/**
 * Shows the result of "=A1+30" as a date if A1 contains one, like other spreadsheets. The editor loses the format when it
 * adds or subtracts, and would show 46415.
 */
import type { BaseValueObject, FunctionVariantType, NumberValueObject } from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';
import { correctFunction } from './correctFunction.ts';

export function keepDatesInSums(injector: Injector): void {
  correctFunction(injector, ['PLUS', 'MINUS'], (calculate, name) => (...values) => {
    const result = calculate(...values);
    const dates = values.filter(isDate);
    // The difference of two dates is a number of days.
    const [date] = dates.length === 1 && (name === 'PLUS' || dates[0] === values[0]) ? dates : [];
    if (date && isNumber(result)) result.setPattern(date.getPattern());
    return result;
  });
}

function isNumber(value: FunctionVariantType): value is NumberValueObject {
  return value.isValueObject() && (value as BaseValueObject).isNumber();
}

function isDate(value: FunctionVariantType): value is NumberValueObject {
  return isNumber(value) && value.isDateFormat();
}

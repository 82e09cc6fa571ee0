/**
 * Shows the result of "=A1+30" as a date if A1 contains one, like other spreadsheets. The editor loses the format when it
 * adds or subtracts, and would show 46415.
 */
import {
  type BaseFunction,
  type BaseValueObject,
  type FunctionVariantType,
  IFunctionService,
  type NumberValueObject,
} from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';

export function keepDatesInSums(injector: Injector): void {
  const functions = injector.get(IFunctionService);
  const find = functions.getExecutor.bind(functions);
  const operators = new Map<string, BaseFunction>();
  // The operators may be registered later.
  functions.getExecutor = (name) => {
    const operator = operators.get(String(name)) ?? find(name);
    if (!operator || operators.has(String(name)) || !['PLUS', 'MINUS'].includes(String(name))) return operator;
    keepDates(operator, name === 'PLUS');
    operators.set(String(name), operator);
    return operator;
  };
}

function keepDates(operator: BaseFunction, isPlus: boolean): void {
  const calculate = operator.calculate.bind(operator) as (...values: FunctionVariantType[]) => FunctionVariantType;
  operator.calculate = (first: FunctionVariantType, second: FunctionVariantType) => {
    const result = calculate(first, second);
    // The difference of two dates is a number of days.
    const date = isDate(first) !== isDate(second) && (isDate(first) || isPlus) && [first, second].find(isDate);
    if (date && isNumber(result)) result.setPattern(date.getPattern());
    return result;
  };
}

function isNumber(value: FunctionVariantType): value is NumberValueObject {
  return value.isValueObject() && (value as BaseValueObject).isNumber();
}

function isDate(value: FunctionVariantType): value is NumberValueObject {
  return isNumber(value) && value.isDateFormat();
}

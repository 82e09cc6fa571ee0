/** Corrects functions that return other results than in every spreadsheet program, for open and closed sheets. */
import {
  ALL_IMPLEMENTED_FUNCTIONS,
  type ArrayValueObject,
  BaseFunction,
  BaseReferenceObject,
  type BaseValueObject,
  NumberValueObject,
  StringValueObject,
} from '@univerjs/preset-sheets-core';
import type { Ctor } from '@univerjs/presets';

const { setRangeData } = BaseReferenceObject.prototype;

/** All references to B1 would share one range. SUMIF(A1:A8,"tile",B1) enlarges it, and SUM(B1) would add up B1 to B8. */
BaseReferenceObject.prototype.setRangeData = function (range) {
  setRangeData.call(this, { ...range });
};

/** Compares sizes such as "600*1200" literally. Only functions such as COUNTIF have wildcards. */
class Compare extends builtIn('COMPARE') {
  override calculate(first: BaseValueObject, second: BaseValueObject) {
    // Cells are compared with a single value quickly, unless it has wildcards.
    const pattern = second.isArray() ? first : second;
    if (withoutWildcards(pattern) === pattern) return super.calculate(first, second);
    return super.calculate(withoutWildcards(first), withoutWildcards(second));
  }
}

/** Replaces them with their small forms, which have the same place in the alphabet. */
function withoutWildcards(value: BaseValueObject): BaseValueObject {
  // The cache contains the original texts of the cells.
  if (value.isArray()) return (value as ArrayValueObject).mapValue(withoutWildcards).withCalculationCache(undefined);
  const text = value.isString() ? String(value.getValue()) : '';
  return /[*?]/.test(text) ? StringValueObject.create(text.replaceAll('*', '﹡').replaceAll('?', '﹖')) : value;
}

/** TRUNC(-5) would be -4. ROUNDDOWN does the same without that error. */
class Truncate extends builtIn('ROUNDDOWN') {
  override minParams = 1;
  override calculate(number: BaseValueObject, digits: BaseValueObject = NumberValueObject.create(0)) {
    return super.calculate(number, digits);
  }
}

export const FUNCTIONS: typeof ALL_IMPLEMENTED_FUNCTIONS = [
  [Compare, 'COMPARE'],
  [Truncate, 'TRUNC'],
];

function builtIn(functionName: string): Ctor<BaseFunction> {
  const [implementation] = ALL_IMPLEMENTED_FUNCTIONS.find(([, name]) => name === functionName) ?? [BaseFunction];
  return implementation;
}

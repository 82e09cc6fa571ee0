/**
 * Lets formulas return the same results as in other spreadsheets. Both the open editor and the calculation of closed
 * sheets use this, so that a card never shows another sum than the sheet.
 */
import {
  type ArrayValueObject,
  BaseReferenceObject,
  type BaseValueObject,
  IDependencyManagerService,
  IFunctionService,
  IHyperlinkEngineFormulaService,
  IOtherFormulaManagerService,
  NumberValueObject,
  StringValueObject,
} from '@univerjs/preset-sheets-core';
import { type Injector, RichTextBuilder } from '@univerjs/presets';
import { correctFunction } from './correctFunction.ts';
import { keepDatesInStatistics, keepDatesInSums, showCalculatedDays } from './dateFormulas.ts';
import { keepFormulasWhole } from './formulaParts.ts';
import { writeAmountsInKorean } from './koreanAmounts.ts';
import { findNewNames } from './newNames.ts';
import { compareWildcardsQuickly } from './wildcards.ts';

type Value = BaseValueObject;

separateRanges();
compareWildcardsQuickly();

export function correctFormulas(injector: Injector): void {
  keepFormulasWhole(injector);
  findNewNames(injector);
  separateColorsFromCells(injector);
  keepDatesInSums(injector);
  keepDatesInStatistics(injector);
  showCalculatedDays(injector);
  truncateNegativeNumbers(injector);
  compareWholeTexts(injector);
  readEmptyCriteriaAsZero(injector);
  findNoEmptyCells(injector);
  readKoreanFormats(injector);
  writeAmountsInKorean(injector);
  readDateTexts(injector);
  keepPlacesOfLinks(injector);
}

/**
 * Gives each reference a range of its own. All formulas that contain E2:E9 share one, but functions such as SUMIF and
 * LOOKUP change it if it is shorter than their first range. SUM(E2:E9) would then add up other rows, too.
 */
function separateRanges(): void {
  const { setRangeData } = BaseReferenceObject.prototype;
  BaseReferenceObject.prototype.setRangeData = function (range) {
    setRangeData.call(this, { ...range });
  };
}

/**
 * Formulas of conditional formats return colors, not values of cells. The editor takes them for the formulas of the first
 * cells of the tab. If they read amounts that depend on these cells, it would find a circular reference and keep the old
 * amounts. ROW() would also count from the first colored cell.
 */
function separateColorsFromCells(injector: Injector): void {
  const dependencies = injector.get(IDependencyManagerService);
  const colors = injector.get(IOtherFormulaManagerService);
  const add = dependencies.addOtherFormulaDependency.bind(dependencies);
  const noCells = () => [];
  dependencies.addOtherFormulaDependency = (unitId, sheetId, formulaId, formula) => {
    formula.toRTreeItem = noCells;
    const [range] = colors.get({ unitId, subUnitId: sheetId, formulaId })?.ranges ?? [];
    // The formulas of the other cells refer to this one.
    if (range && !formula.isVirtual) Object.assign(formula, { row: range.startRow, column: range.startColumn });
    add(unitId, sheetId, formulaId, formula);
  };
}

/** TRUNC(-5) would be -4. ROUNDDOWN does the same without that error. */
function truncateNegativeNumbers(injector: Injector): void {
  const functions = injector.get(IFunctionService);
  correctFunction(injector, ['TRUNC'], (calculate) => (number, digits = NumberValueObject.create(0)) => {
    const roundDown = functions.getExecutor('ROUNDDOWN');
    return (roundDown?.calculate(number as Value, digits as Value) as Value) ?? calculate(number, digits);
  });
}

/**
 * Compares sizes such as "1200*600" letter by letter. The editor takes * and ? for wildcards, which only functions such as
 * SUMIF and MATCH have. It also finds that ""=A1 is false for an empty cell.
 */
function compareWholeTexts(injector: Injector): void {
  correctFunction(injector, ['COMPARE'], (calculate) => (...values) => {
    const [first, second] = values as [Value, Value];
    if (first.isString() && second.isNull()) return calculate(first, StringValueObject.create(''));
    if (!values.some((value) => contains(value as Value, hasWildcard))) return calculate(first, second);
    return calculate(mapped(first, withoutWildcards), mapped(second, withoutWildcards));
  });
}

const hasWildcard = (value: Value) => value.isString() && /[*?]/.test(String(value.getValue()));

/** Replaces them with their wide forms, which belong to the same place of the alphabet. */
function withoutWildcards(value: Value): Value {
  if (!hasWildcard(value)) return value;
  return StringValueObject.create(String(value.getValue()).replaceAll('*', '＊').replaceAll('?', '？'));
}

/** The positions of the first criteria, beginning with 0. The others follow at every second position. */
const FIRST_CRITERION: Readonly<Record<string, number>> = {
  SUMIF: 1,
  AVERAGEIF: 1,
  COUNTIFS: 1,
  SUMIFS: 2,
  AVERAGEIFS: 2,
  MAXIFS: 2,
  MINIFS: 2,
};

/**
 * If G2 is empty, =SUMIF(B:B,G2,E:E) adds up the rows with 0. The editor adds up the rows without a value, so that an
 * unused line of a summary shows the sum of all items that have no group.
 */
function readEmptyCriteriaAsZero(injector: Injector): void {
  const zeroForNull = (value: Value) => (value.isNull() ? NumberValueObject.create(0) : value);
  correctFunction(injector, Object.keys(FIRST_CRITERION), (calculate, name) => (...values) => {
    const first = FIRST_CRITERION[name] ?? 0;
    const changed = values.map((value, index) => {
      if (index < first || (index - first) % 2 === 1 || !value?.isReferenceObject()) return value;
      const cells = (value as BaseReferenceObject).toArrayValueObject();
      return contains(cells, (cell) => cell.isNull()) ? mapped(cells, zeroForNull) : value;
    });
    return calculate(...changed);
  });
}

/**
 * Lets lookups of an empty text fail, as the error handling of formulas expects. The editor finds the first empty cell, so
 * that an item without a name could get the price of a heading or total.
 */
function findNoEmptyCells(injector: Injector): void {
  correctFunction(injector, ['VLOOKUP', 'HLOOKUP'], (calculate, name) => (...values) => {
    const [wanted, cells, ...others] = values as Value[];
    const text = wanted?.isArray() ? (wanted as ArrayValueObject).getFirstCell() : wanted;
    // VLOOKUP already looks for 0 if the wanted cell is empty.
    const isZero = name === 'HLOOKUP' && text?.isNull() === true && !hasSeveralCells(wanted);
    const isEmptyText = text?.isString() === true && text.getValue() === '';
    if (!cells?.isArray() || !(isZero || isEmptyText)) return calculate(...values);
    const filler = isZero ? StringValueObject.create('') : NumberValueObject.create(0);
    const searched = (cells as ArrayValueObject).mapValue((cell, row, column) => {
      const isSearched = name === 'VLOOKUP' ? column === 0 : row === 0;
      return isSearched && cell.isNull() ? filler : cell;
    });
    return calculate(isZero ? NumberValueObject.create(0) : (wanted as Value), searched, ...others);
  });
}

function hasSeveralCells(value: Value | undefined): boolean {
  return (
    value?.isArray() === true &&
    !(value as ArrayValueObject).getArrayValue().every((row, index) => !index && row.length < 2)
  );
}

/** Lets EDATE accept a text such as "2026-01-31", like the other functions of dates. */
function readDateTexts(injector: Injector): void {
  const withNumber = (value: Value) => (value.isString() ? value.convertToNumberObjectValue() : value);
  correctFunction(
    injector,
    ['EDATE'],
    (calculate) => (start, months) => calculate(mapped(start as Value, withNumber), months as Value),
  );
}

/**
 * Korean spreadsheets write "토" for the format "aaa" and "토요일" for "aaaa", and use English names only for "ddd". They call the
 * format "General" "G/표준".
 */
function readKoreanFormats(injector: Injector): void {
  correctFunction(
    injector,
    ['TEXT'],
    (calculate) => (value, format) => calculate(value as Value, mapped(format as Value, inKorean)),
  );
}

function inKorean(format: Value): Value {
  if (!format.isString()) return format;
  const pattern = String(format.getValue()).replaceAll('G/표준', 'General');
  const isWeekday = /aaa/i.test(pattern.replace(/"[^"]*"/g, ''));
  return StringValueObject.create(isWeekday ? `[$-412]${pattern}` : pattern);
}

function contains(value: Value, isMeant: (value: Value) => boolean): boolean {
  if (!value.isArray()) return isMeant(value);
  let isFound = false;
  (value as ArrayValueObject).iterator((one) => {
    isFound = Boolean(one && isMeant(one));
    return !isFound;
  });
  return isFound;
}

const mapped = (value: Value, change: (value: Value) => Value): Value =>
  value.isArray() ? (value as ArrayValueObject).mapValue(change) : change(value);

/** In every tab, the editor would let HYPERLINK("#A20") lead to the first tab. */
function keepPlacesOfLinks(injector: Injector): void {
  const links = injector.get(IHyperlinkEngineFormulaService);
  const generate = links.generateCellValue.bind(links);
  links.generateCellValue = (address, text) =>
    address.startsWith('#') && text.trim()
      ? { p: RichTextBuilder.create().insertLink(text, address).getData() }
      : generate(address, text);
}

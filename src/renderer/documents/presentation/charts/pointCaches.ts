/** Charts keep a copy of the numbers and texts that they took from their workbook. Only these copies are read. */
import { childOf, childrenOf, textOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { decimalNumber, wholeAttribute } from '../drawing/numbers.ts';
import { formatExcelDate, isDateFormat } from './excelDates.ts';
import { wholeSetting } from './settings.ts';

/** How many points a chart may still have without writing them: after the last one that it writes, and between them. */
export interface PointBudget {
  emptyPoints: number;
  gaps: number;
}

/** A cache of ten bytes may claim to hold billions of points, and a chart has many caches. */
const MAX_EMPTY_POINTS = 100_000;
const MAX_GAPS = 500_000;
const MAX_POINTS = 100_000;

export function createPointBudget(): PointBudget {
  return { emptyPoints: MAX_EMPTY_POINTS, gaps: MAX_GAPS };
}

/** The texts by point; undefined where a point is missing. */
export function readPointCache(cache: XmlElement, budget: PointBudget): (string | undefined)[] {
  const points = childrenOf(cache, 'c:pt').map((point) => {
    const value = childOf(point, 'c:v');
    return { idx: wholeAttribute(point, 'idx') ?? 0, text: value && textOf(value) };
  });
  const declared = wholeSetting(cache, 'c:ptCount') ?? points.length;
  const highest = points.reduce((most, { idx }) => Math.max(most, idx + 1), 0);
  const written = Math.min(highest, points.length + budget.gaps, MAX_POINTS);
  budget.gaps -= Math.max(0, written - points.length);
  const length = Math.min(Math.max(declared, written), written + budget.emptyPoints, MAX_POINTS);
  budget.emptyPoints -= Math.max(0, length - written);
  const texts = new Array<string | undefined>(length).fill(undefined);
  for (const { idx, text } of points) if (idx >= 0 && idx < length) texts[idx] = text;
  return texts;
}

/** Takes what holds a reference to cells or plain values, such as `c:cat` or `c:tx`. */
export function readCachedStrings(
  source: XmlElement | undefined,
  budget: PointBudget,
  { is1904 = false }: { is1904?: boolean } = {},
): string[] {
  const strings = childOf(source, 'c:strRef', 'c:strCache') ?? childOf(source, 'c:strLit');
  if (strings) return readPointCache(strings, budget).map((text) => text ?? '');
  const value = childOf(source, 'c:v');
  if (value) return [textOf(value)];
  const innermost = childOf(source, 'c:multiLvlStrRef', 'c:multiLvlStrCache', 'c:lvl');
  if (innermost) return readPointCache(innermost, budget).map((text) => text ?? '');
  const numbers = numberCache(source);
  if (!numbers) return [];
  const format = textOf(childOf(numbers, 'c:formatCode'));
  const show = (text: string) => {
    const number = isDateFormat(format) ? decimalNumber(text) : undefined;
    return number === undefined ? text : (formatExcelDate(number, format, is1904) ?? text);
  };
  return readPointCache(numbers, budget).map((text) => (text ? show(text) : ''));
}

export function readCachedNumbers(source: XmlElement | undefined, budget: PointBudget): (number | null)[] {
  const numbers = numberCache(source);
  return numbers ? readPointCache(numbers, budget).map((text) => decimalNumber(text) ?? null) : [];
}

export function readNumberFormat(source: XmlElement | undefined): string | undefined {
  return specialFormat(textOf(childOf(numberCache(source), 'c:formatCode')));
}

/** Undefined for the format that leaves a number as it is. */
export function specialFormat(format: string | undefined): string | undefined {
  return format && format !== 'General' ? format : undefined;
}

function numberCache(source: XmlElement | undefined): XmlElement | undefined {
  return childOf(source, 'c:numRef', 'c:numCache') ?? childOf(source, 'c:numLit');
}

/** The days behind date labels; undefined when a category is no date. */
export function readCategoryDateSerials(category: XmlElement | undefined, budget: PointBudget): number[] | undefined {
  const cache = childOf(category, 'c:numRef', 'c:numCache');
  if (!cache || !isDateFormat(textOf(childOf(cache, 'c:formatCode')))) return undefined;
  const serials = readPointCache(cache, budget).map((text) => decimalNumber(text));
  return serials.every((serial) => serial !== undefined) ? serials : undefined;
}

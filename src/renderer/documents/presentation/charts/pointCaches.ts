/** Reads the cached numbers and texts of a chart. The embedded workbook is never opened. */
import { childOf, childrenOf, textOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { decimalNumber, wholeAttribute } from '../drawing/numbers.ts';
import { formatExcelDate, isDateFormat } from './excelDates.ts';
import { wholeSetting } from './settings.ts';

/** How many missing points a chart may still declare: after the last written point, and between the written ones. */
export interface PointBudget {
  emptyPoints: number;
  gaps: number;
}

/** Without limits, a tiny cache could declare billions of points, and a chart has many caches. */
const MAX_EMPTY_POINTS = 100_000;
const MAX_GAPS = 500_000;
const MAX_POINTS = 100_000;

export function createPointBudget(): PointBudget {
  return { emptyPoints: MAX_EMPTY_POINTS, gaps: MAX_GAPS };
}

/** Returns the texts by index; undefined for missing points. */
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

/** Takes the parent of a reference or a literal, such as `c:cat` or `c:tx`. */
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

/** Returns undefined for the format "General". */
export function specialFormat(format: string | undefined): string | undefined {
  return format && format !== 'General' ? format : undefined;
}

function numberCache(source: XmlElement | undefined): XmlElement | undefined {
  return childOf(source, 'c:numRef', 'c:numCache') ?? childOf(source, 'c:numLit');
}

/** Returns the date serials of the categories, or undefined if any category isn't a date. */
export function readCategoryDateSerials(category: XmlElement | undefined, budget: PointBudget): number[] | undefined {
  const cache = childOf(category, 'c:numRef', 'c:numCache');
  if (!cache || !isDateFormat(textOf(childOf(cache, 'c:formatCode')))) return undefined;
  const serials = readPointCache(cache, budget).map((text) => decimalNumber(text));
  return serials.every((serial) => serial !== undefined) ? serials : undefined;
}

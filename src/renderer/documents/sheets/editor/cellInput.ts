/**
 * Decides what a text becomes that somebody writes into a cell: an amount, a date, or the same text. Typed, pasted and
 * replaced texts all use `asEditorInput`, because sums leave out amounts that are stored as text.
 */
import {
  CellValueType,
  getNumfmtParseValueFilter,
  type ICellData,
  isDefaultFormat,
  isTextFormat,
  numfmt,
} from '@univerjs/presets';
import { accountingZeroFormat, commonAmount, isCode, withPlainCharacters } from '../../../../shared/office/amounts.ts';
import type { EditorLanguage } from './workbookEditor.ts';

export interface InputOptions {
  language: EditorLanguage;
  /** The number format of the cell, if it keeps it. */
  pattern?: string;
  isTyped?: boolean;
}

/** How far the year of a date such as "27.1.5" can be from today. */
const NEAR_YEARS = 5;

/** The numbers of items in an estimate, such as "1-1". The editor would read them as 1 January. */
const ITEM_NUMBER = /^\d{1,3}-\d{1,3}$/;

/** Lengths such as 4', 4'6 and 6''. The editor would take their marks for separators of thousands, as in 10'000. */
const FEET = /^(?=-?[\d.']+$).*\d'(?!\d{3})/;

/** Returns the value, its type and a new format, or null for a text that stays as it is. */
export function readInput(text: string, options: InputOptions): ICellData | null {
  const { language, pattern = '' } = options;
  const input = asEditorInput(text, options);
  if (input.t !== undefined) return input;
  const parsed = getNumfmtParseValueFilter(input.v, { locale: language });
  const zeroFormat = accountingZeroFormat(text);
  const v = zeroFormat ? 0 : parsed?.v;
  if (typeof v !== 'number') return null;
  const format = zeroFormat ?? parsed?.z ?? decimalFormat(input.v);
  const isNew = format && replacesFormat(format, pattern);
  return { v, t: CellValueType.NUMBER, ...(isNew && { s: { n: { pattern: format } } }) };
}

/**
 * Returns whether a cell with this pattern gets the format of a new number. An amount keeps that of its cell, but a date would
 * be shown as 46,385, and 1,200원 among dollars as $1,200.
 */
export function replacesFormat(format: string, pattern = ''): boolean {
  if (!pattern || isDefaultFormat(pattern)) return true;
  const currency = currencyIn(format);
  // Amounts without a currency are in won.
  const isOtherCurrency = currency !== undefined && currency !== (currencyIn(pattern) ?? '₩');
  return isOtherCurrency || [numfmt.isDateFormat, numfmt.isPercentFormat].some((is) => is(format) !== is(pattern));
}

/** In `[$€-407]`, the first `$` only introduces the currency. */
const currencyIn = (format: string) => /(?<!\[)[₩$€£¥]/.exec(format)?.[0];

/** Without a format, the item "1.10" would be shown as 1.1. */
function decimalFormat(number: string): string {
  const [, decimals = ''] = /^-?(?:0|[1-9]\d{0,9})\.(\d{0,4}0)$/.exec(number) ?? [];
  return decimals && `0.${'0'.repeat(decimals.length)}`;
}

/** Returns a form of the text that the editor reads as people in Korea mean it. What it must not read has a type. */
export function asEditorInput(
  typed: string,
  { language, pattern = '', isTyped = false }: InputOptions,
): { v: string; t?: undefined } | (Pick<ICellData, 's'> & { v: string | number; t: CellValueType }) {
  if (isTextFormat(pattern)) return { v: typed, t: CellValueType.STRING };
  const text = withColon(typed);
  const word = text.trim();
  const time = twelveHourTime(word);
  if (time) {
    const format = { s: { n: { pattern: time.pattern } } };
    return { v: time.v, t: CellValueType.NUMBER, ...(!numfmt.isDateFormat(pattern) && format) };
  }
  const isItemNumber = ITEM_NUMBER.test(word) && !numfmt.isDateFormat(pattern);
  // "(5)" is the number of an item, but -5 in a cell that is formatted for amounts.
  const isNegative = word.startsWith('(') && pattern.includes('#,##0');
  if ((isCode(word) && !isNegative) || isItemNumber || FEET.test(word))
    return { v: word, t: CellValueType.FORCE_STRING };
  const input = withCommonForms(text, language);
  return { v: pattern.includes('%') && isPercentage(input, isTyped) ? `${input}%` : input };
}

/** In cells with a percent format, Excel reads a typed 0.5 as 0.5%. Pasted values such as 0.15 are shares and mean 15%. */
function isPercentage(text: string, isTyped: boolean): boolean {
  return /^\s*[-+]?\d+(?:\.\d*)?$/.test(text) && (isTyped || Math.abs(Number(text)) >= 1);
}

/** A pasted price with a footnote mark, such as "12,000원¹)". Sums would leave it out. */
const AMOUNT_WITH_MARK = /^(.*,\d{3}(?:\.\d+)?|[₩￦$€£¥].*\d|.*\d ?원) ?[¹²³⁴-⁹]\)?$/;

export function withCommonForms(text: string, language: EditorLanguage): string {
  const amount = commonAmount(AMOUNT_WITH_MARK.exec(text.trim())?.[1] ?? text);
  if (amount) return amount;
  const plain = withPlainCharacters(text);
  const [, year = '', separator, month, day] = /^(\d\d)([-/.]) ?(\d{1,2})\2 ?(\d{1,2})\.?$/.exec(plain) ?? [];
  // "10/11/26" begins with the year in Korean, and with the month in English.
  const isYearFirst = language === 'ko' || Number(year) > 12;
  // "10.1.2" is the number of an item in most estimates. Only dates have spaces.
  const isNear = Math.abs(fullYear(year) - new Date().getFullYear()) <= NEAR_YEARS;
  const isItemNumber = separator === '.' && !plain.includes(' ') && !isNear;
  if (!separator || !isYearFirst || isItemNumber || !isDay(fullYear(year), Number(month), Number(day)))
    return withNumbersOnly(plain) ?? text;
  return [fullYear(year), month, day].join(separator);
}

/** Converts dates such as "2026년 12월 29일" and "12월 29일", and returns null for all other texts. */
function withNumbersOnly(date: string): string | null {
  const [, year, month = '', day = ''] = /^(?:(\d\d|\d{4})년 ?)?(\d{1,2})월 ?(\d{1,2})일$/.exec(date) ?? [];
  if (!isDay(fullYear(year ?? LEAP_YEAR), Number(month), Number(day))) return null;
  return year ? `${fullYear(year)}-${month}-${day}` : `${month}-${day}`;
}

/** These show "오후 3:30" and "3:30 PM". The editor's own format would show "3:30 오후" for both. */
const KOREAN_TIME = '[$-412]AM/PM h:mm';
const ENGLISH_TIME = '[$-409]h:mm AM/PM';

const HOUR_AND_MINUTE = /^\s*((?:오[전후] ?)?(?:0?[1-9]|1[0-2])|00?|1[3-9]|2[0-3])시 ?([0-5]?\d)분\s*$/;

/** Writes "9시 30분" as "9:30". */
function withColon(text: string): string {
  const [, hour, minute = ''] = HOUR_AND_MINUTE.exec(text) ?? [];
  return hour ? `${hour}:${minute.padStart(2, '0')}` : text;
}

const TIME = /^(?:(오전|오후) ?)?(1[0-2]|0?[1-9]):([0-5]\d)(?::([0-5]\d))?(?: ?(오전|오후|AM|PM))?$/i;

/** Reads "오후 3:30", "3:30:00 오후" and "3:30 PM" as a part of the day, and returns null for all other texts. */
function twelveHourTime(text: string): { v: number; pattern: string } | null {
  const [, before, hour, minute, second = 0, half = before] = TIME.exec(text) ?? [];
  if (!half) return null;
  const minutes = ((Number(hour) % 12) + (/오후|PM/i.test(half) ? 12 : 0)) * 60 + Number(minute) + Number(second) / 60;
  return {
    // The editor keeps numbers with more digits as texts.
    v: Number((minutes / 1440).toPrecision(15)),
    pattern: /[AP]M/i.test(half) ? ENGLISH_TIME : KOREAN_TIME,
  };
}

/** Without a year, 29 February is a valid date. */
const LEAP_YEAR = '2028';

/** Reads "98" as 1998, as other spreadsheets do. */
function fullYear(year: string): number {
  return Number(year.padStart(4, Number(year) < 50 ? '20' : '19'));
}

function isDay(year: number, month: number, day: number): boolean {
  return month >= 1 && month <= 12 && day >= 1 && day <= new Date(year, month, 0).getDate();
}

/** In "5/6", the editor reads the month first, but in "5/6/2027", it would read the day first. */
const korean = numfmt.getLocale('ko');
if (korean) korean.preferMDY = true;

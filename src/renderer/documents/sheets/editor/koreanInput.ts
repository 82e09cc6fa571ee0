/**
 * Lets the editor understand dates and amounts as people in Korea write them. Otherwise, "26/12/29" would become 26
 * December 2029, and sums would leave out discounts such as △500,000 and amounts whose won sign comes from a Korean
 * keyboard.
 */
import { AFTER_CELL_EDIT, SheetInterceptorService } from '@univerjs/preset-sheets-core';
import { CellValueType, type ICellData, type Injector, numfmt } from '@univerjs/presets';
import { convertPastedCells } from './pastedCells.ts';
import type { EditorLanguage } from './workbookEditor.ts';

/** Runs before the editor converts the text, which has priority 0. */
const BEFORE_EDITOR = 1;
/** How far the year of a date such as "27.1.5" can be from today. */
const NEAR_YEARS = 5;

export function readKoreanInput(injector: Injector, language: EditorLanguage): void {
  injector.get(SheetInterceptorService).writeCellInterceptor.intercept(AFTER_CELL_EDIT, {
    priority: BEFORE_EDITOR,
    handler(cell, _context, next) {
      // The type is set already if the cell has text format or the input begins with an apostrophe.
      const isText = cell?.t !== undefined;
      return next(typeof cell?.v === 'string' && !isText ? { ...cell, v: withCommonForms(cell.v, language) } : cell);
    },
  });

  const read = (text: string, _keepsFormat: boolean, hasFonts: boolean): ICellData | null => {
    const common = withCommonForms(text, language);
    // Word often writes the ₩ in another font than the digits.
    const value = common === text && !hasFonts ? null : numfmt.parseValue(common, { locale: language });
    if (typeof value?.v !== 'number') return null;
    return { v: value.v, t: CellValueType.NUMBER, ...(value.z && { s: { n: { pattern: value.z } } }) };
  };
  convertPastedCells(injector, 'korean-input', read);
}

export function withCommonForms(text: string, language: EditorLanguage): string {
  // Korean keyboards have the won sign in the place of the backslash, and many type exactly that character.
  const amount = text
    .trim()
    .replace(/^([△▲−+-]?) ?[₩\\￦]? ?(\d[\d,.]*) ?원$/, '$1₩$2')
    // Accounting formats of other spreadsheets have many spaces after the sign.
    .replace(/^[△▲−]\s*(?=[₩\\￦]?\s*\d[\d,.]*$)/, '-')
    .replace(/^([-+]?)[\\￦]\s*(?=\d[\d,.]*$)/, '$1₩')
    .replace(/^-\s+(?=\d[\d,.]*$)/, '-')
    // The editor takes "-₩5,000" for a text, although spreadsheets show negative amounts in this way.
    .replace(/^- ?([₩$€£¥])\s*(?=\d[\d,.]*$)/, '$1-');
  const [, year = '', separator, month, day] = /^(\d\d)([-/.]) ?(\d{1,2})\2 ?(\d{1,2})\.?$/.exec(amount) ?? [];
  // "10/11/26" begins with the year in Korean, and with the month in English.
  const isYearFirst = language === 'ko' || Number(year) > 12;
  // "10.1.2" is the number of an item in most estimates. Only dates have spaces.
  const isNear = Math.abs(fullYear(year) - new Date().getFullYear()) <= NEAR_YEARS;
  const isItemNumber = separator === '.' && !amount.includes(' ') && !isNear;
  if (!separator || !isYearFirst || isItemNumber || !isDay(fullYear(year), Number(month), Number(day))) {
    return amount === text.trim() ? (withNumbersOnly(amount) ?? text) : amount;
  }
  return [fullYear(year), month, day].join(separator);
}

/** Converts dates such as "2026년 12월 29일" and "12월 29일", and returns null for all other texts. */
function withNumbersOnly(date: string): string | null {
  const [, year, month = '', day = ''] = /^(?:(\d\d|\d{4})년 ?)?(\d{1,2})월 ?(\d{1,2})일$/.exec(date) ?? [];
  if (!isDay(fullYear(year ?? LEAP_YEAR), Number(month), Number(day))) return null;
  return year ? `${fullYear(year)}-${month}-${day}` : `${month}-${day}`;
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

/** Reads the numbers in the cells of a copied table. */
import { cleanEstimatePriceText } from '../../../../../../shared/pages/estimateFields.ts';
import { isForeignCurrency, plainAmount } from '../fieldText.ts';

export type Lines = readonly (readonly string[])[];

const EXACT = /^(?:[₩￦]|krw)?\s*(\d{1,3}(?:,\d{3})+|\d+)(\.\d+)?\s*(?:원|won)?$/i;
const SIGN = /^([\s₩￦]*)[-−－△▲(]\s*/;
const PLAIN = /^[^\p{L}\d]*\d[\d,.]*[^\p{L}\d%]*(?:원|won)?$/iu;
const WITH_UNIT = /^[^\p{L}\d]*(\d[\d,]*(?:\.\d+)?)\s*(m[23]|[^\d\s%][^\d%]*)?$/u;

/** Returns the text without spaces, and an empty one for a dash. */
export const cellText = (text = ''): string => text.trim().replace(/^[-–—]$/, '');

/** Returns null for texts, and for numbers that an estimate needs to have converted, such as "150만원", "10%" and "$20". */
export function exactNumber(text: string): number | null {
  const unsigned = text.trim().replace(SIGN, '$1').replace(/\)$/, '');
  const [, digits, decimals = ''] = EXACT.exec(unsigned) ?? [];
  // "1.200" is 1,200 in many countries.
  if (!digits || /^\.\d{3}$/.test(decimals)) return null;
  const number = Number(digits.replaceAll(',', '') + decimals);
  return cleanEstimatePriceText(text).startsWith('-') ? -number : number;
}

/** Also reads quantities such as "3개월". The unit is empty for plain numbers. */
export function numberWithUnit(text = ''): { number: number; unit: string } | null {
  const [, digits = '', unit = ''] = WITH_UNIT.exec(plainAmount(text).trim()) ?? [];
  if (!digits) return null;
  return { number: Number(digits.replaceAll(',', '')), unit: unit.replace(/^(?:원|won)$|[\s)]+$/gi, '') };
}

/** Returns whether the cell has nothing but a number, in any currency. */
export const isNumber = (text = ''): boolean => PLAIN.test(plainAmount(text).trim());

/** The numbers 1, 2, 3 … in front of the names are not part of the estimate. */
export function hasRowNumbers(lines: Lines): boolean {
  const numbers = lines.flatMap(([first = '']) => exactNumber(first) ?? []);
  return numbers.length > 0 && numbers.every((number, index) => number === index + 1);
}

/** For example "(단위: 천원)", "금액(만원/평)" or "Price (KRW thousand)", but not the rounding in "금액(천원미만 절사)". */
const WON_UNIT =
  /(?<![\p{L}\d])(백만|[천만억])\s*원(?:\s*단위)?(?!\s*[가-힣])|(?:\b(?:krw|won|in)|[₩(,:])\s*(thousand|million)/iu;
const WON_FACTORS: Readonly<Record<string, number>> = {
  천: 1_000,
  만: 10_000,
  백만: 1_000_000,
  억: 100_000_000,
  thousand: 1_000,
  million: 1_000_000,
};

/**
 * Returns what the numbers below the heading are multiplied with, or null for another currency. One of the `others` can have a
 * remark about all columns.
 */
export function wonFactor(heading: string, others: Lines = []): number | null {
  if (isForeignCurrency(heading)) return null;
  const remarks = others.slice(0, 10).flatMap((line) => line.filter((text) => /단위\s*[:：]/.test(text)));
  const [, korean, english = ''] = WON_UNIT.exec(heading) ?? WON_UNIT.exec(remarks.join('\n')) ?? [];
  return WON_FACTORS[korean ?? english.toLowerCase()] ?? 1;
}

/** Returns whether the amount is the sum of at least `least` of the numbers, beginning with the first one. */
export function isSumOfNext(amount: number, numbers: readonly number[], least = 1): boolean {
  let sum = 0;
  return numbers.some((number, index) => {
    sum += number;
    // Each of the added amounts can be rounded.
    return index + 1 >= least && Math.abs(sum - amount) <= Math.max(1, index / 2);
  });
}

/** Totals are often rounded down to 1,000 or 10,000 won. */
export function isRounded(number: number, expected: readonly number[]): boolean {
  const zeros = /0*$/.exec(String(number))?.[0].length ?? 0;
  return expected.some((sum) => {
    const most = Math.min(10 ** Math.min(4, zeros) - 1, Math.abs(sum) / 200);
    return Math.abs(number - sum) <= Math.max(1, most);
  });
}

/** Returns true for lines of messages such as "블라인드 350,000원". Their prices are not read, because "합계" can be one of them. */
export function hasPrice(line: string): boolean {
  // "D900 원형 테이블" and "2 원목마루" have no price.
  return /[₩￦] ?\d|\d ?[천만]? ?원(?![단룸목통형])|\d만(?!\S)|\d,\d{3},\d{3}|\s\d{1,3}(,\d{3})+$/.test(line.trim());
}

/** Cleans the fields of an estimate while the user types. Unfinished input is kept, invalid characters are removed. */
import { cutText, removeUnpairedSurrogates } from '../records/texts.ts';

const QUANTITY_DIGITS = 6;
const QUANTITY_DECIMALS = 3;
const PRICE_DIGITS = 12;

/** Allows digits and one decimal point. Unfinished input such as "1." or "." is kept. */
export function cleanEstimateQuantityText(value: unknown): string {
  const [whole = '', ...rest] = fieldText(value)
    .replace(/[^\d.]/g, '')
    .split('.');
  const decimals = rest.length > 0 ? `.${rest.join('').slice(0, QUANTITY_DECIMALS)}` : '';
  return whole.slice(0, QUANTITY_DIGITS) + decimals;
}

/** Allows whole won. A leading "-" means a discount and may be typed first. */
export function cleanEstimatePriceText(value: unknown): string {
  const text = fieldText(value).trim();
  const digits = text
    // Otherwise, "1,200.00" from a spreadsheet would become 120,000.
    .replace(DECIMALS, '')
    .replace(/\D/g, '')
    .replace(/^0+(?=\d)/, '')
    .slice(0, PRICE_DIGITS);
  return NEGATIVE.test(text) ? `-${digits}` : digits;
}

/** The only point in the text, with everything after it. */
const DECIMALS = /(?<=^[^.]*)\.\d*[^\d.]*$/;
const NEGATIVE = /^[₩￦]?\s*[-−]/;

/** Keeps spaces at the ends, because the user may still be typing. */
export function cleanOneLine(value: unknown, maxLength: number): string {
  return cutText(fieldText(value).replace(/[\0-\x1f\x7f]+/g, ' '), maxLength);
}

export function cleanNotes(value: unknown, maxLength: number): string {
  const text = fieldText(value)
    .replace(/\r\n?/g, '\n')
    .replace(/[\0-\t\x0b-\x1f\x7f]+/g, ' ');
  return cutText(text, maxLength);
}

/** Ignores numbers in exponential notation, because without its special characters 1e-7 would become 17. */
export function fieldText(value: unknown): string {
  if (typeof value === 'string') return removeUnpairedSurrogates(value);
  return typeof value === 'number' && /^-?[\d.]+$/.test(String(value)) ? String(value) : '';
}

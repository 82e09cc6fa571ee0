/** Recognizes amounts as people and other programs write them, in sheets and CSV files. */
import type { CellSnapshot } from './workbookSnapshot.ts';

/**
 * The parts are a sign, a currency, another sign, the digits, and a unit. Formal amounts end with a dash, so that nobody can
 * add a digit: "₩1,250,000.-".
 */
const AMOUNT =
  /^([-+−–△▲(]?) *(₩|\\|KRW|[$€£¥])? *([-−–(]?) *((?:\d{1,3}(?:,\d{3})+|\d+)(?:\.\d+)?|\.\d+) *(원정?|₩|KRW|won|%|\.-)?(\)?)$/i;

/**
 * Article, telephone and card numbers, items such as "(2)", and sizes such as "5A". The editor would drop zeros and signs, or
 * read them as -2 and 5:00. It would also read the article "1E05" as 100,000. Programs write that number as "1E+05".
 */
const CODE = /^(?:0\d+|\+\d{9,}|\d{16,}|\(\d{1,2}\)|\d+ ?[AP]|\d+E\d+)$/i;

/** Returns whether a text with digits must stay as it is written. */
const isCode = (text: string): boolean => CODE.test(withPlainCharacters(text));

/** Returns "₩-500,000" for "△ 500,000원", and null if the text is not an amount. */
function commonAmount(text: string): string | null {
  const [, sign = '', currency = '', innerSign = '', digits, unit = '', end = ''] =
    AMOUNT.exec(withPlainCharacters(text)) ?? [];
  const signs = sign.replace('+', '') + innerSign;
  if (!digits || signs.length > 1 || signs.includes('(') !== (end === ')')) return null;
  // "+5" and "+82" are not only used for amounts.
  if (sign === '+' && !digits.includes(',')) return null;
  // Korean keyboards have the won sign in the place of the backslash, and many type exactly that character.
  const isWon = /^(?:\\|KRW)$/i.test(currency) || /^(?:원|₩|KRW|won)/i.test(unit);
  return `${isWon ? '₩' : currency}${signs && '-'}${digits}${unit === '%' ? '%' : ''}`;
}

/**
 * Websites add invisible characters and fixed spaces, and Korean keyboards can type digits in full width. Several spaces
 * become one. Otherwise, `AMOUNT` would take minutes for a text with thousands of them.
 */
function withPlainCharacters(text: string): string {
  return text
    .replace(/[\u200b-\u200f\u2060]/g, '')
    .replace(/[\uff01-\uff5e]/g, (letter) => String.fromCharCode(letter.charCodeAt(0) - 0xfee0))
    .replaceAll('￦', '₩')
    .replace(/\s+/g, ' ')
    .trim();
}

/**
 * Numbers with or without separators for thousands, as spreadsheet programs write them. Everything else, for example 007,
 * 02-123-4567 or 1e3, is kept as text.
 */
const NUMBER =
  /^(-?)(?:([₩￦$€£¥]) *)?(-?)((?:0|[1-9]\d{0,14}|[1-9]\d{0,2}(?:,\d{3}){1,4})(?:\.\d{1,15})?)((?: ?원)?)$/;
/** Accounting formats show negative amounts in this way, for example $(1,500.00). But (1) is the number of an item. */
const IN_PARENTHESES = /^(?=.*(?:[₩￦$€£¥,]|\.\d\d\)))([₩￦$€£¥]?) *\(([^()]+)\)$/;
/** Spreadsheets show longer numbers in exponential notation, unless they have a format. */
const GENERAL_DIGITS = 11;

/** Returns a cell that looks like the text, for sheets that are created without the editor, or null for other texts. */
export function amountCell(text: string): CellSnapshot | null {
  // Korean estimates mark discounts with a triangle.
  const signed = text.replace(IN_PARENTHESES, '-$1$2').replace(/^[△▲−] ?/, '-');
  const number = NUMBER.exec(signed) ?? (isCode(text) ? null : NUMBER.exec(commonAmount(text) ?? ''));
  const [, sign, currency = '', innerSign, digits = '', unit = ''] = number ?? [];
  if (!digits || (sign && innerSign)) return percentageCell(text);
  const v = Number(`${sign || innerSign}${digits.replaceAll(',', '')}`);
  const isAmount = currency !== '' || unit !== '' || digits.includes(',');
  const [whole = '', decimals = ''] = digits.split('.');
  // Without a format, spreadsheets show the item "1.10" as 1.1, and a barcode as 8.80123E+12.
  if (!isAmount && !decimals.endsWith('0') && whole.length <= GENERAL_DIGITS) return { v };
  const pattern = `${currency && `"${currency}"`}${isAmount ? '#,##0' : '0'}${decimals && `.${'0'.repeat(decimals.length)}`}${unit && `"${unit}"`}`;
  return { v, s: { n: { pattern } } };
}

const PERCENTAGE = /^(-?(?:0|[1-9]\d{0,14})(?:\.(\d{1,13}))?)%$/;

function percentageCell(text: string): CellSnapshot | null {
  const [, percent, decimals = ''] = PERCENTAGE.exec(commonAmount(text) ?? '') ?? [];
  if (!percent) return null;
  const pattern = `0${decimals && `.${'0'.repeat(decimals.length)}`}%`;
  // A division by 100 could have rounding errors.
  return { v: Number(`${percent}e-2`), s: { n: { pattern } } };
}

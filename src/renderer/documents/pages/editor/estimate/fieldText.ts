/** How the fields of an estimate show their values, and what users can type into them. */
import { commonAmount, isCode } from '../../../../../shared/office/amounts.ts';
import { includesVat } from '../../../../../shared/office/vatRemarks.ts';
import { cleanEstimatePriceText, cleanEstimateQuantityText } from '../../../../../shared/pages/estimateFields.ts';
import {
  formatEstimateQuantity,
  formatEstimateRegNo,
  groupEstimateKrwDigits,
  koreanWonWords,
} from '../../../../../shared/pages/estimateTexts.ts';
import { todayIsoDate } from '../../../../../shared/pages/pageEstimateContract.ts';
import { addDaysToKey, nearestDay, nextDay } from '../../../../../shared/pages/planning/planningDates.ts';
import { i18n } from '../../../../locales/index.ts';
import { readDate, showDate } from '../../../dateText.ts';

export type FieldKind = 'text' | 'date' | 'regNo' | 'quantity' | 'price';

export function kindOfField(key: string): FieldKind {
  if (key === 'issuedOn' || key === 'validUntil') return 'date';
  if (key.endsWith('.regNo')) return 'regNo';
  if (/^items\.\d+\.q$/.test(key)) return 'quantity';
  return /^items\.\d+\.p$/.test(key) ? 'price' : 'text';
}

interface FieldFormat {
  /** The text of a field that is not being edited. */
  show: (value: string) => string;
  /** The text that the user begins to edit. */
  edit: (value: string) => string;
  /**
   * Returns the value for a typed text, or null if it can't be understood. A guess could change the price. `issuedOn` is only given
   * for the last day on which the estimate is valid.
   */
  read: (text: string, issuedOn?: string) => string | null;
}

/** Large units such as "2만" are not supported. */
const QUANTITY = /^(?:(?=\.?\d)(?:\d{0,6}|\d{1,3},\d{3})(?:\.\d*)?[^\d%％만억천백½¼¾⅓⅔]*|\.?)$/;
const PERCENTAGE = /^(\d{1,6}(?:\.\d*)?)\s*[%％]$/;
/**
 * For the result of `plainAmount` without commas, spaces and currency signs. Behind the number, there can be a remark, but no other
 * letters: "850k" is not 850.
 */
const PRICE =
  /^[-−－△▲(]*(?:(?=\.?\d)\d{0,12}(?:\.\d*)?(?:(?:원|won|krw|vat|부가세|[^\p{L}\d%％])[^\d%％만억천백]*)?|\.?)$/iu;

/** Such prices would be read as won. "엔지니어링" and "유로폼" are no currencies, but "천엔" is one. */
const FOREIGN_CURRENCY =
  /(?![₩￦])\p{Sc}|\b(?:USD|EUR|JPY|CNY|RMB|GBP|dollars|euros?|yen|yuan)\b|[元円]|달러|(?<=\d ?|\()불(?!\p{L})|(?<![^\P{L}백천만억])(?:유로|엔|위안)화?(?!\p{L})/iu;

export const isForeignCurrency = (text: string): boolean => FOREIGN_CURRENCY.test(text);

/** Prices are in whole won, and quantities have three decimals. */
const LOST_DECIMALS: Partial<Record<FieldKind, RegExp>> = { price: /\.\d*[1-9]/, quantity: /\.\d{3}\d*[1-9]/ };

export function losesDecimals(kind: FieldKind, text: string): boolean {
  return LOST_DECIMALS[kind]?.test(kind === 'price' ? plainAmount(text) : text) ?? false;
}

/** "1.200" is 1,200 in many countries. Without its decimals, it would become 1. */
const UNCLEAR_POINT = /^\D*\d{1,3}\.\d{3}\D*$/;
/** "30,000 25,000" are two prices, but "1 200 000" is one. */
const TWO_PRICES = /,\d{3}\s+\d|\d\s+(?!\d{3}(?!\d))\d/;
/** Several points, as in "1.200.000", can only be between thousands. */
const SEVERAL_POINTS = /^[^\p{L}\d]*\d{1,3}(?:\.\d{3}){2,}[\s원)]*$/u;
/**
 * Amounts such as "2천5백만" and "1억 80만원". Texts without digits must end with 원, because "천" is also a fabric. "5만 160만원"
 * and "5만 1,600,000원" are two amounts.
 */
const LARGE_UNITS =
  /^([-−－△▲₩￦ ]*)(?=.*(?:\d|원$))(?!.*(?:만.*[만억]|억.*억))((?:(?:(?:(?:\d{1,3}(?:,\d{3})+|\d+)(?:\.\d+)?|\.\d+) ?)?[천백만억] ?)+(?:\d,\d{3}|\d{0,4})) ?원?$/;
const FACTORS: Readonly<Record<string, number>> = { 백: 100, 천: 1_000, 만: 10_000, 억: 100_000_000 };

/**
 * Returns amounts such as "△ 500,000 won", "500만원" and "1.200.000" with a minus sign and without letters, and other texts
 * as they are. Typed prices and pasted tables use it, so that both accept the same amounts.
 */
export function plainAmount(text: string): string {
  const amount = isCode(text) ? null : commonAmount(text);
  if (amount !== null) return amount;
  return SEVERAL_POINTS.test(text) ? text.replaceAll('.', '') : withoutLargeUnits(text);
}

function withoutLargeUnits(text: string): string {
  const [, sign = '', number = ''] = LARGE_UNITS.exec(text.replace(/\s+/g, ' ').trim()) ?? [];
  if (!number) return text;
  // "1억 5천" and "1억 5,000" are short for 1억 5천만.
  const complete = number.replace(/[ ,]/g, '').replace(/억[^만]{1,4}$/, '$&만');
  let [sum, thousands] = [0, 0];
  for (const [, digits, small = '', large = ''] of complete.matchAll(/([\d.]+|(?=[천백만억]))([천백]?)([만억]?)/g)) {
    thousands += Number(digits || 1) * (FACTORS[small] ?? 1);
    if (!large) continue;
    // "2천5백만" is 2,500 times 10,000.
    sum += thousands * (FACTORS[large] ?? 1);
    thousands = 0;
  }
  return sign + String(Math.round(sum + thousands));
}

export const FIELD_FORMATS: Readonly<Record<FieldKind, FieldFormat>> = {
  text: { show: (value) => value, edit: (value) => value, read: (text) => text },
  date: {
    show: showDate,
    edit: (value) => value.replaceAll('-', '. '),
    read: readEstimateDate,
  },
  regNo: {
    show: formatEstimateRegNo,
    edit: formatEstimateRegNo,
    read(text) {
      const digits = text.replace(/\D/g, '');
      return digits.length <= 10 ? digits : null;
    },
  },
  quantity: {
    show: formatEstimateQuantity,
    edit: (value) => value,
    read: readQuantity,
  },
  price: {
    show: groupEstimateKrwDigits,
    edit: groupEstimateKrwDigits,
    // The estimate adds the VAT itself.
    read: (text) => (includesVat(text) ? null : readPrice(text)),
  },
};

/** Ignores remarks behind the price, also about its VAT. */
export function readPrice(typed: string): string | null {
  const text = plainAmount(typed);
  const isClear =
    !hasDecimalComma(text) &&
    !UNCLEAR_POINT.test(text) &&
    !TWO_PRICES.test(text) &&
    !isForeignCurrency(text) &&
    PRICE.test(text.replace(/[\s,₩￦]/g, ''));
  if (!isClear) return null;
  const rounded = text.replace(/[\d,]*\.\d+/, (number) => String(Math.round(Number(number.replaceAll(',', '')))));
  return cleanEstimatePriceText(rounded);
}

/** Converts "5%" to 0.05, because overheads are often a percentage of the price. */
function readQuantity(text: string): string | null {
  const typed = commonQuantity(text);
  const [, percentage] = PERCENTAGE.exec(typed) ?? [];
  if (percentage) {
    const thousandths = Number(`${percentage}e1`);
    // Quantities have three decimals. Rounding 3.25% to 0.033 would change the price.
    return Number.isInteger(thousandths) ? String(thousandths / 1000) : null;
  }
  // Copied results of formulas can have more decimals, which would be cut off.
  const rounded = typed.replace(/^\d*(?:,\d{3})?\.\d{4,}/, (number) =>
    String(Math.round(Number(`${number.replace(',', '')}e3`)) / 1000),
  );
  return QUANTITY.test(rounded) ? cleanEstimateQuantityText(rounded) : null;
}

const FRACTIONS: Readonly<Record<string, string>> = { '½': '.5', '¼': '.25', '¾': '.75' };
/** For example "12자 반" and "2일반", but not "3 선반" or "1 일반". */
const HALF = /^(\d+)(\s*\p{L}+(?=\s+반$)|(?:자|일|평|주|달|년|개월|시간)(?=반$))\s*반$/u;

/** Keyboards have no key for the units in "12㎡" and "3㎥". Half units are often written as "12자 반" or "12½". */
const commonQuantity = (text: string) =>
  text
    .trim()
    .replace(/(?<=\d ?)m2$/i, '㎡')
    .replace(/(?<=\d ?)m3$/i, '㎥')
    .replace(HALF, '$1.5$2')
    .replace(/^(\d*)\s*([½¼¾])/, (_, whole: string, fraction: string) => `${whole || 0}${FRACTIONS[fraction]}`);

/**
 * Returns the quantity and the unit after one of them was typed, or null if they can't be understood. The unit may be
 * typed behind the quantity, as in "12㎡". The unit "%" is part of the quantity: "6" and "%" are 0.06, like "6%".
 */
export function readQuantityAndUnit(typed: string, unit: string): { q: string; u: string } | null {
  const [typedUnit = ''] = /[^\d.,\s%％]\D*$/.exec(commonQuantity(typed)) ?? [];
  const isPercentage = /^\s*[%％]\s*$/.test(unit) && /\d/.test(typed) && !typedUnit;
  const q = readQuantity(isPercentage ? `${typed.replace(/[%％]/, '')}%` : typed);
  if (q === null) return null;
  return { q, u: isPercentage ? '' : typedUnit || unit };
}

/**
 * "12,5" is a decimal number in many countries. Without the comma, it would become 125. While the user is typing, it can
 * also be the start of 12,500.
 */
export function hasDecimalComma(price: string): boolean {
  return /,\d{1,2}\D*$/.test(price);
}

/** A last comma with fewer than three digits behind it. Grouping never creates one, so the user has typed it. */
const TYPED_COMMA = /\d,\d{0,2}$/;

/** The total as it is written out on Korean paper forms. Returns an empty text in English, because the words are Korean. */
export function totalInWords(total: number | null): string {
  if (total === null || i18n.language !== 'ko') return '';
  return i18n.t('estimate:inWords', { words: koreanWonWords(total) });
}

/** For example "14일", "견적일로부터 2주 이내" and "30 days". */
const PERIOD = /^(?:\D*(?:부터|후) ?)?(\d{1,3}) ?(?:일|days?|(주일?|weeks?))간?(?: ?이?내)?$/i;

/** After the date `issuedOn`, the last day can also be a number of days or weeks. */
function readEstimateDate(text: string, issuedOn?: string): string | null {
  const typed = text.trim();
  if (!typed) return '';
  const start = issuedOn || todayIsoDate();
  const isLastDay = issuedOn !== undefined;
  const [, count, weeks] = (isLastDay && PERIOD.exec(typed)) || [];
  if (count) return addDaysToKey(start, Number(count) * (weeks ? 7 : 1));
  return readDate(typed, start, isLastDay ? nextDay : nearestDay);
}

export interface EditedText {
  text: string;
  caret: number;
}

/**
 * Groups the digits of a price after an edit and keeps the cursor beside the same digit. `before` is the text before the
 * edit, and `after` is the content of the field, with the cursor of the browser.
 */
export function editPriceText(before: string, after: EditedText, inputType: string): EditedText {
  let { text, caret } = after;
  const hasTypedComma = TYPED_COMMA.test(before);
  const isOnlyComma =
    !hasTypedComma && text.length === before.length - 1 && text.replaceAll(',', '') === before.replaceAll(',', '');
  // The comma would come back at once, so delete the digit beside it.
  if (isOnlyComma && inputType === 'deleteContentBackward') {
    text = text.slice(0, caret - 1) + text.slice(caret);
    caret -= 1;
  } else if (isOnlyComma && inputType === 'deleteContentForward') text = text.slice(0, caret) + text.slice(caret + 1);
  // A point between digits would cut off the thousands behind it.
  if (inputType === 'insertText' && text[caret - 1] === '.' && /^,?\d/.test(text.slice(caret)))
    return { text: before, caret: caret - 1 };
  if (TYPED_COMMA.test(text) && (hasTypedComma || text === `${before},`)) return { text, caret };

  const [, sign = '', digits, decimals = ''] = /^(-?)([\d,]+)(\.\d*)?$/.exec(text) ?? [];
  if (digits === undefined) return { text, caret };
  const grouped = sign + digits.replaceAll(',', '').replace(/\B(?=(?:\d{3})+$)/g, ',') + decimals;
  return { text: grouped, caret: placeAfter(grouped, text.slice(0, caret).replaceAll(',', '').length) };
}

/** Returns the position behind this number of characters, without counting commas. */
function placeAfter(text: string, count: number): number {
  let left = count;
  let place = 0;
  while (left > 0 && place < text.length) {
    if (text[place] !== ',') left -= 1;
    place += 1;
  }
  return place;
}

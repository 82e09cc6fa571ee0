/** Formats the numbers, dates and amounts of an estimate. */
import { cleanEstimatePriceText, cleanEstimateQuantityText, fieldText } from './estimateFields.ts';
import { cleanIsoDate } from './pageEstimateContract.ts';

const DIGIT_WORDS = ['', '일', '이', '삼', '사', '오', '육', '칠', '팔', '구'];
/** From ones to thousands. */
const PLACE_WORDS = ['', '십', '백', '천'];
const GROUP_WORDS = ['', '만', '억', '조'];

/** Formats a price while it is being typed. */
export function groupEstimateKrwDigits(value: unknown): string {
  return withCommas(cleanEstimatePriceText(value));
}

export function formatEstimateKrw(amount: unknown): string {
  return typeof amount === 'number' && Number.isFinite(amount) ? (amount + 0).toLocaleString('en-US') : '';
}

/** For sums. A dash means that the amount can't be calculated. */
export function formatEstimateWon(amount: number | null): string {
  if (amount === null) return '–';
  return `${amount < 0 ? '-' : ''}₩${formatEstimateKrw(Math.abs(amount))}`;
}

export function formatEstimateRegNo(value: unknown): string {
  const digits = fieldText(value).replace(/\D/g, '');
  return digits.length === 10 ? `${digits.slice(0, 3)}-${digits.slice(3, 5)}-${digits.slice(5)}` : digits;
}

export function formatEstimateQuantity(value: unknown): string {
  const [whole = '', decimals = ''] = cleanEstimateQuantityText(value).split('.');
  const kept = decimals.replace(/0+$/, '');
  return kept ? `${whole || '0'}.${kept}` : whole;
}

export function formatEstimateDate(iso: unknown, style: 'iso' | 'dot' | 'korean' = 'iso'): string {
  const date = cleanIsoDate(iso);
  const [year = '', month = '', day = ''] = date.split('-');
  if (!date || style === 'iso') return date;
  return style === 'dot' ? `${year}. ${month}. ${day}` : `${year}년 ${Number(month)}월 ${Number(day)}일`;
}

/** Returns the amount in Korean words. Paper forms contain it, so that nobody can add digits later. */
export function koreanWonWords(amount: unknown): string {
  if (!Number.isSafeInteger(amount) || (amount as number) < 0) return '';
  const digits = [...String(amount)].reverse().map(Number);
  const words = GROUP_WORDS.map((groupWord, group) => {
    const word = digits
      .slice(group * 4, group * 4 + 4)
      .map((digit, place) => wordOf(digit, place))
      .reverse()
      .join('');
    return word && word + groupWord;
  });
  return words.reverse().join('') || '영';
}

/** 1000 is written "천" without "일", but 1 is written "일". */
function wordOf(digit: number, place: number): string {
  if (digit === 0) return '';
  return (digit === 1 && place > 0 ? '' : DIGIT_WORDS[digit]) + (PLACE_WORDS[place] ?? '');
}

function withCommas(digits: string): string {
  return digits.replace(/\B(?=(?:\d{3})+$)/g, ',');
}

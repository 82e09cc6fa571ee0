/** How the fields of an estimate show their values, and what users can type into them. */
import { cleanEstimatePriceText, cleanEstimateQuantityText } from '../../../../../shared/pages/estimateFields.ts';
import {
  formatEstimateQuantity,
  formatEstimateRegNo,
  groupEstimateKrwDigits,
  koreanWonWords,
} from '../../../../../shared/pages/estimateTexts.ts';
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
  /** Returns the value for a typed or pasted text, or null if it isn't clear. A guess could change the total. */
  read: (text: string) => string | null;
}

const QUANTITY = /^(?:\d{0,6}|\d{1,3},\d{3})(?:\.\d{0,3})?$/;
/** Whole won. Spreadsheets also write "₩ 12,000.00". */
const PRICE = /^[-−]?\s*[₩￦]?\s*-?(?:\d{0,12}|\d{1,3}(?:,\d{3}){1,3})(?:\.00?)?\s*원?$/;

export const FIELD_FORMATS: Readonly<Record<FieldKind, FieldFormat>> = {
  text: { show: (value) => value, edit: (value) => value, read: (text) => text },
  date: {
    show: showDate,
    edit: (value) => value.replaceAll('-', '. '),
    read: (text) => (text.trim() ? readDate(text) : ''),
  },
  regNo: {
    show: formatEstimateRegNo,
    edit: formatEstimateRegNo,
    read: (text) => (/^(?:\D*\d){0,10}\D*$/.test(text) ? text.replace(/\D/g, '') : null),
  },
  quantity: {
    show: formatEstimateQuantity,
    edit: (value) => value,
    read: (text) => (QUANTITY.test(text.trim()) ? cleanEstimateQuantityText(text) : null),
  },
  price: {
    show: groupEstimateKrwDigits,
    edit: groupEstimateKrwDigits,
    read: (text) => (PRICE.test(text.trim()) ? cleanEstimatePriceText(text) : null),
  },
};

/** The total as it is written out on Korean paper forms. Returns an empty text in English, because the words are Korean. */
export function totalInWords(total: number | null): string {
  if (total === null || i18n.language !== 'ko') return '';
  return i18n.t('estimate:inWords', { words: koreanWonWords(total) });
}

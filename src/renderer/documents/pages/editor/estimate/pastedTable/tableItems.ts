/**
 * Reads a table that was copied from a spreadsheet, a document or a website, so that its rows can become items of an estimate.
 *
 * The user decides what each column is and which rows are pasted, and sees the result of each choice. The program doesn't guess,
 * because a wrong sum costs the designer money: exact headings only prefill the choices, and no calculation decides what a row is.
 * If a table is read wrongly, don't add a rule for it. Make it easier to see and to correct in the dialog.
 */
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import { ESTIMATE_ITEM_MAX, type EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { isForeignCurrency, plainAmount, readPrice, readQuantityAndUnit } from '../fieldText.ts';
import { canBeSumName, isDiscountName, isSumName } from '../itemNames.ts';
import { sumOf } from './pasteRows.ts';

export type Lines = readonly (readonly string[])[];

/** A field of the item, or its amount (`a`). Several amounts are added, such as material and labor. */
export const COLUMN_ROLES = ['d', 'q', 'u', 'p', 'a', 'none'] as const;
export type ColumnRole = (typeof COLUMN_ROLES)[number];

const HEADINGS: readonly (readonly [ColumnRole, string])[] = [
  ['d', '품명 품목 품목명 항목 내역 내용 공종 공사명 구분 상품명 제품명 자재명 규격 사양 모델명 색상 재질 위치 공간'],
  ['d', '세부내용 세부내역 세부항목 공사내용 작업내용 상세내용 제품 모델 브랜드 사이즈 크기 옵션'],
  ['d', 'item items name description work spec specification size room brand model'],
  ['q', '수량 물량 quantity qty'],
  ['u', '단위 unit'],
  ['p', '단가 unitprice rate'],
  ['a', '금액 공사금액 견적금액 공급가액 합계 계 비용 자재비 재료비 노무비 인건비 경비 amount total'],
  ['none', '번호 순번 비고 세액 부가세 no # remark remarks note notes vat tax'],
];
const ROLES = new Map(HEADINGS.flatMap(([role, words]) => words.split(' ').map((word) => [word, role] as const)));
/** For example "(원)" and "(만원, VAT 포함)". The user is asked about both. */
const MONEY_REMARK = /\((?:[\s,/:]|원|krw|won|[천만]|백만|단위|vat|부가세|별도|미?포함|10%)+\)/gi;

export function roleOfHeading(text = ''): ColumnRole | undefined {
  return ROLES.get(text.replace(MONEY_REMARK, '').replace(/[\s.]/g, '').toLowerCase());
}

/** Headings can be repeated for each section. */
function isHeadingLine(line: Lines[number]): boolean {
  const roles = line.flatMap((text) => roleOfHeading(text) ?? []);
  const hasNumber = line.some((text) => /^[^\p{L}\d]*\d[\d,.]*\D?$/u.test(text.trim()));
  return roles.length > 1 && roles.some((role) => ['q', 'p', 'a'].includes(role)) && !hasNumber;
}

/** Returns the cells without empty rows and columns. Each row has the same number of cells. */
export function readCopiedLines(copied: Lines): { lines: string[][]; skippedLines: number } {
  const isFilled = (text = '') => text.trim() !== '';
  const filled = copied.filter((line) => line.some(isFilled));
  // Totals are left out, so there can be more rows than an estimate has. A whole database would take too long to show.
  const shown = filled.slice(0, 2 * ESTIMATE_ITEM_MAX);
  const width = shown.reduce((most, { length }) => Math.max(most, length), 0);
  const columns = Array.from({ length: width }, (_, column) => column).filter((column) =>
    shown.some((line) => isFilled(line[column])),
  );
  const lines = shown.map((line) => columns.map((column) => line[column]?.trim() ?? ''));
  return { lines, skippedLines: filled.length - shown.length };
}

/** Returns what the columns are according to their headings. The others are `none` until the user chooses. */
export function prefillRoles(lines: Lines): ColumnRole[] {
  const headings = lines.filter(isHeadingLine);
  const rows = lines.slice(lines.indexOf(headings[0] ?? [])).filter((line) => !headings.includes(line));
  const known = (lines[0] ?? []).map((_, column) => {
    const [role, ...others] = new Set(headings.flatMap((line) => (line[column] ? [roleOfHeading(line[column])] : [])));
    return others.length === 0 ? role : undefined;
  });
  const isRepeated = (role: ColumnRole | undefined) => known.filter((other) => other === role).length > 1;
  // A column with an unknown heading, such as "List price", "Offer B" or "Days", can change what the amounts are.
  const isUnclear =
    ['q', 'p', 'a'].some((role) => isRepeated(role as ColumnRole)) ||
    known.some((role, column) => !role && rows.some((line) => /\d/.test(line[column] ?? '')));
  return known.map((role) => {
    if (!role || role === 'd') return role ?? 'none';
    return isRepeated(role) || (isUnclear && (role === 'p' || role === 'a')) ? 'none' : role;
  });
}

export interface CopiedRow {
  /** The item that the row becomes. Without an amount, it has no price. */
  item: EstimateItem;
  /** The copied amounts, if several are added. */
  added: number[];
  /** Whether this is an item as far as its name tells. The user can change it. */
  isItem: boolean;
}

/** `unit` is the number of won that a plain number stands for, for example 1,000. */
export function readRows(lines: Lines, roles: readonly ColumnRole[], unit: number): CopiedRow[] {
  const columnsOf = (wanted: ColumnRole) => roles.flatMap((role, column) => (role === wanted ? [column] : []));
  const [names, amounts, prices] = [columnsOf('d'), columnsOf('a'), columnsOf('p')];
  const isForeign = (column: number) => lines.some((line) => isForeignHeading(line[column]));
  const foreign = new Set([...amounts, ...prices].filter(isForeign));

  return lines.map((line) => {
    const textsIn = (columns: readonly number[]) => columns.flatMap((column) => withoutDash(line[column]) || []);
    const wonIn = (columns: readonly number[]) =>
      columns
        .filter((column) => withoutDash(line[column]))
        .map((column) => (foreign.has(column) ? null : readWon(line[column] ?? '', unit)));
    // The names of overheads and totals are often in a merged cell that begins in the column of the numbers.
    const merged = line.slice(0, names[0] ?? 0).find((text) => /\p{L}/u.test(text));
    const d = (textsIn(names).join(' ') || merged || '').replace(/\s+/g, ' ');
    const [count = ''] = textsIn(columnsOf('q'));
    const [countedIn = ''] = textsIn(columnsOf('u'));
    const counted = readQuantityAndUnit(count, countedIn);
    const { q, u } = counted ?? { q: '', u: countedIn };
    const [price = null] = wonIn(prices);
    const item = { d, q, u, p: '' };
    const added = wonIn(amounts);
    // The price of an unknown quantity, such as "2 people, 3 days", isn't an amount.
    if (amounts.length === 0) item.p = (counted && price) ?? '';
    else if (added.length > 0 && !added.includes(null)) Object.assign(item, withAmount(item, price, addUp(added)));
    // Totals are often named in the column of the units or prices. In others, "VAT excluded" can be a remark about an item.
    const isSum = isSumName(d) || line.some((text, column) => roles[column] !== 'none' && isSumName(text));
    const isItem = d !== '' && estimateLineAmount(item) !== null && !isSum;
    return { item, added: added.length > 1 ? added.map(Number) : [], isItem };
  });
}

const withoutDash = (text = ''): string => text.replace(/^[-–—]$/, '');

const addUp = (amounts: readonly (string | null)[]): number => amounts.reduce((sum, amount) => sum + Number(amount), 0);

const isForeignHeading = (text = ''): boolean => !/\d/.test(text) && isForeignCurrency(text);

/** The client pays the copied amount. If the quantity and the price don't lead to it, the row becomes a lump sum. */
function withAmount(item: EstimateItem, price: string | null, amount: number): EstimateItem {
  const p = price ?? String(amount / Number(item.q || 1));
  const isExact = /^-?\d+$/.test(p) && estimateLineAmount({ ...item, p }) === amount;
  return isExact ? { ...item, p } : { ...item, q: '', u: '', p: String(amount) };
}

/** Returns null if the text isn't an amount in won, for example "USD 1,200" or "to be agreed". */
function readWon(text: string, unit: number): string | null {
  const price = readPrice(text) || null;
  // Below "Price (10,000 won)", the price "150,000원" is in won.
  if (price === null || unit === 1 || /[천만억원₩￦]|won|krw/i.test(text)) return price;
  // The price itself is rounded already: it is 2 for "1.5".
  const inWon = (number: string) => String(Math.round(Number(number.replace(/[\s,]/g, '')) * unit));
  return readPrice(plainAmount(text).replace(/[\d\s,]*\.?\d+/, inWon));
}

/** For example "(단위: 천원)" or "금액(만원)", but not the amount "300만원", the cloth "천 원단" or "천원 미만 절사". */
const MONEY_UNIT =
  /(?<![\d천백십억일이삼사오육칠팔구]\s*)(?:백만|[천만])\s*원(?!단(?!위)|[룸목통형]|(?:\s*(?:단위|이하|미만)){0,2}\s*절[사삭])|(?<!\d\s*)\b(?:thousand|million)/i;

export const mentionsMoneyUnit = (text: string): boolean => MONEY_UNIT.test(text);

/** Whether the user has chosen where the amounts are. */
export const hasAmounts = (roles: readonly ColumnRole[]): boolean => roles.some((role) => role === 'p' || role === 'a');

/**
 * Returns whether the sum of the items can differ from the copied total: no row that is left out has this sum, with or without VAT.
 * If all amounts are pasted, totals can be among the items. They have the sum of the rows above or below them. This only warns the
 * user.
 */
export function isDoubtful(
  items: readonly EstimateItem[],
  leftOut: readonly EstimateItem[],
  canAddVat: boolean,
): boolean {
  // Each amount can be rounded.
  const isNear = (one: number, other: number) => Math.abs(one - other) <= Math.max(1, items.length / 2);
  const isTotal = (total: number, sum: number) => isNear(total, sum) || (canAddVat && isNear(total, sum * 1.1));
  const totals = leftOut.flatMap((row) => estimateLineAmount(row) || []);
  if (totals.length > 0) return items.length > 0 && !totals.some((total) => isTotal(total, sumOf(items)));
  const rows = items.map((item) => {
    const amount = estimateLineAmount(item) ?? 0;
    // Totals contain a discount as a negative amount, even if it was copied without a minus sign.
    return { amount: isDiscountName(item.d) ? -Math.abs(amount) : amount, canBeSum: canBeSumName(item.d) };
  });
  const isSumOfRowsBefore = ({ amount, canBeSum }: (typeof rows)[number], row: number, all: typeof rows) => {
    let sum = 0;
    const before = all.slice(0, row).reverse();
    return before.some((other, distance) => {
      sum += other.amount;
      // Two items in a row often cost the same.
      return amount !== 0 && isTotal(amount, sum) && (distance > 0 || canBeSum);
    });
  };
  return rows.some(isSumOfRowsBefore) || rows.toReversed().some(isSumOfRowsBefore);
}

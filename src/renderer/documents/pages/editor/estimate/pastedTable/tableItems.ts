/**
 * Reads a table that was copied from a spreadsheet, a document or a website, so that its rows can become items of an estimate.
 *
 * The user decides what each column is and which rows are pasted, and sees the result of each choice. The program doesn’t guess amounts,
 * because a wrong sum costs the designer money: exact headings only prefill the choices. Only totals are recognized by their amounts.
 * If a table is read wrongly, don't add a rule for it. Make it easier to see and to correct in the dialog.
 */
import {
  canBeTaxName,
  compactHeading,
  ITEM_HEADINGS,
  isDiscountName,
  isPaymentName,
  isPriceName,
  isSumName,
} from '../../../../../../shared/office/itemNames.ts';
import { excludesVat, includesVat, mentionsVat } from '../../../../../../shared/office/vatRemarks.ts';
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import { ESTIMATE_ITEM_MAX, type EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { isForeignCurrency, plainAmount, readPrice, readQuantityAndUnit } from '../fieldText.ts';
import { keyOfCell } from './copiedCells.ts';
import { pricesInText } from './pricesInText.ts';
import { findTotals } from './totals.ts';

export type Lines = readonly (readonly string[])[];

/**
 * A field of the item, its amount (`a`), or an amount that is added to it (`extra`), such as labor beside a unit price, or subtracted if
 * it is a discount. Several amounts are added, too.
 */
export const COLUMN_ROLES = ['d', 'q', 'u', 'p', 'a', 'extra', 'none'] as const;
export type ColumnRole = (typeof COLUMN_ROLES)[number];

/** These amounts can be the whole amount of an item, or be added to its unit price. */
const PARTS = '비용 자재비 재료비 노무비 인건비 경비';
const WHOLE_AMOUNTS = '금액 공사금액 견적금액 공급가액 합계 계 amount total';
const HEADINGS: readonly (readonly [ColumnRole, string])[] = [
  ['d', ITEM_HEADINGS],
  [
    'd',
    '규격 사양 모델명 색상 재질 위치 공간 세부내용 세부내역 세부항목 공사내용 작업내용 상세내용 제품 모델 브랜드 사이즈 크기 옵션',
  ],
  ['d', 'work spec specification size room brand model'],
  ['q', '수량 물량 quantity qty'],
  ['u', '단위 unit'],
  ['p', '단가 unitprice rate'],
  ['a', `${WHOLE_AMOUNTS} ${PARTS}`],
  ['none', '번호 순번 비고 세액 부가세 no # remark remarks note notes vat tax'],
];
const ROLES = new Map(HEADINGS.flatMap(([role, words]) => words.split(' ').map((word) => [word, role] as const)));
/** For example "(원)" and "(만원, VAT 포함)". The user is asked about both. */
const MONEY_REMARK = /\((?:[\s,/:]|원|krw|won|[천만]|백만|단위|vat|부가세|별도|미?포함|10%)+\)/gi;

const headingOf = (text: string): string => compactHeading(text.replace(MONEY_REMARK, ''));

export const roleOfHeading = (text = ''): ColumnRole | undefined => ROLES.get(headingOf(text));

/** Returns whether this title is for all that an item costs, and not for a part such as labor. */
export const isWholeAmount = (title: string): boolean =>
  isSumName(title) || WHOLE_AMOUNTS.split(' ').includes(headingOf(title));

/** Headings can be repeated for each section. */
export function isHeadingLine(line: Lines[number]): boolean {
  const roles = line.flatMap((text) => roleOfHeading(text) ?? []);
  return roles.length > 1 && roles.some((role) => ['q', 'p', 'a'].includes(role)) && !hasNumber(line);
}

/** Returns the text above each column, also if it is no known heading. Below the group "labor", the amount is the "labor amount". */
export function titlesOf(lines: Lines): string[] {
  const firstNumbers = lines.findIndex((line) => line.some((text) => /\d/.test(text)));
  const above = lines.slice(0, Math.max(0, firstNumbers)).reverse();
  const joined = lines.map((line, row) => joinHeadings(line, lines[row + 1])).find(Boolean) ?? [];
  const headings = [joined, ...lines.filter(isHeadingLine), ...above];
  return (lines[0] ?? []).map((_, column) => headings.find((line) => line[column])?.[column] ?? '');
}

/** Returns null if these lines aren't the two rows of one heading. Only one of them has a title above the names of the items. */
function joinHeadings(groups: Lines[number], titles: Lines[number] = []): string[] | null {
  const lines = [groups, titles];
  // Below an unknown heading, the names are usually in the first column.
  const names = Math.max(
    0,
    groups.findIndex((_, column) => lines.some((line) => roleOfHeading(line[column]) === 'd')),
  );
  const isOne =
    titles.filter(Boolean).length > 1 &&
    (!groups[names] || !titles[names] || groups[names] === titles[names]) &&
    lines.some(isHeadingLine) &&
    !lines.some(hasNumber);
  if (!isOne) return null;
  let group = '';
  return groups.map((text, column) => {
    const title = titles[column] ?? '';
    // The name of a group is only in its first column. "(단위: 천원)" is no group.
    group = text.startsWith('(') ? '' : text || (title && group);
    return group === title ? title : `${group} ${title}`.trim();
  });
}

const COUNTED = '(?:㎡|m2|m²|m|평|헤베|개|대|장|매|조|본|인|명|세트|자|폭|회|일|ea)';
const PRICE_FOR_ONE = new RegExp(
  `단가|unit price|(?<!추)가$|(?:^|[\\s(])${COUNTED}당|/\\s*${COUNTED}(?![a-z가-힣])|\\b(?:per|each)\\b`,
  'i',
);

/** For example "설치단가", "개당 설치비" and "시공비(원/㎡)", but not "야간수당" or "마당 공사비". */
export const isPerPiece = (title: string): boolean =>
  (roleOfHeading(title) === 'p' || PRICE_FOR_ONE.test(title)) && !isSumName(title);

/** A second column of amounts is subtracted if it contains discounts. Many users choose "amount" for both. */
export function subtractDiscounts(roles: readonly ColumnRole[], titles: readonly string[]): ColumnRole[] {
  const isDiscount = (column: number) => isDiscountName(titles[column] ?? '');
  const hasAmount = roles.some((role, column) => role === 'a' && !isDiscount(column));
  return roles.map((role, column) => (role === 'a' && hasAmount && isDiscount(column) ? 'extra' : role));
}

/**
 * Returns by how much an extra amount changes the amount of the item: a discount lowers it, and a unit price counts for each piece. `item` is
 * null if its quantity is unknown.
 */
export function readExtra(title: string, won: string, item: EstimateItem | null): number | null {
  const amount = isPerPiece(title) ? item && estimateLineAmount({ ...item, p: won }) : Number(won);
  return amount !== null && isDiscountName(title) ? -Math.abs(amount) : amount;
}

/** Returns whether the item is a discount by its name or by one of its copied cells, such as "300,000원 할인". */
export const namesDiscount = (name: string, line: Lines[number], roles: readonly ColumnRole[]): boolean =>
  [name, ...line.filter((_, column) => roles[column] !== 'none')].some(isDiscountName);

const hasNumber = (line: Lines[number]): boolean => line.some((text) => /^[^\p{L}\d]*\d[\d,.]*\D?$/u.test(text.trim()));

/** "VAT excluded" can also be a remark about an item. */
const namesSum = (text: string): boolean => isSumName(text) && !excludesVat(text) && !includesVat(text);

interface CopiedLines {
  lines: string[][];
  /** Returns whether the cell at this place is one of these marked cells of the copied text. */
  hasMark: (marked: ReadonlySet<string>, row: number, column: number) => boolean;
  /** The number of lines that are too many to be shown. */
  skippedLines: number;
  /** The items of a second table that has its quantities or amounts in other columns. They must be pasted separately. */
  otherTable: string[];
}

/**
 * Returns the cells without empty columns. Each row has the same number of cells. Empty rows are only kept if the numbers in the
 * others belong to existing items.
 */
export function readCopiedLines(allLines: Lines, keepsRows = false): CopiedLines {
  const end = findOtherTable(allLines);
  const copied = allLines.slice(0, end);
  const isFilled = (text = '') => text.trim() !== '';
  const isFilledLine = (line: Lines[number]) => line.some(isFilled);
  const last = copied.findLastIndex(isFilledLine);
  const filled = [...copied.entries()].filter(([row, line]) => (keepsRows ? row <= last : isFilledLine(line)));
  // Totals are left out, so there can be more rows than an estimate has. A whole database would take too long to show.
  const shown = filled.slice(0, 2 * ESTIMATE_ITEM_MAX);
  const width = shown.reduce((most, [, { length }]) => Math.max(most, length), 0);
  const columns = Array.from({ length: width }, (_, column) => column).filter((column) =>
    shown.some(([, line]) => isFilled(line[column])),
  );
  return {
    lines: shown.map(([, line]) => columns.map((column) => line[column]?.trim() ?? '')),
    hasMark: (marked, row, column) => marked.has(keyOfCell(shown[row]?.[0], columns[column])),
    skippedLines: filled.length - shown.length,
    otherTable: allLines.slice(end + 1).flatMap((line) => {
      const texts = line.filter(isFilled);
      const isItem = (texts.length > 1 || /\d/.test(texts.join())) && !texts.some(namesSum) && !isHeadingLine(line);
      return isItem ? texts.join(' ') : [];
    }),
  };
}

/** Returns the row of the first headings to which the columns of the table above them don't fit, or else the number of rows. */
function findOtherTable(lines: Lines): number {
  // Below the items, there can be a table of totals.
  const isHeading = (line: Lines[number] = []) =>
    isHeadingLine(line) && line.some((text) => ['d', 'q', 'u', 'p'].includes(roleOfHeading(text) ?? ''));
  const first = lines.find(isHeading) ?? [];
  const isOther = (text: string, column: number) => {
    const roles = [roleOfHeading(text), roleOfHeading(first[column])];
    return !roles.includes(undefined) && roles[0] !== roles[1] && roles.some((role) => /[qpa]/.test(role ?? ''));
  };
  // Some headings have two rows.
  const other = lines.findIndex((line, row) => isHeading(line) && !isHeading(lines[row - 1]) && line.some(isOther));
  return other < 0 ? lines.length : other;
}

/**
 * Leaves out the numbers that a merged cell repeats in the rows below it, if they would be counted too often: merged quantities and unit
 * prices belong to each row, but merged amounts are the sum of all of them.
 */
export function readMergedCells(
  lines: Lines,
  roles: readonly ColumnRole[],
  isRepeated: (row: number, column: number) => boolean,
): Lines {
  return lines.map((line, row) => {
    const isCovered = (role: ColumnRole) => line.some((_, column) => roles[column] === role && isRepeated(row, column));
    // An item whose remark has several rows is still one item.
    const isSameItem =
      roles.includes('d') && line.every((text, column) => !text || roles[column] === 'none' || isRepeated(row, column));
    const isCountedAbove = (role: ColumnRole = 'none') =>
      role === 'a' || role === 'extra' || role === 'none' || (role === 'p' && isCovered('a'));
    return line.map((text, column) => {
      const isDropped = isSameItem || (/\d/.test(text) && isCountedAbove(roles[column]));
      return isDropped && isRepeated(row, column) ? '' : text;
    });
  });
}

/** Shops strike out old prices. */
export const withoutStruckOut = (lines: Lines, isStruckOut: (row: number, column: number) => boolean): Lines =>
  lines.map((line, row) => line.map((text, column) => (isStruckOut(row, column) ? '' : text)));

/** Returns true also for "2개월", "5 days" and "2026-01-05", but not for "3인 소파". */
const isNumber = (text: string): boolean => /^[^\p{L}\d]*\d[\d,.]*\s?\S*$/u.test(text);

/**
 * Returns what the columns are according to their headings. Texts before the quantities and amounts are part of the name, whatever their
 * heading is: too much in a name is seen at once, but a missing part isn't. The others are `none` until the user chooses.
 */
export function prefillRoles(lines: Lines): ColumnRole[] {
  const headings = lines.filter(isHeadingLine);
  const rows = lines.slice(lines.indexOf(headings[0] ?? [])).filter((line) => !headings.includes(line));
  const textsIn = (column: number) => rows.flatMap((line) => line[column] || []);
  const titled = (lines[0] ?? []).map((_, column) => {
    const [role, ...others] = new Set(headings.flatMap((line) => (line[column] ? [roleOfHeading(line[column])] : [])));
    return others.length === 0 ? role : undefined;
  });
  const firstNumbers = titled.findIndex((role) => role && role !== 'd' && role !== 'none');
  const known = titled.map((role, column) => {
    const texts = textsIn(column);
    const isText = column < firstNumbers && texts.filter(isNumber).length < texts.length / 2;
    const ownRole = role ?? (isText ? 'd' : undefined);
    // Options can have prices of their own.
    const hasPrices =
      ownRole === 'd' && texts.some((text) => isNumber(text) && pricesInText(text).some(({ name }) => !name));
    return hasPrices ? undefined : ownRole;
  });
  const isRepeated = (role: ColumnRole | undefined) => known.filter((other) => other === role).length > 1;
  const isPart = (text: string) => PARTS.split(' ').includes(headingOf(text));
  // A column with an unknown heading, such as "List price", "Offer B" or "Days", can change what the amounts are.
  const isUnclear =
    (known.includes('p') && headings.some((line) => line.some(isPart))) ||
    ['q', 'p', 'a'].some((role) => isRepeated(role as ColumnRole)) ||
    known.some((role, column) =>
      role ? !titled[column] && textsIn(column).some(isNumber) : textsIn(column).some((text) => /\d/.test(text)),
    );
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
  /** Whether it is left out because its amount is the total of the section that it names. */
  isHeading: boolean;
  /** Whether a quantity or a unit price was copied. */
  hasNumbers: boolean;
  /** Whether it lowers the total, although its amount can lack a minus sign. */
  isDiscount: boolean;
  /** An amount that can't be calculated, such as "-10%" and "1.5M". */
  unread: string;
  /** Whether the amount is in a foreign currency. */
  isForeign: boolean;
}

/** `unit` is the number of won that a plain number stands for, for example 1,000, unless the heading of its column says it. */
export function readRows(lines: Lines, chosen: readonly ColumnRole[], unit: number): CopiedRow[] {
  const titles = titlesOf(lines);
  const roles = subtractDiscounts(chosen, titles);
  const columnsOf = (wanted: ColumnRole) => roles.flatMap((role, column) => (role === wanted ? [column] : []));
  const [names, amounts, prices, extras] = [columnsOf('d'), columnsOf('a'), columnsOf('p'), columnsOf('extra')];
  const amountColumns = [...(amounts.length > 0 ? amounts : prices), ...extras];
  const isForeignTable = lines.some(hasCurrencyRemark);
  const isForeign = (column: number) => isForeignTable || lines.some((line) => isForeignHeading(line[column]));
  const foreign = new Set([...amounts, ...prices, ...extras].filter(isForeign));
  const units = unitsOfColumns(lines).map((own) => own ?? unit);
  const amountUnit = Math.max(1, ...amountColumns.map((column) => units[column] ?? 1));

  const heading = lines.findIndex(isHeadingLine);
  const firstRow = heading < 0 ? lines.findIndex((line) => line.some((text) => /[\d#]/.test(text))) : heading + 1;

  const rows = lines.map((copied, index) => {
    const named = names.some((column) => withoutDash(copied[column])) ? [] : columnOfName(copied, roles, amountColumns);
    const line = copied.map((text, column) => (named.includes(column) ? '' : text));
    const textsIn = (columns: readonly number[]) => columns.flatMap((column) => withoutDash(line[column]) || []);
    const isForeignAmount = (column: number) => {
      const text = line[column] ?? '';
      return /\d/.test(text) && (isForeignCurrency(text) || (foreign.has(column) && !IN_WON.test(text)));
    };
    const wonIn = (columns: readonly number[]) =>
      columns
        .filter((column) => withoutDash(line[column]))
        .map((column) => (isForeignAmount(column) ? null : readWon(line[column] ?? '', units[column])));
    const d = [...named.map((column) => copied[column]), ...textsIn(names)].join(' ').replace(/\s+/g, ' ');
    const [count = ''] = textsIn(columnsOf('q'));
    const [countedIn = ''] = textsIn(columnsOf('u'));
    const counted = readQuantityAndUnit(count, countedIn);
    const { q, u } = counted ?? { q: '', u: countedIn };
    const [price = null] = wonIn(prices);
    const item = { d, q, u, p: '' };
    const amountsIn = (columns: readonly number[]) =>
      wonIn(columns.filter((column) => !isWithoutAmount(line[column] ?? '')));
    // The price of an unknown quantity, such as "2 people, 3 days", isn't an amount.
    const productOf = (p: string | null) =>
      counted && p !== null ? (estimateLineAmount({ ...item, p })?.toString() ?? null) : null;
    const extrasIn = (column: number) =>
      amountsIn([column]).map((won) =>
        won === null ? null : (readExtra(titles[column] ?? '', won, counted && item)?.toString() ?? null),
      );
    const added = [
      ...(amounts.length > 0 ? amountsIn(amounts) : amountsIn(prices).map(productOf)),
      ...extras.flatMap(extrasIn),
    ];
    if (amounts.length + extras.length === 0) item.p = (counted && price) ?? '';
    else if (added.length > 0 && !added.includes(null))
      Object.assign(item, withAmount(item, extras.length > 0 ? null : price, addUp(added)));
    // Totals are often named in the column of the units or prices.
    const isSum =
      isSumName(d) || isPriceName(d) || copied.some((text, column) => roles[column] !== 'none' && namesSum(text));
    const isItem = d !== '' && estimateLineAmount(item) !== null && !isSum;
    const pricesIn = (text: string, column: number) =>
      pricesInText(text).flatMap((found) => {
        const amount = Number(readWon(found.price, units[column]));
        return amount ? { d: found.name || d, q: '', u: '', p: String(amount) } : [];
      });
    const row = {
      item,
      added: added.length > 1 ? added.map(Number) : [],
      isItem,
      isHeading: false,
      hasNumbers: [count, countedIn, ...(amounts.length > 0 ? textsIn(prices) : [])].some(Boolean),
      isDiscount: namesDiscount(d, copied, roles),
      unread: '',
      isForeign: false,
    };
    if (amountColumns.length === 0) return row;
    // "(단위: 1,000원)" and "₩1,000" above the table aren't amounts.
    if (mentionsMoneyUnit(copied)) return isItem ? row : { ...row, item: { ...item, p: '' } };
    if (item.p) return row;
    if (amountColumns.some((column) => line[column])) {
      const isForeign = amountColumns.some(isForeignAmount);
      const isUnread =
        index >= firstRow && !isHeadingLine(copied) && textsIn(amountColumns).some((text) => !isWithoutAmount(text));
      return { ...row, isForeign, unread: isUnread ? textsIn(amountColumns).join(' + ') : '' };
    }
    // The amount is somewhere else, for example in a remark below the table or in a second table with other columns. The user decides
    // whether it is part of the estimate.
    if (counted && price !== null) return { ...row, item: { ...item, p: price } };
    const [found, ...others] = line.flatMap(pricesIn);
    return found && others.length === 0 ? { ...row, item: found } : row;
  });
  const firstItem = rows.findIndex(({ item, isItem }) => isItem && !isPaymentName(item.d));
  if (firstItem >= 0 && repeatsItems(rows))
    for (const row of rows.slice(firstItem)) if (isPaymentName(row.item.d)) row.isItem = false;
  const totals = findTotals(rows, roundingOf(amountUnit));
  const items = rows.map((row, index) => {
    const isHeading = totals.get(index);
    return isHeading === undefined ? row : { ...row, isItem: false, isHeading };
  });
  return items.map((row, index) => {
    const above = items.slice(0, index).map(({ item, isItem }) => (isItem ? estimateLineAmount(item) : 0));
    return row.isItem && canBeTaxName(row.item.d) && isVatOf(above, row.item, amountUnit)
      ? { ...row, isItem: false }
      : row;
  });
}

/** Returns whether the item costs as much as the VAT of these amounts, or as the VAT that they include. */
export function isVatOf(
  amounts: readonly (number | null)[],
  item: EstimateItem,
  unit: number,
  parts = [10, 11],
): boolean {
  const sum = amounts.reduce<number>((total, amount) => total + (amount ?? 0), 0);
  const vat = estimateLineAmount(item) ?? 0;
  return vat > 0 && parts.some((part) => Math.abs(vat - sum / part) <= roundingOf(unit));
}

/** Suppliers often cut off the last digit of the total or of its VAT. Amounts in thousands are rounded to them. */
export const roundingOf = (unit: number): number => Math.max(10, unit);

/**
 * Charges, discounts and totals at the end of a table are often named beside their amount, and overheads in a merged cell that begins
 * in the column of the numbers. Returns no column if no text can be a name.
 */
function columnOfName(line: Lines[number], roles: readonly ColumnRole[], [amount]: readonly number[]): number[] {
  if (!roles.includes('d')) return [];
  const hasQuantity = roles.some((role, column) => role === 'q' && /\d/.test(line[column] ?? ''));
  const column = line.slice(0, amount).findLastIndex((text, index) => {
    const isUnit = roles[index] === 'u' && hasQuantity;
    return /\p{L}/u.test(text) && !isUnit && (NUMBERED.test(text) || readQuantityAndUnit(text, '') === null);
  });
  return column < 0 ? [] : [column];
}

/** "1. 철거공사" isn't a quantity with a unit. */
const NUMBERED = /^\s*\d{1,2}[.)]\s*\p{L}{2}/u;

/** Such texts say that the item costs nothing more. All others can be amounts that the program can't read. */
const isWithoutAmount = (text: string): boolean =>
  /^[\s()–—-]*(?:별도|서비스|포함|무료|무상|free|included)?[\s()-]*$/i.test(text) ||
  (mentionsVat(text) && !/\d/.test(text));

/**
 * Returns whether a title or a remark says that all amounts are in a foreign currency, for example "(단위: USD)" and "Currency: EUR", but
 * not the lamp "EUR-200" or "1 USD = 1,380원".
 */
function hasCurrencyRemark(line: Lines[number]): boolean {
  const texts = line.filter(Boolean);
  const hasNumber = texts.some((text) => /\d/.test(text));
  const hasNames = line.some((text) => roleOfHeading(text) === 'd');
  // Other columns of the table can be in won.
  const isColumnHeading = (text: string) =>
    !hasNumber && (hasNames || roleOfHeading(text.replace(CURRENCY_CODE, '')) !== undefined);
  return (texts.length === 2 ? [...texts, texts.join(' ')] : texts).some(
    (text) =>
      isForeignCurrency(text) &&
      !isColumnHeading(text) &&
      (MONEY_WORD.test(text) || !text.replace(CURRENCY_CODE, '')) &&
      !ABOUT_WON.test(text),
  );
}

/** Returns whether a text contains any foreign currency. It can also be about something else, so the user must check it. */
export const mentionsForeignCurrency = (text: string): boolean =>
  isForeignCurrency(text) || (text.match(/\b[A-Z]{3}\b/g) ?? []).some((code) => CURRENCIES.has(code));

/** Some codes are also other words, for example in "CAD 도면". */
const CURRENCIES = new Set(
  Intl.supportedValuesOf('currency').filter(
    (code) => !/KRW|ALL|BAD|CAD|CUP|GEL|MAD|MOP|PEN|PTE|STD|TOP|TRY/.test(code),
  ),
);

const CURRENCY_CODE = /\([^()]*\)|\b[A-Z]{3}\b|\p{Sc}/gu;
const MONEY_WORD =
  /단위|통화|화폐|금액|가격|단가|합계|총액|currenc|\b(?:prices?|amounts?|totals?)\b|(?:[A-Z]{3}\)?|달러|유로|엔|위안)화? ?(?:로 ?)?(?:기준|표시)/i;
const ABOUT_WON = /\d ?원|원화|환율|(?:달러|유로|엔|위안)화? ?변동|[₩￦]|krw|\bwon\b|exchange/i;

/** A dash stands for an empty cell. */
export const withoutDash = (text = ''): string => text.replace(/^[-–—]$/, '');

export const addUp = (amounts: readonly (number | string | null)[]): number =>
  amounts.reduce<number>((sum, amount) => sum + Number(amount), 0);

/** Such amounts are in won, whatever the rest of the table says. */
const IN_WON = /[원₩￦]|won|krw/i;

const isForeignHeading = (text = ''): boolean => !/\d/.test(text) && isForeignCurrency(text);

/** The client pays the copied amount. If the quantity and the price don't lead to it, the row becomes a lump sum. */
export function withAmount(item: EstimateItem, price: string | null, amount: number): EstimateItem {
  // 2,948,400 / 46.8 is 63,000.00000000001.
  const p = price ?? String(Math.round(amount / Number(item.q || 1)));
  const isExact = /^-?\d+$/.test(p) && estimateLineAmount({ ...item, p }) === amount;
  return isExact ? { ...item, p } : { ...item, q: '', u: '', p: String(amount) };
}

/** Returns null if the text isn't an amount in won, for example "USD 1,200" or "to be agreed". */
export function readWon(text: string, unit = 1): string | null {
  const price = readPrice(text) || null;
  // Below "Price (10,000 won)", the price "150,000원" is in won.
  if (price === null || unit === 1 || /[천만억]/.test(text) || IN_WON.test(text)) return price;
  // The price itself is rounded already: it is 2 for "1.5".
  const inWon = (number: string) => String(Math.round(Number(number.replace(/[\s,]/g, '')) * unit));
  return readPrice(plainAmount(text).replace(/[\d\s,]*\.?\d+/, inWon));
}

/** For example "(단위: 천원)" or "금액(만원)", but not the amount "300만원", the cloth "천 원단" or "천원 미만 절사". */
const MONEY_UNIT =
  /(?<![\d천백십억일이삼사오육칠팔구]\s*)(?:백만|[천만])\s*원(?!단(?!위)|[룸목통형]|\s*(?:단위\s*)?(?:이하|미만|절[사삭]|버림))|(?<!\d\s*)\b(?:thousand|million)/i;
/** Any remark about the unit, except for plain won and sizes. */
const UNIT_REMARK = /(?:단위|\bunits?)\s*[:：]\s*(?!(?:원|won\b|krw|₩)(?!\s*\d)|[cm]?m\b|㎡)[^\s)]/i;
/** For example "₩1,000" or "(x1,000원)" as the only text of a line. "1,000,000" is rather an amount without a name. */
const ONLY_UNIT = /^[^\p{L}\d]*(?:x\s*)?(?:krw\s*)?(?:k|10?,?000)\s*(?:원|won)?[^\p{L}\d]*$/iu;

/**
 * Returns whether the amounts may be in another unit than won. Suppliers write it in many ways, so the user is asked about all of them
 * that aren't plainly won.
 */
export function mentionsMoneyUnit(line: Lines[number]): boolean {
  const texts = line.filter(Boolean);
  const isUnitOfHeading = (text: string) => {
    const [, name, unit = ''] = /^([^()[\]]+)[([]([^()[\]]+)[)\]]$/.exec(text) ?? [];
    const isMoney = hasAmounts([roleOfHeading(name) ?? 'none']);
    return isMoney && !IN_SINGLE_WON.test(unit) && !mentionsVat(unit) && !isForeignCurrency(unit);
  };
  return (
    texts.some((text) => MONEY_UNIT.test(text)) ||
    UNIT_REMARK.test(texts.join(' ')) ||
    (texts.length === 1 && ONLY_UNIT.test(texts[0] ?? '')) ||
    (!hasNumber(line) && texts.some(isUnitOfHeading))
  );
}

/**
 * Returns whether the amounts can be in thousands. The user is rather asked too often, because a missed unit makes the estimate a thousand
 * times too cheap. `unit` is the chosen one.
 */
export function areAmountsSmall(lines: Lines, items: readonly EstimateItem[], unit: number): boolean {
  const largest = Math.max(0, ...items.map((item) => estimateLineAmount(item) ?? 0)) / unit;
  if (largest === 0 || largest >= 500_000) return false;
  // A price in a remark, such as "delivery 50,000원", says nothing about the other amounts.
  const isInWon = (text: string) => IN_SINGLE_WON.test(text) || /^(?:[₩￦]\s*[\d,]+|[\d,]+\s*원)$/.test(text);
  return !lines.some((line) => line.some(isInWon));
}

/** For example "금액(원)" and "단가 (원/㎡)". */
const IN_SINGLE_WON = /(?:^|[([/:\s])(?:원|won|krw|₩)(?=$|[)\]/,\s])/i;

/**
 * Returns the number of won that a plain number in each column stands for, for example 1,000 below "금액(천원)". It is undefined if the
 * column has no such heading, or several different ones.
 */
export function unitsOfColumns(lines: Lines): (number | undefined)[] {
  const start = lines.findIndex((line) => isHeadingLine(line) || hasNumber(line));
  // Below the first headings, "만원" can also be a price.
  const headings = lines.filter((line, row) => row <= start || isHeadingLine(line) || isUnitRemark(line));
  return (lines[0] ?? []).map((_, column) => {
    const [unit, ...others] = new Set(headings.flatMap((line) => unitOfHeading(line[column]) ?? []));
    return others.length === 0 ? unit : undefined;
  });
}

/** For example "(단위: 천원)" as the only text of a line. */
const isUnitRemark = (line: Lines[number]): boolean => /^(?:[([]|단위)[^\d]*$/.test(line.filter(Boolean).join(' '));

/**
 * Returns whether tables below each other have amounts in different units, for example two quotes. Without a unit of its own, a table has the
 * one of the table above it.
 */
export function hasMixedUnits(lines: Lines): boolean {
  const tables: Lines[number][][] = [[]];
  for (const line of lines) {
    const isBelowHeadings = tables.at(-1)?.some(isHeadingLine);
    if (!hasNumber(line)) tables.at(-1)?.push(line);
    else if (isBelowHeadings) tables.push([]);
  }
  const unitsAbove: number[] = [];
  return tables.some((above, table) => {
    if (!above.some(isHeadingLine)) return false;
    const remarks = above
      .filter((line) => !isHeadingLine(line))
      .map((line) =>
        line
          .filter(Boolean)
          .join(' ')
          .replace(/1,000(?=\s*원)/, '천'),
      )
      .filter((text) => isUnitRemark([text]));
    const [remark] = remarks.flatMap((text) => unitOfHeading(`(${text.replace(/[()[\]]/g, '')})`) ?? []);
    return (lines[0] ?? []).some((_, column) => {
      const [own] = above.filter(isHeadingLine).flatMap((line) => unitOfHeading(line[column]) ?? []);
      const before = unitsAbove[column] ?? 1;
      unitsAbove[column] = own ?? remark ?? before;
      return table > 0 && unitsAbove[column] !== before;
    });
  });
}

function unitOfHeading(text = ''): number | undefined {
  // Other texts can be remarks about something else.
  const [heading = ''] = /\([^()]*\)$|^\S+$/.exec(text) ?? [];
  if (/\d/.test(text)) return undefined;
  const [unit = ''] = MONEY_UNIT.exec(heading) ?? [];
  if (!unit) return IN_SINGLE_WON.test(heading) ? 1 : undefined;
  if (/백만|million/i.test(unit)) return 1_000_000;
  return unit.startsWith('만') ? 10_000 : 1_000;
}

/** Whether the user has chosen where the amounts are. */
export const hasAmounts = (roles: readonly ColumnRole[]): boolean =>
  roles.some((role) => role === 'p' || role === 'a' || role === 'extra');

/** Returns whether the amounts of the items are calculated from the columns with this role. */
export const isAdded = (roles: readonly ColumnRole[], role: ColumnRole): boolean =>
  role === 'a' || role === 'extra' || (role === 'p' && !roles.includes('a'));

/** Returns the largest number of won that a plain number in the columns with prices stands for. */
export function largestUnit(lines: Lines, roles: readonly ColumnRole[], unit: number): number {
  const units = unitsOfColumns(lines);
  return Math.max(unit, ...roles.map((role, column) => (role === 'd' ? 1 : (units[column] ?? 1))));
}

/**
 * Returns whether the payments are parts of the total of the other items. A quote can also consist of payments ("On signing", "Balance"), or
 * its total can contain a deposit.
 */
function repeatsItems(rows: readonly CopiedRow[]): boolean {
  const amountOf = ({ item }: CopiedRow) => estimateLineAmount(item) ?? 0;
  const sumOf = (list: readonly CopiedRow[]) => list.reduce((sum, row) => sum + amountOf(row), 0);
  const isNear = (amount: number, sum: number) => [1, 1.1].some((rate) => Math.abs(amount - sum * rate) <= rows.length);
  const [payments, others] = [true, false].map((isPayment) =>
    rows.filter(({ item, isItem }) => isItem && isPaymentName(item.d) === isPayment),
  ) as [CopiedRow[], CopiedRow[]];
  const totals = rows.filter((row) => !row.isItem && amountOf(row) > 0);
  if (totals.some((total) => isNear(amountOf(total), sumOf(payments) + sumOf(others)))) return false;
  return (
    totals.length > 0 ||
    others.some(({ hasNumbers }) => hasNumbers) ||
    (others.length > 1 && isNear(sumOf(payments), sumOf(others)))
  );
}

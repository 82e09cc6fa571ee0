/** Finds out which columns of a copied table belong to which fields of an estimate. */
import { cleanEstimatePriceText } from '../../../../../shared/pages/estimateFields.ts';
import { ESTIMATE_ITEM_MAX } from '../../../../../shared/pages/pageEstimateContract.ts';
import type { EstimateItemField } from './estimateFields.ts';
import { plainAmount } from './fieldText.ts';

/** The description, quantity, unit, unit price and amount. Columns that were not copied are undefined. */
export type EstimateCells = readonly (string | undefined)[];

type Lines = readonly (readonly string[])[];

interface Columns {
  /** The name of the item and its specification. An estimate has one field for both. */
  description: number[];
  quantity: number;
  unit: number;
  price: number;
  amount: number;
}

/** The columns of a table with separate prices for material and labor, which only has a common amount. */
interface SeparatePrices {
  prices: number[];
  amount: number;
}

export interface ArrangedTable {
  rows: EstimateCells[];
  /** The copied line of each row, with its prices in won. */
  lines: Lines;
  /** The columns that were understood. The numbers of all others are missing in the rows. */
  knownColumns: ReadonlySet<number>;
  /** The names of the columns, or an empty list if the table has no header. */
  header: readonly string[];
  /** The copied lines above the header, such as the name of the client. They are not in the rows. */
  above: Lines;
}

const HEADERS: Record<keyof Columns, RegExp> = {
  description: /^(?:품명|품목|항목|내역|내용|공종|자재명?|규격|사양|description|items?|name|spec(?:ification)?|size)$/,
  quantity: /^(?:.*수량|소요량|인원|quantity|q['’]?ty\.?)$/,
  unit: /^(?:단위|units?)$/,
  price: /^(?:(?:견적|시공|공급|판매|개당|단위)?(?:단가|가격)|판매가|소비자가|(?:unit|u\/)?(?:price|cost)|rate)$/,
  amount:
    /^(?:(?:견적|시공|공급|판매|합계|총)?금액|공급가액?|합계|계|amount|net(?:amount|total)?|total(?:price|cost|amount)?)$/,
};
const UNIT =
  /^(?:m[23²³]?|㎡|㎥|평|kg|ton|l|ea|pcs?|set|box|roll|lot|day|hr?|식|개소?|매|장|조|대|인|명|일|회|통|포|롤|본|병|박스|세트|시간)$/i;
/** Columns that contain the quantity if there is no other one. */
const MEASURE = /^(?:물량|면적|개수|갯수|평수|공수|품|일수|ea|pcs|시간|hours?|hrs|area|count)$/;
const ZERO = /^[₩￦\s]*[0-]\s*원?\s*$/;
const COST = /^(?:재료비|자재비|노무비|인건비|경비|materials?|labou?r)$/;
/** Unlike "12T" or "600x600". */
const PLAIN_NUMBER = /^[^\p{L}\d]*\d[\d,]*(?:\.\d+)?[\s원)]*$/u;
/** A total with VAT is at most this many times the amount, if both are rounded. */
const MOST_VAT = 1.11;
/** If all numbers behind the names are smaller, they are quantities. */
const LEAST_PRICE = 1_000;
/** If all numbers behind the names are larger, none of them is a quantity. */
const LEAST_OFFER = 10_000;
/** Where the unit is in tables that are pasted in the order of the estimate. */
const UNIT_PLACES: Readonly<Record<EstimateItemField, number>> = { d: 2, q: 1, u: 0, p: -1 };
/** Unlike 계약금액, the amount of the whole contract. */
const PAYMENT =
  /계약금(?!액)|착수금|선급?금|중도금|잔금|^(?:deposit|balance|(?:down|first|second|final|progress)\s*payment)/i;
/** Includes taxes, and payments, which are often listed below the total. */
const TOTAL = new RegExp(
  [
    /합\s*계|[소총]\s*계|(?:^|\s)[계합총]$|총\s*(?:액|금액|비용|공사|견적)|최종\s*(?:금액|견적)|직접\s*공사비|순\s*공사|공급가/,
    /누계|(?:견적|공사|전체|청구|결제)\s*금액(?!\s*[가-힣])|견적[가액]$|\b(?:amount|balance)\s*due\b/,
    /^sum$|total|부가\s*(?:가치)?세|^세[액금]|\b(?:vat|tax|gst)(?![a-z])/,
    /계약금액/,
    PAYMENT,
  ]
    .map(({ source }) => source)
    .join('|'),
  'i',
);
/** Unlike "Total painting", which can also be an item. */
const CLEAR_TOTAL = new RegExp(
  `(?:${TOTAL.source})(?:[합계금액비가원]|공사|견적|포함|별도|제외|amount|price|cost|due|(?:in|ex)cl\\w*\\b|with(?:out)?|tax|vat|[^\\p{L}])*$`,
  'iu',
);
/** Items can also have a remark such as "(부가세 별도)", which doesn't make them a tax. "(VAT)" marks a tax. */
const VAT_REMARK = /(?<=\p{L}.*)\((?!vat\))[^()]*(?:부가세|vat)[^()]*\)\s*$/iu;
const DISCOUNT =
  /(?:할인|절[사삭]|에누리|네고|nego|공제|차감|(?:단수|끝전|끝수)\s*(?:정리|조정)|^dc|discount)(?:\s*금?액)?[^\p{L}]*$/iu;
/** The header or a cell of a column with discounts. Deposits also reduce the amount to pay, but not the price. */
const DISCOUNT_COLUMN = /할인|에누리|네고|절사|^dc|discount|%$/;
/** The gaps in names such as "합 계", "부 가 세" and "V.A.T". */
const LETTER_GAP = /(?<![\p{L}\d])(\p{L})[\s.]+(?=\p{L}(?![\p{L}\d]))/gu;
/** Clients must not see what the studio pays for an item. */
const OWN_COST =
  /^(?:.*원가|매입(?:가격?|단가|금액)?|마진율?|(?:our|net|purchase)?(?:cost|price)|costprice|margin|markup)%?$/;
const ROW_NUMBER = /^(?:no\.?|#|번호|순번|연번)$/;
/** For example "(단위: 천원)" or "금액(만원)". */
const WON_UNIT = /(?:\(|단위\s*:)\s*(?:단위\s*:?)?\s*(천|만|백만)\s*원\s*(?:[,)]|$)/m;
/** A name or size such as "(2121)" must not become "-2121". Prices in parentheses are read later. */
const ARTICLE_NUMBER = /^\s*\(\d+\)\s*$/;
/** For example "1.200" and "1.200.000". */
const GROUPED_WITH_POINTS = /^[^\p{L}\d]*\d{1,3}(?:\.\d{3})+[\s원)]*$/u;
const HEADER_LINES = 10;
/** Every combination of three columns is tried, which would take too long in a very wide table. */
const COLUMNS_MAX = 20;

/**
 * Returns null for tables whose columns can't be recognized. They are pasted in the order of the estimate, beginning at the
 * field `start`.
 */
export function arrangeEstimateColumns(copied: Lines, start: EstimateItemField): ArrangedTable | null {
  const lines = start === 'd' ? withQuantityBeforePrice(copied) : copied;
  // The title of the table can be above the header.
  const header = lines.length > 1 ? lines.slice(0, HEADER_LINES).find(columnsOfHeader) : undefined;
  const named = header ? columnsOfHeader(header) : null;
  const sample = lines.slice(0, ESTIMATE_ITEM_MAX);
  // Each of these columns can have any name, for example that of its unit.
  const isIncomplete = named !== null && Math.min(named.quantity, named.price, named.amount) < 0;
  const found =
    (isIncomplete ? columnsOfAmounts(sample, 1) : null) ??
    (named && withChargedPrice(withUnknownQuantity(named, sample), sample)) ??
    columnsOfAmounts(sample, start === 'd' ? 1 : 0) ??
    columnsOfAmounts(sample, 1, quantityWithDays) ??
    columnsOfTotals(sample) ??
    columnsBeforeAmount(lines.slice(0, HEADER_LINES)) ??
    columnsOfOffers(sample, start) ??
    columnsOfPrices(sample, start) ??
    priceListColumns(sample, start);
  if (!found) return null;
  const columns = withAmountToPay(found, lines);
  const { quantity, unit, price } = columns;
  // Clients see the description, so the studio's own costs must never be part of it.
  const titles = lines.slice(0, HEADER_LINES).filter((line) => !line.some(isPlainNumber));
  const isOwnCost = (column: number) => titles.some((line) => OWN_COST.test(namesIn(line)[column] ?? ''));
  const isOtherPrice = (column: number) => {
    const cells = sample.filter((line) => line.some(isPlainNumber)).flatMap((line) => line[column]?.trim() || []);
    const numbers = cells.filter(isPlainNumber);
    // Article numbers have no commas, and sizes are smaller.
    const isPrice = numbers.some((text) => text.includes(',') && (numberIn(text) ?? 0) >= LEAST_OFFER);
    return isPrice && numbers.length > cells.length / 2;
  };
  const description = columns.description.filter((column) => !isOwnCost(column) && !isOtherPrice(column));
  const separate = separatePrices(sample, quantity);
  const amount = separate?.amount ?? columns.amount;
  // A header in another language has texts above the numbers. Below it, a single text can be a remark such as "free".
  const heading = header ?? lines.slice(0, HEADER_LINES).find(isHeading);
  const firstItem = lines.findIndex((line) => line === heading || line.some(isPlainNumber));
  const isUnknownHeader = (line: readonly string[]) => {
    const texts = [quantity, price, amount].filter((column) => line[column]?.trim());
    const isNamed = heading !== undefined && description.some((column) => line[column]?.trim());
    const isHeader = lines.indexOf(line) < firstItem ? texts.length > 0 : texts.length > 1 && !isNamed;
    return isHeader && !line.some(isPlainNumber);
  };
  // Each section can repeat the header.
  const items = lines.filter((line) => line !== header && !isHeading(line) && !isUnknownHeader(line));
  const unknownHeaders = lines
    .slice(0, Math.max(0, firstItem))
    .filter((line) => !isHeading(line) && isUnknownHeader(line));
  const above = heading ? unknownHeaders : unknownHeaders.slice(0, -1);
  const rows = items.map((copiedLine, row): EstimateCells => {
    const texts = description.map((column) => copiedLine[column]?.trim()).filter(Boolean);
    const isNumbered = texts.length > 1 && /^\d+\.?$/.test(texts[0] ?? '');
    // The title of a section is often in the column with the row numbers, and that of a total right before its amount.
    // Quantities such as "3개" and units belong to an item without a name.
    const isTitle = (cell: string, column: number) =>
      column < Math.max(price, amount) &&
      Boolean(cell.trim()) &&
      !isPlainNumber(cell) &&
      numberIn(cell) === undefined &&
      !UNIT.test(cell.trim());
    const titleColumn = description.length > 0 && texts.length === 0 ? copiedLine.findIndex(isTitle) : -1;
    const line = titleColumn < 0 ? copiedLine : copiedLine.with(titleColumn, '');
    const text =
      description.length > 0
        ? (copiedLine[titleColumn]?.trim() ?? texts.slice(isNumbered ? 1 : 0).join(' '))
        : undefined;
    // Totals below a table are often written right beside their name, where the items have their quantities.
    const [ownNumber, ...otherNumbers] = line.filter(isPlainNumber);
    const isBesideName = !isPlainNumber(line[price]) && !isPlainNumber(line[amount]) && otherNumbers.length === 0;
    if (isClearTotal(text) && isBesideName && (numberIn(ownNumber) ?? 0) >= LEAST_PRICE)
      return [text, '', '', '', ownNumber];
    // Some totals also have the sums of the quantities and unit prices.
    const [totalCount, totalPrice, totalAmount] = [line[quantity], line[price], line[amount]].map(numberIn);
    if (isClearTotal(text) && totalPrice && totalAmount && !isProduct(totalCount, totalPrice, totalAmount))
      return [text, '', '', '', line[amount]];
    // A larger total behind the amount shows that the table has other prices, too, and that the pasted amount is wrong.
    const total = line
      .slice(amount + 1)
      .findLast((cell) => (numberIn(cell) ?? 0) > MOST_VAT * (numberIn(line[amount]) ?? Infinity));
    // Overheads can have the sum that they are a percentage of in place of a price.
    const isRate = line[unit]?.trim() === '%' && numberIn(line[amount]) !== undefined;
    const copiedPrice = separate
      ? sumOfPrices(separate.prices.map((column) => line[column]))
      : discountedPrice(line, { quantity, price, amount });
    const note = noteOfFreeItem(line, { quantity, price, amount });
    const unitPrice = isRate || note !== null ? '' : copiedPrice;
    // The other values of an overwritten row belong to its earlier name.
    const missing = text === undefined ? undefined : '';
    // Without any quantity, the price of an item that hasn't been counted yet would be a lump sum.
    const isUncounted = !line[quantity]?.trim() && Boolean(numberIn(line[price])) && ZERO.test(line[amount] ?? '');
    const copiedCount = separate ? line[quantity] : quantityWithDays(line, { quantity, price, amount });
    const count = isUncounted ? '0' : copiedCount;
    const remark = quantity < 0 && text && numberIn(line[price]) === undefined ? line[price]?.trim() : '';
    // In a price list, the price is the amount. It can also be the sum of a section or a total.
    const cells =
      quantity < 0
        ? [remark ? `${text} (${remark})` : text, '', line[unit] ?? '', '', line[price]]
        : [
            text && text + (note ?? ''),
            count ?? missing,
            line[unit] ?? missing,
            unitPrice ?? missing,
            total ?? line[amount],
          ];
    // Many discounts are written without a sign and would be added to the total.
    const hasSign = cells.some((cell) => cleanEstimatePriceText(cell).startsWith('-'));
    if (!isDiscountName(text) || hasSign) return cells;
    const reduction = reductionTo(numberIn(cells[4]), items.slice(0, row), items.slice(row + 1));
    if (reduction !== null) return [text, '', '', '', String(reduction)];
    return [...cells.slice(0, 3), ...cells.slice(3).map(asDiscount)];
  });
  // A column of numbers isn't a name. It can be a quantity with an unknown header.
  const texts = [...description, unit].filter((column) =>
    items.some((line) => line[column]?.trim() && !isPlainNumber(line[column])),
  );
  const knownColumns = new Set([...texts, quantity, price, amount, ...(separate?.prices ?? [])]);
  return {
    rows,
    lines: items,
    knownColumns,
    header: heading ?? unknownHeaders.at(-1) ?? lines.find(isUnknownHeader) ?? [],
    above,
  };
}

/** Estimates can have all prices in units of 1,000 or 10,000 won, or single prices such as "500만원" and "1.200.000". */
export function withPricesInWon(lines: Lines): Lines {
  const withDecimalPoint = (text: string) => {
    if (GROUPED_WITH_POINTS.test(text)) return text.replaceAll('.', '');
    return isPlainNumber(text) ? text.replace(',', '.') : text;
  };
  const hasPoints = hasThousandsPoints(lines.flat());
  const plain = hasPoints ? lines.map((line) => line.map(withDecimalPoint)) : lines;
  // Amounts such as "500만원" must not be multiplied by the unit of their column.
  return withHeaderUnits(plain).map((line) =>
    line.map((cell) => (ARTICLE_NUMBER.test(cell) ? cell : plainAmount(cell))),
  );
}

/** "1.200" is 1,200 in many countries, but it can also be a quantity with three decimals. The other numbers tell which. */
function hasThousandsPoints(cells: readonly string[]): boolean {
  const grouped = cells.filter((text) => GROUPED_WITH_POINTS.test(text));
  const numbers = cells.filter(isPlainNumber);
  const isOther = (text: string) => /\d,\d{3}|\d{4}/.test(text) || (text.includes('.') && !grouped.includes(text));
  return grouped.some((text) => /\.000(?!\d)/.test(text)) && !numbers.some(isOther);
}

function withHeaderUnits(lines: Lines): Lines {
  const head = lines.slice(0, HEADER_LINES);
  const unit = WON_UNIT.exec(head.flat().join('\n'))?.[1];
  if (!unit) return lines;
  const factor = { 천: 1_000, 만: 10_000, 백만: 1_000_000 }[unit] ?? 1;
  const isPrice = (name: string) => HEADERS.price.test(name) || HEADERS.amount.test(name);
  const columns = new Set(
    head.filter(isHeading).flatMap((line) => namesIn(line).flatMap((name, column) => (isPrice(name) ? column : []))),
  );
  const inWon = (cell: string) => {
    const sign = cleanEstimatePriceText(cell).startsWith('-') ? '-' : '';
    return sign + String(Math.round((numberIn(cell) ?? 0) * factor));
  };
  return lines.map((line) =>
    line.map((cell, column) => (columns.has(column) && isPlainNumber(cell) ? inWon(cell) : cell)),
  );
}

/** Moves the price behind the quantity and its unit in tables without a header, such as "Sofa | 500,000 | 2 | 1,000,000". */
function withQuantityBeforePrice(lines: Lines): Lines {
  if (lines.some(isHeading)) return lines;
  const rowNumbers = columnOfRowNumbers(lines);
  const numbers = lines.map((line) =>
    line.flatMap((text, column) => {
      const value = column === rowNumbers ? undefined : numberIn(text);
      return value === undefined ? [] : { column, value };
    }),
  );
  // Lump sums have no quantity.
  const [price, quantity] = numbers.toSorted((first, second) => second.length - first.length)[0] ?? [];
  if (!price || !quantity || price.column === 0) return lines;
  const items = numbers.filter((row) => row.some(({ column }) => column === quantity.column));
  const isReversed = items.every(([first, second, amount]) => {
    const isSameColumn = first?.column === price.column && second?.column === quantity.column;
    const isInOrder = (first?.value ?? 0) >= LEAST_PRICE && (second?.value ?? 0) < LEAST_PRICE;
    const isAmount = !amount || isProduct(second?.value, first?.value, amount.value);
    return isSameColumn && isInOrder && isAmount;
  });
  if (!isReversed) return lines;
  const hasUnit = lines.some((line) => UNIT.test(line[quantity.column + 1]?.trim() ?? ''));
  const end = quantity.column + (hasUnit ? 1 : 0);
  return lines.map((line) => {
    // "2개" would look like a part of the name.
    const count = numberIn(line[quantity.column]);
    const plain = count === undefined ? line : line.with(quantity.column, String(count));
    return plain.toSpliced(price.column, 1).toSpliced(end, 0, line[price.column] ?? '');
  });
}

/** Finds the last column of "amount, discount, amount to pay". */
function withAmountToPay(columns: Columns, lines: Lines): Columns {
  const field = columns.quantity < 0 ? 'price' : 'amount';
  const full = columns[field];
  const isReduced = (line: readonly string[], amount: number) =>
    discountedPrice(line, { quantity: -1, price: full, amount }) !== line[full];
  const width = full < 0 ? 0 : Math.min(COLUMNS_MAX, Math.max(...lines.map(({ length }) => length)));
  for (let amount = width - 1; amount > full + 1; amount -= 1) {
    const rows = lines.filter((line) => numberIn(line[full]) && numberIn(line[amount]));
    const isSame = (line: readonly string[]) => numberIn(line[full]) === numberIn(line[amount]);
    const hasDiscounts = lines.some((line) =>
      namesIn(line.slice(full + 1, amount)).some((name) => DISCOUNT_COLUMN.test(name)),
    );
    if (hasDiscounts && !rows.every(isSame) && rows.every((line) => isSame(line) || isReduced(line, amount)))
      return { ...columns, [field]: amount };
  }
  return columns;
}

/** Labor is often listed as people × days × price, but an estimate has one quantity. */
function quantityWithDays(
  line: readonly string[],
  { quantity, price, amount }: Pick<Columns, 'quantity' | 'price' | 'amount'>,
): string | undefined {
  const [count = 0, unitPrice, sum] = [line[quantity], line[price], line[amount]].map(numberIn);
  if (isProduct(count, unitPrice, sum)) return line[quantity];
  const between = line.slice(quantity + 1, Math.max(quantity + 1, price)).map(numberIn);
  const days = between.find((number) => isProduct(count * (number ?? 0), unitPrice, sum));
  return days ? String(Number((count * days).toFixed(3))) : line[quantity];
}

/** Estimates have no column for discounts, so these reduce the price. */
function discountedPrice(
  line: readonly string[],
  { quantity, price, amount }: Pick<Columns, 'quantity' | 'price' | 'amount'>,
): string | undefined {
  const [count = 1, fullPrice = 0, sum = 0] = [line[quantity], line[price], line[amount]].map(numberIn);
  const discount = count * fullPrice - sum;
  const isDiscount = (cell: string) => {
    const [, rate] = /^-?\s*(\d+(?:\.\d+)?)\s*%$/.exec(cell.trim()) ?? [];
    return Math.abs((rate ? (count * fullPrice * Number(rate)) / 100 : (numberIn(cell) ?? 0)) - discount) <= 1;
  };
  const reduced = sum / count;
  const hasDiscount = sum > 0 && discount > 1 && line.slice(price + 1, amount).some(isDiscount);
  return hasDiscount && Number.isInteger(reduced) ? String(reduced) : line[price];
}

/**
 * Free and optional items can have a price, but a word such as "서비스" or a zero as their amount. Returns the text to add to
 * their name, or null for other items.
 */
function noteOfFreeItem(
  line: readonly string[],
  { quantity, price, amount }: Pick<Columns, 'quantity' | 'price' | 'amount'>,
): string | null {
  const text = line[amount]?.trim() ?? '';
  if (!numberIn(line[price])) return null;
  if (/^[\p{L}\s]+$/u.test(text)) return ` (${text})`;
  return numberIn(line[quantity]) && ZERO.test(text) ? '' : null;
}

/**
 * Right below a total of 2,963,000, "Rounded down: 2,960,000" is the new total, not a discount. Returns the difference, or
 * null for discounts. These are confirmed by a later total without them.
 */
function reductionTo(amount = 0, above: Lines, below: Lines): number | null {
  const last = above.findLast((line) => line.some(isPlainNumber));
  const total = last?.some(isGrandTotal) ? (numberIn(last.findLast(isPlainNumber)) ?? 0) : 0;
  const isDiscount = amount < total && below.some((line) => line.some((cell) => numberIn(cell) === total - amount));
  return amount > total / 2 && amount <= total && !isDiscount ? amount - total : null;
}

function asDiscount(price: string | undefined): string | undefined {
  const digits = isPlainNumber(price) ? cleanEstimatePriceText(price) : '';
  return Number(digits) > 0 ? `-${digits}` : price;
}

/** Removes the gaps between the letters of totals and discounts, so that their names are recognized. */
export function withoutLetterGaps(text: string): string {
  const joined = text.replace(LETTER_GAP, '$1');
  return joined !== text && (TOTAL.test(joined) || DISCOUNT.test(joined)) ? joined : text;
}

export function canBeTotal(text = ''): boolean {
  return TOTAL.test(text.replace(VAT_REMARK, ''));
}

export function isDiscountName(text = ''): boolean {
  return DISCOUNT.test(text.replace(VAT_REMARK, '')) && !canBeTotal(text);
}

export function isClearTotal(text = ''): boolean {
  return CLEAR_TOTAL.test(text.replace(VAT_REMARK, ''));
}

/** Unlike subtotals, taxes and payments. */
export function isGrandTotal(text = ''): boolean {
  return isClearTotal(text) && /합\s*계|총|최종|total/i.test(text) && !/^sub/i.test(text.trim());
}

export function isPayment(text = ''): boolean {
  return PAYMENT.test(text);
}

export function isPlainNumber(text = ''): boolean {
  return PLAIN_NUMBER.test(text);
}

/** Tables with prices for material and labor often have two heading rows. */
function isHeading(line: readonly string[]): boolean {
  const isColumn = (name: string) =>
    [HEADERS.quantity, HEADERS.price, HEADERS.amount].some((header) => header.test(name));
  return namesIn(line).some(isColumn) && !line.some(isPlainNumber);
}

/** Also reads names such as "수 량" and "단가(원)". */
function namesIn(header: readonly string[]): string[] {
  return header.map((name) => name.replace(/\(.*|\s/g, '').toLowerCase());
}

function columnsOfHeader(header: readonly string[]): Columns | null {
  const names = namesIn(header);
  // The last of several prices is the sum of material and labor.
  const find = (field: keyof Columns) => names.findLastIndex((name) => HEADERS[field].test(name));
  const [unit, price] = [find('unit'), find('price')];
  const isQuantity = names.some((name) => HEADERS.quantity.test(name)) ? HEADERS.quantity : MEASURE;
  const quantity = names.findLastIndex((name) => isQuantity.test(name));
  // A total with VAT can follow.
  const amount = names.findIndex((name, column) => column > price && HEADERS.amount.test(name));
  // Columns such as the room, the brand or the width have no place of their own in an estimate.
  const end = Math.min(...[quantity, unit, price].filter((column) => column >= 0));
  const description = names.flatMap((name, column) =>
    HEADERS.description.test(name) || (column < end && !ROW_NUMBER.test(name)) ? column : [],
  );
  const hasDescription = names.some((name) => HEADERS.description.test(name));
  const cost = names.findIndex((name) => COST.test(name));
  // The sum of material and labor is the price if there are no quantities.
  if (Math.max(price, quantity) < 0 && hasDescription && cost > 0 && amount > cost)
    return { description: description.filter((column) => column < cost), quantity, unit, price: amount, amount: -1 };
  const isHeader = price >= 0 ? quantity >= 0 || hasDescription : quantity >= 0 && amount > quantity && hasDescription;
  return isHeader ? { description, quantity, unit, price, amount } : null;
}

/** Finds the quantity, price and amount: in most rows, the third number is the product of the others. */
function columnsOfAmounts(lines: Lines, first: number, quantityOf?: typeof quantityWithDays): Columns | null {
  const rows = lines.map((line) => line.slice(0, COLUMNS_MAX).map(numberIn));
  const last = Math.max(...rows.map(({ length }) => length)) - 1;
  let best: [quantity: number, price: number, amount: number] | null = null;
  let bestCount = 0;
  // Begin at the end, because row numbers are at the start, and the sum of material and labor is behind both.
  for (let quantity = last - 2; quantity >= first; quantity -= 1)
    for (let amount = last; amount > quantity + 1; amount -= 1)
      for (let price = amount - 1; price > quantity; price -= 1) {
        const count = rows.filter((row, index) => {
          const text = quantityOf?.(lines[index] ?? [], { quantity, price, amount });
          return isProduct(text ? numberIn(text) : row[quantity], row[price], row[amount]);
        }).length;
        const priced = rows.filter((row) => row[quantity] && row[price]).length;
        if (count > bestCount && count > priced / 2) [best, bestCount] = [[quantity, price, amount], count];
      }
  return best && columnsAround(lines, ...best);
}

/**
 * Finds prices that are followed by their own amounts, and a total behind all of them. Every row must confirm them: with the
 * quantity 1, other columns can have the same sum.
 */
function separatePrices(lines: Lines, quantity: number): SeparatePrices | null {
  const rows = lines.map((line) => line.slice(0, COLUMNS_MAX).map(numberIn));
  const last = Math.max(...rows.map(({ length }) => length)) - 1;
  for (let amount = last; amount > quantity + 4; amount -= 1) {
    const prices: number[] = [];
    for (let price = amount - 2; price > quantity; price -= 2) prices.unshift(price);
    const priced = rows.filter((row) => row[quantity] && row[amount]);
    const isSum = (row: (typeof rows)[number]) =>
      isProduct(
        row[quantity],
        prices.reduce((sum, price) => sum + (row[price] ?? 0), 0),
        row[amount],
      );
    if (priced.length > 0 && priced.every(isSum)) return { prices, amount };
  }
  return null;
}

function sumOfPrices(cells: readonly (string | undefined)[]): string | undefined {
  const filled = cells.filter((cell) => numberIn(cell));
  if (filled.length < 2) return filled[0] ?? cells[0];
  return String(filled.reduce((sum, cell) => sum + Number(cleanEstimatePriceText(cell)), 0));
}

/**
 * Finds the quantity and amount in tables without unit prices. Amounts look like unit prices, but their sum is closer to the
 * copied total than that of the products.
 */
function columnsOfTotals(lines: Lines): Columns | null {
  const rowNumbers = columnOfRowNumbers(lines);
  const numbers = lines.map((line) =>
    line.flatMap((text, column) => (isPlainNumber(text) && column !== rowNumbers ? column : [])),
  );
  const [quantity = 0, amount = 0] = numbers.find(({ length }) => length > 1) ?? [];
  if (quantity < 1 || numbers.some(({ length }) => length > 2)) return null;
  const { ofPrices, ofProducts } = countCorrectTotals(lines, quantity, amount);
  if (ofPrices <= ofProducts) return null;
  return { ...columnsAround(lines, quantity, amount, -1), price: -1, amount };
}

/** Finds the quantity in tables without amounts: the copied totals are sums of products. */
function withUnknownQuantity(columns: Columns, lines: Lines): Columns {
  const { description, unit, price } = columns;
  if (columns.quantity >= 0 || price < 0) return columns;
  const isQuantity = (column: number) => {
    const { ofPrices, ofProducts } = countCorrectTotals(lines, column, price);
    return column !== unit && ofProducts > ofPrices;
  };
  const quantity = lines[0]?.findLastIndex((_, column) => column < price && isQuantity(column)) ?? -1;
  return { ...columns, quantity, description: description.filter((column) => column !== quantity) };
}

/** Finds the price that the amounts are calculated with, for example the "sale price" behind the usual one. */
function withChargedPrice(columns: Columns, lines: Lines): Columns {
  const charged = columnsOfAmounts(lines, 1);
  const isSame = charged?.quantity === columns.quantity && charged.amount === columns.amount;
  return isSame ? { ...columns, price: charged.price } : columns;
}

/** Returns how many of the rows without a quantity are the sum of the prices above, and of the products above. */
function countCorrectTotals(lines: Lines, quantity: number, price: number) {
  const countWith = (amountOf: (count: number, price: number) => number) => {
    let [all, section, correct] = [0, 0, 0];
    const rows = lines.map((line) => ({ count: numberIn(line[quantity]), value: numberIn(line[price]) }));
    for (const [row, { count, value }] of rows.entries()) {
      if (!value) continue;
      const end = rows.findIndex((other, index) => index > row && other.count === undefined);
      const below = rows
        .slice(row + 1, end < 0 ? undefined : end)
        .reduce((sum, other) => sum + amountOf(other.count ?? 1, other.value ?? 0), 0);
      const isTotal = [all, section, below, all * 1.1].some((sum) => Math.abs(sum / value - 1) < 0.002);
      if (count === undefined && isTotal) {
        correct += 1;
        section = 0;
      } else {
        all += amountOf(count ?? 1, value);
        section += amountOf(count ?? 1, value);
      }
    }
    return correct;
  };
  return { ofPrices: countWith((_, value) => value), ofProducts: countWith((count, value) => count * value) };
}

/** Finds the amount by its header, if the columns before it have unknown names. These are added to the name of the item. */
function columnsBeforeAmount(head: Lines): Columns | null {
  for (const line of head) {
    const names = namesIn(line);
    const amount = names.findIndex((name) => HEADERS.amount.test(name));
    const isHeader = amount > 0 && names.slice(0, amount).every(Boolean) && !line.some(isPlainNumber);
    const description = [...names.slice(0, amount).keys()].filter((column) => !ROW_NUMBER.test(names[column] ?? ''));
    if (isHeader) return { description, quantity: -1, unit: -1, price: amount, amount: -1 };
  }
  return null;
}

/**
 * Finds the last price in tables with several prices for each item, for example of two offers. The first one would become the
 * quantity of the second one. Behind prices without VAT, there can be the tax and the price with it.
 */
function columnsOfOffers(lines: Lines, start: EstimateItemField): Columns | null {
  const rowNumbers = columnOfRowNumbers(lines);
  const rows = lines
    .map((line) => line.flatMap((text, column) => (isPlainNumber(text) && column !== rowNumbers ? column : [])))
    .map((columns, row) => columns.map((column) => ({ column, value: numberIn(lines[row]?.[column]) ?? 0 })));
  const [first, ...others] = rows.find(({ length }) => length > 1) ?? [];
  const hasTax = rows.every(([price, tax]) => !price || !tax || isProduct(0.1, price.value, tax.value));
  const last = hasTax ? first : others.findLast(({ value }) => value > (first?.value ?? 0) / 2);
  if (start !== 'd' || !first?.column || !last || rows.flat().some(({ value }) => value < LEAST_OFFER)) return null;
  const description = Array.from({ length: first.column }, (_, column) => column);
  return { description, quantity: -1, unit: -1, price: last.column, amount: -1 };
}

/** Finds the quantity and price in tables without amounts, if one of them isn't where the estimate has it. */
function columnsOfPrices(lines: Lines, start: EstimateItemField): Columns | null {
  const unitPlace = UNIT_PLACES[start];
  // If the user pastes from the quantity on, 1, 2, 3 … are quantities.
  const rowNumbers = start === 'd' ? columnOfRowNumbers(lines) : -1;
  for (const line of lines) {
    const numbers = line.flatMap((text, column) => (isPlainNumber(text) && column !== rowNumbers ? column : []));
    const [quantity = 0, price = 0] = numbers;
    const isSpecification = quantity > 1 && !isPlainNumber(line[1]);
    const isOrdered = (numberIn(line[quantity]) ?? 0) < (numberIn(line[price]) ?? 0);
    if (numbers.length === 2 && price === quantity + 1 && isOrdered && (isSpecification || price === unitPlace))
      return columnsAround(lines, quantity, price, -1);
  }
  return null;
}

/** Finds the price in tables that only have names and prices, such as "Demolition | 1,500,000". */
function priceListColumns(lines: Lines, start: EstimateItemField): Columns | null {
  if (start !== 'd') return null;
  const first = columnOfRowNumbers(lines) + 1;
  const prices = lines.flatMap((line) =>
    line.flatMap((text, column) => (isPlainNumber(text) && column >= first ? { text, column } : [])),
  );
  const price = prices[0]?.column ?? 0;
  const isPrice = (text: string) =>
    (numberIn(text) ?? 0) >= LEAST_PRICE || cleanEstimatePriceText(text).startsWith('-');
  const isOneColumn = prices.every(({ column }) => column === price);
  // Behind these columns, the estimate has the price itself.
  if (price < first + 1 || price > first + 2 || !isOneColumn || !prices.some(({ text }) => isPrice(text))) return null;
  return { description: price === first + 1 ? [first] : [first, first + 1], quantity: -1, unit: -1, price, amount: -1 };
}

/** The numbers 1, 2, 3 … in front of the names are not part of the estimate. */
export function columnOfRowNumbers(lines: Lines): number {
  const numbers = lines.flatMap((line) => (isPlainNumber(line[0]) ? numberIn(line[0]) : []));
  return numbers.length > 0 && numbers.every((number, index) => number === index + 1) ? 0 : -1;
}

function columnsAround(lines: Lines, quantity: number, price: number, amount: number): Columns {
  // Unlike "3.3㎡" and "100개", days that belong to the quantity are no unit.
  const hasDays = lines.some((line) => quantityWithDays(line, { quantity, price, amount }) !== line[quantity]);
  const isUnit = (text = '') => Boolean(text.trim()) && (hasDays ? numberIn(text) === undefined : !isPlainNumber(text));
  const isBehind = quantity + 1 < price && lines.some((line) => numberIn(line[quantity]) && isUnit(line[quantity + 1]));
  const isBefore =
    quantity > 1 && lines.some((line) => numberIn(line[quantity]) && UNIT.test(line[quantity - 1]?.trim() ?? ''));
  const unit = isBehind ? quantity + 1 : isBefore ? quantity - 1 : -1;
  const description = Array.from({ length: quantity }, (_, column) => column).filter((column) => column !== unit);
  return { description, quantity, unit, price, amount };
}

/** Returns the number in texts such as "₩9,500" or "2개", without its sign. */
function numberIn(text = ''): number | undefined {
  const [, digits = '', unit = ''] = /^[^\p{L}\d]*(\d[\d,]*(?:\.\d+)?)[\s)]*(.*)$/u.exec(text.trim()) ?? [];
  const isNumber = digits && (!unit || unit === '원' || UNIT.test(unit));
  return isNumber ? Number(digits.replaceAll(',', '')) : undefined;
}

/** Spreadsheets copy rounded numbers, so the product can differ slightly. */
function isProduct(quantity = 0, price = 0, amount = 0): boolean {
  return amount > 0 && Math.abs(quantity * price - amount) <= amount / 100;
}

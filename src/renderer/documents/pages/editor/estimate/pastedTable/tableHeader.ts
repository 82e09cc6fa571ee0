/** Recognizes the columns of a copied table by their names. */
import { HEADER_LINES, isPlainNumber, type Lines } from './tableCells.ts';

export interface Columns {
  /** The name of the item and its specification. An estimate has one field for both. */
  description: number[];
  quantity: number;
  unit: number;
  price: number;
  amount: number;
}

export type NumberColumns = Pick<Columns, 'quantity' | 'price' | 'amount'>;

export const HEADERS: Record<keyof Columns, RegExp> = {
  description:
    /^(?:품명|품목|상품(?:명|정보)?|제품명?|항목|내역|내용|공종|자재명?|규격|사양|description|items?|name|spec(?:ification)?|size)$/,
  quantity: /^(?:.*수량|소요량|인원|quantity|q['’]?ty\.?)$/,
  unit: /^(?:단위|units?)$/,
  price:
    /^(?:(?:견적|시공|공급|판매|단위|평|.{1,4}당)?(?:단가|가격)|일당|노임|(?:렌탈|임대|대여|사용)료|(?:판매|소비자|공급|할인|회원|행사)가|정가|(?:unit|u\/)?(?:price|cost)|rate)$/,
  amount:
    /^(?:(?:견적|시공|공급|판매|주문|합계|총|변경)?금액|공급가액|합계|계|amount|net(?:amount|total)?|total(?:price|cost|amount)?)$/,
};
/** Columns that contain the quantity if there is no other one. */
const MEASURE = /^(?:물량|면적|개수|갯수|평수|공수|품|일수|ea|pcs|시간|hours?|hrs|area|count)$/;
export const COST =
  /^(?:(?:재료|자재|부자재|노무|인건|시공|설치|운반|가공|장비|경)비|노임|(?:materials?|labou?r|installation|delivery)(?:costs?)?)$/;
const ROW_NUMBER = /^(?:no\.?|#|번호|순번|연번)$/;

/** Tables with prices for material and labor often have two heading rows. */
export function isHeading(line: readonly string[]): boolean {
  const isColumn = (name: string) =>
    [HEADERS.quantity, HEADERS.price, HEADERS.amount].some((header) => header.test(name));
  // The first column of a row is the name of its item.
  const names = line.length > 1 ? namesIn(line).slice(1) : namesIn(line);
  return names.some(isColumn) && !line.some(isPlainNumber);
}

/** Also reads names such as "수 량" and "단가(원)". */
export function namesIn(header: readonly string[]): string[] {
  return header.map((name) => name.replace(/\(.*|\s/g, '').toLowerCase());
}

export function columnsOfHeader(header: readonly string[]): Columns | null {
  const names = namesIn(header);
  // The last of several prices is the sum of material and labor.
  const find = (field: keyof Columns) => names.findLastIndex((name) => HEADERS[field].test(name));
  const unit = find('unit');
  // Beside the cost of materials, wages are only a part of the price.
  const isPart = (name: string) => names.some((other) => COST.test(other)) && /^노임$|료$/.test(name);
  const price = names.findLastIndex((name) => HEADERS.price.test(name) && !isPart(name));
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
  const cost = names.findIndex((name) => COST.test(name) || (HEADERS.price.test(name) && isPart(name)));
  // The sum of material and labor is the price if there are no quantities.
  if (Math.max(price, quantity) < 0 && hasDescription && cost > 0 && amount > cost)
    return { description: description.filter((column) => column < cost), quantity, unit, price: amount, amount: -1 };
  const isHeader = price >= 0 ? quantity >= 0 || hasDescription : quantity >= 0 && amount > quantity && hasDescription;
  return isHeader ? { description, quantity, unit, price, amount } : null;
}

/** Finds the amount by its header, if the columns before it have unknown names. These are added to the name of the item. */
export function columnsBeforeAmount(head: Lines): Columns | null {
  for (const line of head) {
    const names = namesIn(line);
    const amount = names.findIndex((name) => HEADERS.amount.test(name));
    const isHeader = amount > 0 && names.slice(0, amount).every(Boolean) && !line.some(isPlainNumber);
    const description = [...names.slice(0, amount).keys()].filter((column) => !ROW_NUMBER.test(names[column] ?? ''));
    if (isHeader) return { description, quantity: -1, unit: -1, price: amount, amount: -1 };
  }
  return null;
}

/** Returns the line with the names of the columns. The title of the table can be above it. */
export function findHeader(lines: Lines): readonly string[] | undefined {
  return lines.length > 1 ? lines.slice(0, HEADER_LINES).find(columnsOfHeader) : undefined;
}

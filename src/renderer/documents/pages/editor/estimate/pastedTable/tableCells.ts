/** Reads the numbers in the cells of a copied table. */

export type Lines = readonly (readonly string[])[];

/** The description, quantity, unit, unit price and amount. Columns that were not copied are undefined. */
export type EstimateCells = readonly (string | undefined)[];

export const HEADER_LINES = 10;
/** Every combination of three columns is tried, which would take too long in a very wide table. */
export const COLUMNS_MAX = 20;
/** If all numbers behind the names are smaller, they are quantities. */
export const LEAST_PRICE = 1_000;
/** If all numbers behind the names are larger, none of them is a quantity. */
export const LEAST_OFFER = 10_000;
export const UNIT =
  /^(?:m[23²³]?|㎡|㎥|평|kg|ton|l|ea|pcs?|set|box|roll|lot|day|hr?|식|개소?|매|장|조|대|인|명|일|회|통|포|롤|본|병|박스|세트|시간)$/i;
export const ZERO = /^[₩￦\s]*[0-]\s*원?\s*$/;
/** Unlike "12T" or "600x600". */
const PLAIN_NUMBER = /^[^\p{L}\d]*\d[\d,]*(?:\.\d+)?[\s원)]*$/u;

export function isPlainNumber(text = ''): boolean {
  return PLAIN_NUMBER.test(text);
}

/** Returns the number in texts such as "₩9,500" or "2개", without its sign. */
export function numberIn(text = ''): number | undefined {
  const [, digits = '', unit = ''] = /^[^\p{L}\d]*(\d[\d,]*(?:\.\d+)?)[\s)]*(.*)$/u.exec(text.trim()) ?? [];
  const isNumber = digits && (!unit || unit === '원' || UNIT.test(unit));
  return isNumber ? Number(digits.replaceAll(',', '')) : undefined;
}

/** Spreadsheets copy rounded numbers, so the product can differ slightly. */
export function isProduct(quantity = 0, price = 0, amount = 0): boolean {
  return amount > 0 && Math.abs(quantity * price - amount) <= amount / 100;
}

/** The numbers 1, 2, 3 … in front of the names are not part of the estimate. */
export function columnOfRowNumbers(lines: Lines): number {
  const numbers = lines.flatMap((line) => (isPlainNumber(line[0]) ? numberIn(line[0]) : []));
  return numbers.length > 0 && numbers.every((number, index) => number === index + 1) ? 0 : -1;
}

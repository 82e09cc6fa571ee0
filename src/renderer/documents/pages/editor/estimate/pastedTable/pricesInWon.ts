import { cleanEstimatePriceText } from '../../../../../../shared/pages/estimateFields.ts';
import { plainAmount } from '../fieldText.ts';
import { HEADER_LINES, isPlainNumber, type Lines, numberIn } from './tableCells.ts';
import { HEADERS, isHeading, namesIn } from './tableHeader.ts';

/** For example "(단위: 천원)" or "금액(만원)". */
const WON_UNIT = /(?:\(|단위\s*:)\s*(?:단위\s*:?)?\s*(천|만|백만)\s*원\s*(?:[,)]|$)/m;
/** A name or size such as "(2121)" must not become "-2121". Prices in parentheses are read later. */
const ARTICLE_NUMBER = /^\s*\(\d+\)\s*$/;
/** For example "1.200" and "1.200.000". */
const GROUPED_WITH_POINTS = /^[^\p{L}\d]*\d{1,3}(?:\.\d{3})+[\s원)]*$/u;

/** Estimates can have all prices in units of 1,000 or 10,000 won, or single prices such as "500만원" and "1.200.000". */
export function withPricesInWon(lines: Lines): Lines {
  const withDecimalPoint = (text: string) => {
    if (GROUPED_WITH_POINTS.test(text)) return text.replaceAll('.', '');
    return isPlainNumber(text) ? text.replace(',', '.') : text;
  };
  const hasPoints = hasThousandsPoints(lines);
  const plain = hasPoints ? lines.map((line) => line.map(withDecimalPoint)) : lines;
  // Amounts such as "500만원" must not be multiplied by the unit of their column.
  return withHeaderUnits(plain).map((line) =>
    line.map((cell) => (ARTICLE_NUMBER.test(cell) ? cell : plainAmount(cell))),
  );
}

/** "1.200" is 1,200 in many countries, but it can also be a quantity with three decimals. The other numbers tell which. */
function hasThousandsPoints(lines: Lines): boolean {
  const cells = lines.flat();
  const grouped = cells.filter((text) => GROUPED_WITH_POINTS.test(text));
  const numbers = cells.filter(isPlainNumber);
  const isOther = (text: string) => /\d,\d{3}|\d{4}/.test(text) || (text.includes('.') && !grouped.includes(text));
  // Beside other prices, 16.200 is no quantity.
  const isPriceList = grouped.length === numbers.length && lines.some((line) => line.filter(isPlainNumber).length > 1);
  return (isPriceList || grouped.some((text) => /\.000(?!\d)/.test(text))) && !numbers.some(isOther);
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

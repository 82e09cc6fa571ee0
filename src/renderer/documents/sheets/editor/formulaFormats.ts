/**
 * Gives a new formula the number format of the cells it reads, like other spreadsheets. Otherwise, the amount of an item
 * with the price 85,000 would be shown as 2040000, also to clients who see the sheet on a board.
 */
import {
  type ISetRangeValuesMutationParams,
  SetRangeValuesCommand,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core';
import {
  type Injector,
  IUniverInstanceService,
  numfmt,
  ObjectMatrix,
  UniverInstanceType,
  type Workbook,
  type Worksheet,
} from '@univerjs/presets';
import { type Reference, referencesIn } from './formulaReferences.ts';
import { changeFormats } from './workbookFormulas.ts';

/** The results of these functions have the same unit as the cells they read. That of COUNT, for example, has not. */
const KEEPS_UNIT =
  /^(SUM|SUMIFS?|SUMPRODUCT|SUBTOTAL|PRODUCT|AVERAGE|AVERAGEIFS?|MEDIAN|MIN|MAX|ABS|INT|TRUNC|ROUND|ROUNDUP|ROUNDDOWN|MROUND|CEILING|FLOOR|IF|IFS|IFERROR)$/i;
const PERCENT_OF_PERCENT = /^(SUM|AVERAGE|MEDIAN|MIN|MAX)$/i;

/** Formulas such as =ROUND(A1/3,0) and =INT(A1/3), whose results have no decimals. */
const WHOLE_NUMBER = /^=(?:INT\([^()]*|ROUND(?:UP|DOWN)?\(.*,\s*(?:0|-\d+))\)$/i;

/** Stands for the missing format of numbers such as 35.5. */
const PLAIN_FRACTION = '0.0';

export function formatNewFormulas(injector: Injector): void {
  injector.get(SheetInterceptorService).interceptCommand({
    // The editor calls this after it has written the cells, and adds the changes to the same undo step.
    getMutations({ id, params }) {
      if (id !== SetRangeValuesCommand.id) return { redos: [], undos: [] };
      const { unitId, subUnitId, cellValue } = params as ISetRangeValuesMutationParams;
      const workbook = injector.get(IUniverInstanceService).getUnit<Workbook>(unitId, UniverInstanceType.UNIVER_SHEET);
      const sheet = workbook?.getSheetBySheetId(subUnitId);
      if (!workbook || !sheet) return { redos: [], undos: [] };
      const formats: { row: number; column: number; pattern: string }[] = [];
      new ObjectMatrix(cellValue).forValue((row, column, cell) => {
        if (!cell?.f || patternAt(sheet, row, column)) return;
        const pattern = formatOfFormula(cell.f, (reference) => patternsIn(workbook, sheet, reference));
        if (pattern) formats.push({ row, column, pattern });
      });
      return changeFormats(injector, sheet, formats);
    },
  });
}

/** `patternsOf` returns the number formats of the cells with numbers. Returns null if the result may have another unit. */
function formatOfFormula(formula: string, patternsOf: (reference: Reference) => (string | undefined)[]): string | null {
  const withoutTexts = formula.replace(/"(?:[^"]|"")*"/g, '""');
  const functions = [...withoutTexts.matchAll(/([A-Z][A-Z\d.]*)\(/gi)].map(([, name = '']) => name);
  if (!functions.every((name) => KEEPS_UNIT.test(name))) return null;
  // The results of =IF(A1>0,B1,0) have the unit of B1, not that of A1.
  const code = withoutTexts.replace(/(?<=\bIFS?\(|,)[^,]*[<>=][^,]*,/gi, '');
  const references = (part: string) => referencesIn(withRowNumbers(part));
  const read = (part: string) => references(part).flatMap(patternsOf);
  const patterns = read(code);
  const amounts = patterns.filter(isAmount);
  const currency = amounts.find((pattern) => typeOf(pattern) === 'currency' || isWon(pattern));
  const amount = currency ?? amounts.find(hasDecimals) ?? amounts[0];
  const isScaled = /[*/]|PRODUCT\(/i.test(code);
  if (!amount) {
    const isPercent = !isScaled && functions.every((name) => PERCENT_OF_PERCENT.test(name));
    return (isPercent && patterns.every((pattern) => typeOf(pattern) === 'percent') && patterns[0]) || null;
  }
  // An amount that is divided by another is a ratio, and would be shown as 0.
  const divisor = code.indexOf('/');
  if (divisor >= 0 && read(code.slice(divisor)).some(isAmount)) return null;
  // So is a share such as =B2/B$9, whose total will be typed later below the amounts.
  const [total] = references(/(?<=\/)[^-+*/]*/.exec(code)?.[0] ?? '');
  const isBelowAmounts = references(code.slice(0, divisor)).some(({ columns }) => columns[0] === total?.columns[0]);
  if (total && isBelowAmounts && patternsOf(total).length === 0) return null;
  // Without a currency, these may be millimeters: 2,400 * 2,700 / 1000000 is 6.48 m², and must not be shown as 6. A division
  // by 1.1 only removes the VAT.
  const mayConvertUnits = /\/(?!1\.1(?!\d))|(?<!\d)0?\.00/.test(code);
  if (!currency && mayConvertUnits && !WHOLE_NUMBER.test(code)) return null;
  if (!currency && !isScaled && !hasDecimals(amount) && patterns.some(hasDecimals)) return null;
  // The result of =MIN(A1,0.5) would be shown as 1.
  if (!isScaled && /\.\d|%/.test(code)) return null;
  // A price in dollars times the exchange rate is not in dollars.
  return isScaled && typeOf(amount) === 'currency' && !isWon(amount) ? null : amount;
}

const isWon = (pattern: string) => /[₩원]/.test(pattern);

const typeOf = (pattern: string | undefined) => (pattern ? numfmt.getFormatInfo(pattern).type : undefined);

const hasDecimals = (pattern: string | undefined) => Boolean(pattern && numfmt.getFormatInfo(pattern).maxDecimals);

/** Formats with other units, such as `#,##0" pcs"`, are for quantities. */
function isAmount(pattern: string | undefined): pattern is string {
  const units = pattern?.match(/"[^"]*"/g) ?? [];
  return ['currency', 'grouped'].includes(typeOf(pattern) ?? '') && !units.some((unit) => /[^\P{L}원]/u.test(unit));
}

/** Writes E:E as E1:E1000, because `referencesIn` ignores whole columns. */
function withRowNumbers(formula: string): string {
  return formula.replace(/(?<![A-Z\d$])(\$?[A-Z]{1,3}):(\$?[A-Z]{1,3})(?![A-Z\d(])/gi, (_, first, last) => {
    return `${first}1:${last}1000`;
  });
}

function patternsIn(workbook: Workbook, own: Worksheet, { tab, rows, columns }: Reference): (string | undefined)[] {
  const sheet = tab === null ? own : workbook.getSheetBySheetName(tab);
  const patterns = new Set<string | undefined>();
  for (let row = rows[0]; sheet && row <= Math.min(rows[1], sheet.getRowCount() - 1); row += 1)
    for (let column = columns[0]; column <= Math.min(columns[1], sheet.getColumnCount() - 1); column += 1) {
      const cell = sheet.getCellRaw(row, column);
      const isFraction = typeof cell?.v === 'number' && !Number.isInteger(cell.v);
      if (typeof cell?.v === 'number' || cell?.f || cell?.si)
        patterns.add(patternAt(sheet, row, column) ?? (isFraction ? PLAIN_FRACTION : undefined));
    }
  return [...patterns];
}

export const patternAt = (sheet: Worksheet, row: number, column: number) =>
  sheet.getComposedCellStyle(row, column).n?.pattern;

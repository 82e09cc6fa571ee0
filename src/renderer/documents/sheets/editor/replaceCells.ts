/**
 * Replaces text in cells as users see them. The editor itself searches the displayed text, but replaces text in the
 * stored value: "99,000" is stored as 99000, so nothing would change. It would also overwrite filled-down formulas with
 * their results.
 */
import { CellValueType, type ICellData, type Injector, numfmt, regexp, type Worksheet } from '@univerjs/presets';
import { readInput, withCommonForms } from './cellInput.ts';
import { type CellSearch, correctSearches } from './cellSearch.ts';
import type { EditorLanguage } from './workbookEditor.ts';

/** As a part of a day, which is the unit of dates in cells. */
const ONE_SECOND = 1 / 86_400;

export function replaceShownTexts(injector: Injector, language: EditorLanguage): void {
  correctSearches(injector, (search) => showTexts(search, language));
}

function showTexts(search: CellSearch, language: EditorLanguage): void {
  const findInRange = search._findInRange.bind(search);
  search._findInRange = (sheet, query, ...rest) => {
    const found = findInRange(withPlainNumbers(sheet, query.findString), query, ...rest);
    for (const match of found.results) {
      const { startRow, startColumn } = match.range.range;
      const cell = sheet.getCellRaw(startRow, startColumn);
      // Only the first cell of a filled-down formula has `f`. The others refer to it by `si`.
      const isFilledDown = Boolean(cell?.si) && !cell?.f;
      const number = formattedNumber(sheet, startRow, startColumn);
      if (isFilledDown || (number && !isReplaceable(number, query.findString, language))) match.replaceable = false;
    }
    return found;
  };

  const replaceInCell = search._getReplacedCellData.bind(search);
  search._getReplacedCellData = (match, sheet, inFormulas, searched, replacement, flags) => {
    const { startRow, startColumn } = match.range.range;
    const number = formattedNumber(sheet, startRow, startColumn);
    if (!number || !isReadable(number, language)) {
      const cell = replaceInCell(match, sheet, inFormulas, searched, replacement, flags);
      // In a percent cell, the stored number 2.5 is 250%, but a typed 2.5 is 2.5%.
      if (number || typeof cell?.v !== 'string') return cell;
      // If "TBD" is replaced by an amount, sums have to include it.
      return typedCell(cell.v, patternAt(sheet, startRow, startColumn), language);
    }
    const text = includes(number.shown, searched) ? number.shown : withoutSeparators(number.shown);
    const replaced = text.replace(regexp.createLiteralRegExp(searched, flags), () => replacement);
    const cell = numberInFormat(replaced, number.pattern, language) ?? typedCell(replaced, number.pattern, language);
    const isWhole = [text, withoutSigns(text)].includes(searched);
    return isWhole ? cell : withHiddenDecimals(cell, number, language);
  };
}

/** Lets the editor find "99,000" when the user searches for "99000", but not for a part of it. */
function withPlainNumbers(sheet: Worksheet, searched: string): Worksheet {
  const getCell: Worksheet['getCell'] = (row, column) => {
    const cell = sheet.getCell(row, column);
    const isNumber = typeof sheet.getCellRaw(row, column)?.v === 'number';
    if (!isNumber || typeof cell?.v !== 'string' || includes(cell.v, searched)) return cell;
    const plain = withoutSeparators(cell.v);
    return withoutSigns(plain) === searched ? { ...cell, v: plain } : cell;
  };
  return Object.create(sheet, { getCell: { value: getCell } });
}

interface FormattedNumber {
  value: number;
  pattern: string;
  shown: string;
}

const patternAt = (sheet: Worksheet, row: number, column: number) => sheet.getComposedCellStyle(row, column).n?.pattern;

/** Returns null for formulas, texts, and numbers that are displayed as they are stored. */
function formattedNumber(sheet: Worksheet, row: number, column: number): FormattedNumber | null {
  const { v: value, f, si } = sheet.getCellRaw(row, column) ?? {};
  const shown = sheet.getCell(row, column)?.v;
  const pattern = patternAt(sheet, row, column);
  if (typeof value !== 'number' || typeof shown !== 'string' || !pattern || f || si) return null;
  return { value, pattern, shown };
}

/** Separators such as the commas of "99,000" belong to the format, so a search without digits can't replace them. */
function isReplaceable(number: FormattedNumber, searched: string, language: EditorLanguage): boolean {
  return /\d/.test(searched) && (isReadable(number, language) || isStored(number, searched));
}

/**
 * Returns whether the displayed text, if typed, results in the same cell. Otherwise, a replacement would turn "5 pcs" into
 * a text that sums leave out, or change the hidden year of a date.
 */
function isReadable({ value, pattern, shown }: FormattedNumber, language: EditorLanguage): boolean {
  const read = readNumber(shown, language)?.v;
  if (typeof read !== 'number') return false;
  const options = { locale: language, throws: false };
  return numfmt.isDateFormat(pattern)
    ? Math.abs(read - value) < ONE_SECOND
    : numfmt.format(pattern, read, options) === numfmt.format(pattern, value, options);
}

/** Returns whether the editor can replace the text in the stored number, for example the 5 of "5 pcs". */
function isStored({ value, pattern }: FormattedNumber, searched: string): boolean {
  return !numfmt.isDateFormat(pattern) && String(value).includes(searched);
}

/**
 * Returns null if the format shows no number as this text. Without this check, "(6)" and "008" would become texts, because
 * somebody who types them means the number of an item.
 */
function numberInFormat(text: string, pattern: string, language: EditorLanguage): ICellData | null {
  const v = readNumber(text, language)?.v;
  const isShown = typeof v === 'number' && numfmt.format(pattern, v, { locale: language, throws: false }) === text;
  return isShown ? { v, t: CellValueType.NUMBER } : null;
}

function typedCell(text: string, pattern: string | undefined, language: EditorLanguage): ICellData {
  if (!text) return { v: null, t: null };
  return readInput(text, { language, pattern }) ?? { v: text, t: CellValueType.STRING };
}

/** Keeps what the format has rounded off if only a part of the number was replaced. */
function withHiddenDecimals(cell: ICellData, { value, pattern, shown }: FormattedNumber, language: EditorLanguage) {
  const read = readNumber(shown, language)?.v;
  if (typeof cell.v !== 'number' || cell.s || typeof read !== 'number' || numfmt.isDateFormat(pattern)) return cell;
  const hidden = value - read;
  // The replacement can also remove the minus sign.
  const exact = cell.v * read < 0 ? cell.v - hidden : cell.v + hidden;
  // Without rounding, the result could be 13345.669999999998.
  return { ...cell, v: Number(exact.toPrecision(15)) };
}

const readNumber = (text: string, language: EditorLanguage) =>
  numfmt.parseValue(withCommonForms(text, language), { locale: language });

const includes = (text: string, searched: string) => text.toLowerCase().includes(searched.toLowerCase());

/** Removes currencies, units and other signs around a number. */
const withoutSigns = (number: string) => number.replace(/^\D+|\D+$/g, '');

const withoutSeparators = (number: string) => number.replace(/(?<=\d),(?=\d{3})/g, '');

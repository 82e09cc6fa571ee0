/** Converts a workbook to an Excel file. This module is loaded when the user exports a sheet. */
import ExcelJS, {
  type Cell,
  type CellValue,
  type ConditionalFormattingRule,
  type DefinedNamesModel,
  type Worksheet,
} from 'exceljs';
import { excelFormulaText } from '../../../../shared/office/excelFormulaText.ts';
import { formulasOf } from '../../../../shared/office/sheetFormulas.ts';
import {
  type CellSnapshot,
  type CellStyle,
  isRowOrColumnHidden,
  type SheetSnapshot,
  type WorkbookSnapshot,
} from '../../../../shared/office/workbookSnapshot.ts';
import { removeInvalidXmlCharacters } from '../../../../shared/office/xmlElements.ts';
import { isRecord, listOf, parsedJson, recordOf } from '../../../../shared/records/looseValues.ts';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import { isArrayFormula, withSpillingFormulas } from './arrayFormulas.ts';
import { conditionalFormatRule } from './conditionalFormats.ts';
import { type FormattedPart, formattedParts, linkIn } from './formattedParts.ts';
import { clampRangeToSheet, dateFromSheetValue, type SnapshotRange } from './snapshotRanges.ts';
import { applySnapshotStyle, colorOf, fontOf } from './snapshotStyles.ts';

export { excelFormulaText };

const MAX_NAME = 31;
const DEFAULT_COLUMN_PX = 88;
const POINTS_PER_PX = 0.75;
/** Excel's unit for the positions of images. */
const EMU_PER_PX = 9525;
const PAPER_A4 = 9;
/** The width of A4 between Excel's margins, in pixels. */
const PORTRAIT_PX = 660;
const TEXT = 1;
const BOOLEAN = 3;
const FORCED_TEXT = 4;
/** The name of a sheet in a formula, with or without quotes. Texts are matched too, so that they are skipped. */
const SHEET_REFERENCE = /"[^"]*"|'((?:[^']|'')+)'!|([\p{L}\p{N}_.]+)!/gu;
const EXCEL_NAME = /^(?![a-z]{1,3}\d+$|r\d*(c\d*)?$|c\d*$)[\p{L}_][\p{L}\p{N}_.]{0,254}$/iu;
/** Excel calls a file with a longer address damaged. */
const MAX_ADDRESS = 2079;
const DATE_FORMAT = /[ymdhs]/i;

export async function sheetSnapshotToXlsx(stored: WorkbookSnapshot): Promise<Uint8Array> {
  const snapshot = withoutNoncharacters(stored);
  const workbook = new ExcelJS.Workbook();
  // Recalculate when Excel opens the file, because stored results can be older than the last change.
  workbook.calcProperties = { fullCalcOnLoad: true };
  const names = fileNames(snapshot);
  const formats = recordOf(resourceOf(snapshot, 'SHEET_CONDITIONAL_FORMATTING_PLUGIN'));
  for (const id of snapshot.sheetOrder) {
    const sheet = snapshot.sheets[id];
    const name = names.get(sheet?.name ?? '');
    if (!sheet || !name) continue;
    const worksheet = workbook.addWorksheet(name, {
      state: sheet.hidden === 1 ? 'hidden' : 'visible',
      properties: {
        ...(colorOf({ rgb: String(sheet.tabColor) }) && { tabColor: colorOf({ rgb: String(sheet.tabColor) }) }),
      },
    });
    fillSheet(worksheet, sheet, snapshot, names);
    for (const { png, row, column, left, width, height } of sheet.excelImages ?? []) {
      // The library would calculate a wrong distance from a fraction of the column. Its types lack the other fields.
      const tl = { col: column, row, nativeCol: column, nativeColOff: Math.round(left * EMU_PER_PX), nativeRow: row };
      worksheet.addImage(workbook.addImage({ base64: png, extension: 'png' }), { tl, ext: { width, height } });
    }
    listOf(formats[id]).forEach((format, index) => {
      const found = conditionalFormatRule(recordOf(format), sheet as SheetSize);
      const rule = { ...found?.rule, priority: index + 1 } as ConditionalFormattingRule;
      if (found) worksheet.addConditionalFormatting({ ref: found.ref, rules: [rule] });
    });
  }
  // Without this, Excel opens the first sheet, even if it is hidden.
  const activeTab = Math.max(
    0,
    workbook.worksheets.findIndex(({ state }) => state === 'visible'),
  );
  workbook.views = [{ x: 0, y: 0, width: 25_000, height: 12_000, firstSheet: 0, activeTab, visibility: 'visible' }];
  const definedNames = definedNamesOf(snapshot, names);
  // The setter only accepts ranges, but names can also stand for formulas.
  Object.defineProperty(workbook.definedNames, 'model', { get: () => definedNames });
  const file = new Uint8Array(await workbook.xlsx.writeBuffer());
  return hasArrayFormulas(snapshot) ? withSpillingFormulas(file) : file;
}

function hasArrayFormulas({ sheets }: WorkbookSnapshot): boolean {
  const rows = Object.values(sheets).flatMap(({ cellData = {} }) => Object.values(cellData));
  return rows.some((cells) => Object.values(cells ?? {}).some((cell) => cell?.f && isArrayFormula(cell.f.slice(1))));
}

/** The names that the user has given to cells and formulas. Without them, Excel shows "#NAME?" for their formulas. */
function definedNamesOf(snapshot: WorkbookSnapshot, sheetNames: ReadonlyMap<string, string>): DefinedNamesModel {
  const stored = Object.values(recordOf(resourceOf(snapshot, 'SHEET_DEFINED_NAME_PLUGIN'))).map(recordOf);
  const found = new Map<string, DefinedNamesModel[number]>();
  for (const { name, formulaOrRefString: content } of stored) {
    // Excel calls the whole file damaged if a name is invalid, or if two names differ only in case.
    if (typeof name !== 'string' || typeof content !== 'string' || !content || !EXCEL_NAME.test(name)) continue;
    const formula = excelFormulaText(renamedSheets(content.replace(/^=/, ''), sheetNames));
    found.set(name.toLowerCase(), { name, ranges: [formula] });
  }
  return [...found.values()];
}

/**
 * Removes characters that XML can't contain and ExcelJS doesn't remove. A file with them is damaged. Text that was
 * copied from a PDF can contain U+FFFE instead of a hyphen at the end of a line.
 */
function withoutNoncharacters(snapshot: WorkbookSnapshot): WorkbookSnapshot {
  return JSON.parse(removeInvalidXmlCharacters(JSON.stringify(snapshot)));
}

type SheetSize = { rowCount?: number; columnCount?: number };

function resourceOf({ resources }: WorkbookSnapshot, wanted: string): unknown {
  const found = listOf(resources)
    .map(recordOf)
    .find(({ name }) => name === wanted);
  return typeof found?.data === 'string' ? parsedJson(found.data) : null;
}

/**
 * Makes the names of the sheets valid: Excel rejects long names, some characters, names that differ only in case, and
 * the name "History".
 */
function fileNames({ sheetOrder, sheets }: WorkbookSnapshot): Map<string, string> {
  const names = new Map<string, string>();
  const taken = new Set(['history']);
  for (const id of sheetOrder) {
    const given = memberOf(sheets, id)?.name;
    if (given === undefined) continue;
    const clean =
      given
        .replace(/[[\]:*?/\\]/g, ' ')
        .slice(0, MAX_NAME)
        .replace(/^[\s']+|[\s']+$/g, '') || 'Sheet';
    let name = clean;
    for (let count = 2; taken.has(name.toLowerCase()); count += 1) name = `${clean.slice(0, MAX_NAME - 4)} ${count}`;
    taken.add(name.toLowerCase());
    names.set(given, name);
  }
  return names;
}

function fillSheet(
  worksheet: Worksheet,
  sheet: SheetSnapshot,
  { styles = {} }: WorkbookSnapshot,
  names: ReadonlyMap<string, string>,
): void {
  const styleOf = (style: unknown): CellStyle | null =>
    isRecord(style) ? (style as CellStyle) : (typeof style === 'string' && styles[style]) || null;
  const columnData = sheet.columnData ?? {};
  const rowData = recordOf(sheet.rowData);
  const ofSheet = styleOf(sheet.defaultStyle);

  worksheet.properties.defaultColWidth = widthOf(sheet.defaultColumnWidth ?? DEFAULT_COLUMN_PX);
  for (const [index, column] of Object.entries(columnData)) {
    const target = worksheet.getColumn(Number(index) + 1);
    if (column?.w) target.width = widthOf(column.w);
    if (isRowOrColumnHidden(column)) target.hidden = true;
    applySnapshotStyle(target as unknown as Cell, styleOf(column?.s));
  }
  for (const [index, given] of Object.entries(rowData)) {
    const { h, ah, ia, s } = recordOf(given);
    const target = worksheet.getRow(Number(index) + 1);
    const height = Number(ia === 0 ? h : (ah ?? h));
    if (height > 0) target.height = height * POINTS_PER_PX;
    if (isRowOrColumnHidden(given)) target.hidden = true;
    applySnapshotStyle(target as unknown as Cell, styleOf(s));
  }

  const formulaOf = formulasOf(sheet);
  let lastColumn = -1;
  for (const [row, cells] of Object.entries(sheet.cellData ?? {})) {
    for (const [column, cell] of Object.entries(cells ?? {})) {
      if (!cell) continue;
      lastColumn = Math.max(lastColumn, Number(column));
      const target = worksheet.getCell(Number(row) + 1, Number(column) + 1);
      const style = {
        ...ofSheet,
        ...styleOf(columnData[column]?.s),
        ...styleOf(recordOf(rowData[row]).s),
        ...styleOf(cell.s),
      };
      const formula = formulaOf(cell, Number(row), Number(column));
      target.value = formula
        ? formulaValue(formula, cell, { names, address: target.address })
        : plainValue(cell, style);
      applySnapshotStyle(target, style);
      // Without this, Excel shows all lines of the cell as one.
      if (target.text.includes('\n')) target.alignment = { ...target.alignment, wrapText: true };
      const address = formula ? undefined : addressOf(cell);
      // The library also accepts formatted texts here, but its types don't.
      if (address && target.text) target.value = { text: target.value as string, hyperlink: address };
    }
  }

  const widths = Array.from({ length: lastColumn + 1 }, (_, index) => {
    const { w, hd } = columnData[index] ?? {};
    return hd === 1 ? 0 : (w ?? sheet.defaultColumnWidth ?? DEFAULT_COLUMN_PX);
  });
  const width = widths.reduce((sum, one) => sum + one, 0);
  // Otherwise, Excel would print the last columns, often the amounts, on pages of their own.
  Object.assign(worksheet.pageSetup, {
    paperSize: PAPER_A4,
    orientation: width > PORTRAIT_PX ? 'landscape' : 'portrait',
    fitToPage: true,
    fitToWidth: 1,
    fitToHeight: 0,
  });

  for (const merge of sheet.mergeData ?? []) {
    const range = clampRangeToSheet(merge as SnapshotRange, {});
    // The other merge function would copy the borders of the first cell to all cells.
    if (range && (range.endRow > range.startRow || range.endColumn > range.startColumn))
      worksheet.mergeCellsWithoutStyle(
        range.startRow + 1,
        range.startColumn + 1,
        range.endRow + 1,
        range.endColumn + 1,
      );
  }
  const { xSplit = 0, ySplit = 0 } = sheet.freeze ?? {};
  const showGridLines = sheet.showGridlines !== 0;
  const isFrozen = xSplit > 0 || ySplit > 0;
  worksheet.views = [
    isFrozen
      ? { state: 'frozen', xSplit: Math.max(0, xSplit), ySplit: Math.max(0, ySplit), showGridLines }
      : { state: 'normal', showGridLines },
  ];
}

/** Converts pixels to Excel's unit: characters of the default font, with five pixels of padding. */
function widthOf(pixels: number): number {
  return Math.max(1, Math.round(((pixels - 5) / 7) * 100) / 100);
}

function formulaValue(
  given: string,
  { v, t, p }: CellSnapshot,
  { names, address }: { names: ReadonlyMap<string, string>; address: string },
): CellValue {
  // The result of HYPERLINK is a text with a link, which is not in `v`.
  const parts = formattedParts(p);
  const result = t === BOOLEAN ? v === 1 || v === true : (v ?? (parts && textOf(parts)));
  const formula = excelFormulaText(renamedSheets(given.slice(1), names));
  const value = result === undefined ? { formula } : { formula, result };
  // The types of the library lack these fields, but `Object.assign` accepts them.
  return isArrayFormula(given.slice(1)) ? Object.assign(value, { shareType: 'array', ref: address }) : value;
}

function renamedSheets(formula: string, names: ReadonlyMap<string, string>): string {
  return formula.replace(SHEET_REFERENCE, (reference, quoted?: string, plain?: string) => {
    const given = quoted?.replaceAll("''", "'") ?? plain;
    const name = given === undefined ? given : (names.get(given) ?? given);
    return name === undefined || name === given ? reference : `'${name.replaceAll("'", "''")}'!`;
  });
}

function plainValue({ v, t, p }: CellSnapshot, style: CellStyle): CellValue {
  const parts = formattedParts(p);
  if (parts) return richText(parts, style);
  if (v === undefined || v === null) return null;
  if (t === BOOLEAN) return v === 1 || v === true || v === 'TRUE';
  if (t === FORCED_TEXT) return String(v);
  const format = (style.n?.pattern ?? '').replace(/"[^"]*"|\[[^\]]*\]|\\./g, '');
  if (typeof v === 'string' && DATE_FORMAT.test(format) && !/general/i.test(format)) return dateFromSheetValue(v) ?? v;
  return t === TEXT ? String(v) : v;
}

/** Returns the address of the link in a cell, unless it is a place in this program's sheet or too long for Excel. */
function addressOf({ p }: CellSnapshot): string | undefined {
  const address = linkIn(p);
  return address?.startsWith('#') || Number(address?.length) > MAX_ADDRESS ? undefined : address;
}

/** Each part has a complete font. Excel would show the others in its own size. */
function richText(parts: readonly FormattedPart[], ofCell: CellStyle): CellValue {
  if (parts.every(({ style }) => style === null)) return textOf(parts);
  return { richText: parts.map(({ text, style }) => ({ text, font: fontOf({ ...ofCell, ...style }) })) };
}

function textOf(parts: readonly FormattedPart[]): string {
  return parts.map(({ text }) => text).join('');
}

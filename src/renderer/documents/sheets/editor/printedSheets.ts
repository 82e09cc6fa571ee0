/** Reads from the editor what its sheets show, for printing: formatted values, and the looks of conditional formats. */
import { type IConditionalFormattingCellData, iconMap } from '@univerjs/preset-sheets-conditional-formatting';
import { FontCache } from '@univerjs/preset-sheets-core';
import { type FUniver, getDisplayValueFromCell, isDefaultFormat, type Worksheet } from '@univerjs/presets';
import { isInvisible } from '../../../../shared/office/sheetExcerpt.ts';
import type { CellRange, CellStyle } from '../../../../shared/office/workbookSnapshot.ts';
import { formattedParts, linkIn } from '../export/formattedParts.ts';
import type { PrintedBar, PrintedCell, PrintedSheet } from '../export/sheetDocument.ts';
import { roundToFit } from './generalNumbers.ts';

const TEXT = 1;
const BOOLEAN = 3;
const FORCED_TEXT = 4;
const WRAP = 3;
/** In pixels, on both sides of a cell together. */
const PADDING = 8;
const DEFAULT_FONT = { size: 11, family: 'Arial' };

export function visibleTabs(api: FUniver) {
  const tabs = api.getActiveWorkbook()?.getSheets() ?? [];
  return tabs.filter((tab) => !tab.isSheetHidden());
}

/**
 * Reads only the open tab unless `allTabs` is set, because the others often contain internal costs. Leaves out hidden
 * tabs, rows and columns, and everything after the last filled cell.
 */
export function readPrintedSheets(api: FUniver, { allTabs }: { allTabs: boolean }): PrintedSheet[] {
  const openId = api.getActiveWorkbook()?.getActiveSheet().getSheetId();
  return visibleTabs(api)
    .filter((tab) => allTabs || tab.getSheetId() === openId)
    .map((tab) => readSheet(tab.getSheet(), tab.hasHiddenGridLines()));
}

function readSheet(sheet: Worksheet, isGridHidden: boolean): PrintedSheet {
  const merges: CellRange[] = sheet.getMergeData();
  const cells: PrintedCell[][] = [];
  let lastRow = -1;
  let lastColumn = -1;
  for (let row = 0; row <= sheet.getLastRowWithContent(); row += 1) {
    const line: PrintedCell[] = [];
    for (let column = 0; column <= sheet.getLastColumnWithContent(); column += 1) {
      const cell = readCell(sheet, row, column);
      line.push(cell);
      if (!cell.text && !cell.style.bg?.rgb && !cell.bar && !cell.icon && !hasBorder(cell.style)) continue;
      lastRow = row;
      lastColumn = Math.max(lastColumn, column);
    }
    cells.push(line);
  }
  for (const { startRow, startColumn, endRow, endColumn } of merges) {
    if (startRow > lastRow || startColumn > lastColumn) continue;
    lastRow = Math.max(lastRow, Math.min(endRow, cells.length - 1));
    lastColumn = Math.max(lastColumn, Math.min(endColumn, (cells[0]?.length ?? 0) - 1));
  }
  const indexes = (last: number) => Array.from({ length: last + 1 }, (_, index) => index);
  return {
    name: sheet.getName(),
    columns: indexes(lastColumn).map((column) => {
      if (!sheet.getColVisible(column) || sheet.getColumnWidth(column) === 0) return 0;
      // The screen shows "####" for a number that is too long, which nobody could correct on paper.
      const numbers = cells.flatMap((line) => line[column] ?? []).filter(({ align }) => align === 'right');
      return Math.max(
        sheet.getColumnWidth(column),
        ...numbers.map((cell) => Math.ceil(widthOf(cell.text, cell.style))),
      );
    }),
    rows: indexes(lastRow).map((row) => (sheet.getRowVisible(row) ? sheet.getRowHeight(row) : 0)),
    cells: cells.slice(0, lastRow + 1),
    merges,
    headRows: Math.max(0, sheet.getFreeze().ySplit),
    hasGrid: !isGridHidden,
  };
}

function readCell(sheet: Worksheet, row: number, column: number): PrintedCell {
  const cell = sheet.getCell(row, column);
  const style = sheet.getComposedCellStyleByCellData(row, column, cell) as CellStyle;
  const raw = sheet.getCellRaw(row, column);
  const isNumber = typeof raw?.v === 'number' && raw.t !== TEXT && raw.t !== BOOLEAN && raw.t !== FORCED_TEXT;
  const isGeneral = isNumber && isDefaultFormat(style.n?.pattern);
  const { dataBar, iconSet }: IConditionalFormattingCellData = cell ?? {};
  const isHidden = dataBar?.isShowValue === false || iconSet?.isShowValue === false;
  const shown = isGeneral ? generalNumber(Number(raw.v), style, sheet, column) : getDisplayValueFromCell(cell);
  const icon = iconSet && iconMap[iconSet.iconType]?.[Number(iconSet.iconId)];
  // Costs are often hidden by writing them in white, and clients could select them in a PDF file. Spaces keep the layout.
  // On the bar of a conditional format, white text is visible.
  const readable = (words: string, look: CellStyle) =>
    !dataBar && isInvisible(look) ? words.replace(/\S/g, ' ') : words;
  const text = isHidden ? '' : readable(shown, style);
  const parts = formattedParts(raw?.p)?.map((part) => ({
    ...part,
    text: readable(part.text, { ...style, ...part.style }),
  }));
  const range = sheet.getMergedCell(row, column) ?? { startColumn: column, endColumn: column };
  const shownStyle = shrunkToFit(style, text, range, sheet);
  return {
    text,
    textWidth: widthOf(text, shownStyle),
    align: isNumber ? 'right' : raw?.t === BOOLEAN ? 'center' : 'left',
    style: shownStyle,
    ...(!isHidden && parts?.some((part) => part.style) && { parts }),
    link: text.trim() ? linkIn(raw?.p) : undefined,
    ...(dataBar && { bar: barOf(dataBar) }),
    ...(icon && { icon }),
  };
}

/** The value is in percent of the room on its side of the start. */
function barOf({ color, isGradient, startPoint: start, value }: DataBar): PrintedBar {
  return { color, isGradient, start, length: (value * (value > 0 ? 100 - start : start)) / 100 };
}
type DataBar = NonNullable<IConditionalFormattingCellData['dataBar']>;

/** Returns a smaller font if the user has chosen that for texts that are too long. */
function shrunkToFit(
  style: CellStyle,
  text: string,
  { startColumn, endColumn }: Pick<CellRange, 'startColumn' | 'endColumn'>,
  sheet: Worksheet,
): CellStyle {
  if (style.stf !== 1 || style.tb === WRAP) return style;
  let room = 0;
  for (let column = startColumn; column <= endColumn; column += 1) room += sheet.getColumnWidth(column);
  const share = (room - PADDING) / (widthOf(text, style) - PADDING);
  return share < 1 ? { ...style, fs: (style.fs ?? DEFAULT_FONT.size) * share } : style;
}

/** As on the screen, numbers without a format have as many decimals as fit into the column. */
function generalNumber(value: number, style: CellStyle, sheet: Worksheet, column: number): string {
  const fits = (text: string) => widthOf(text, style) <= sheet.getColumnWidth(column);
  const rounded = roundToFit(value, fits);
  return String(fits(String(rounded)) || Math.abs(value) < 1 ? rounded : Math.round(value));
}

function widthOf(text: string, { ff, fs, bl }: CellStyle): number {
  const font = `${bl ? 'bold ' : ''}${fs ?? DEFAULT_FONT.size}pt ${typeof ff === 'string' ? ff : DEFAULT_FONT.family}`;
  return FontCache.getMeasureText(text, font).width + PADDING;
}

function hasBorder({ bd }: CellStyle): boolean {
  return Object.values(bd ?? {}).some((line) => Boolean(line?.s));
}

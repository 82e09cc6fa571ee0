/** Renders the first cells of a sheet as an HTML table, from which the preview of the card is made. */
import { cellText } from '../../../../shared/office/cellText.ts';
import { columnName } from '../../../../shared/office/sheetFormulas.ts';
import type { EngineCell, EngineRow, EngineSheet, EngineStyle } from './engineProtocol.ts';

/**
 * Builds an HTML page of fixed size that shows the top left corner of a sheet. The function layout
 * turns stored widths and heights into pixels and picks the columns and rows that fit, and
 * buildSheetPreviewHtml draws a table from them, with cellCss for the look of each cell. Hidden
 * columns and rows are absent from the layout, so a line has to be found by its index and not by
 * its place in the list.
 */
export const PREVIEW_WIDTH = 720;
export const PREVIEW_HEIGHT = 960;
const ROW_HEADER_WIDTH = 40;
const COLUMN_HEADER_HEIGHT = 20;
export const MAX_ROWS = 60;
const MAX_COLUMNS = 26;
const CELL_PADDING = 3;
const DEFAULT_COLUMN_CHARS = 8.43;
const DEFAULT_ROW_POINTS = 15;
const DEFAULT_FONT_PIXELS = 15;

/**
 * Each fact may be absent, in which case the defaults of this code apply.
 */
type SheetFacts = Partial<EngineSheet>;
/**
 * The index is the place in the sheet, counted from 0. The last line may have fewer pixels than
 * its full size, because it is cut at the edge of the page.
 */
interface Line {
  index: number;
  pixels: number;
}
interface Layout {
  columns: Line[];
  rows: Line[];
}

export interface PreviewContent {
  sheet: SheetFacts;
  styles?: readonly EngineStyle[];
  cells?: readonly EngineCell[];
  rows?: readonly EngineRow[];
}

export function layout(sheet: SheetFacts, rows: readonly EngineRow[] = []): Layout {
  const facts = new Map(rows.map((row) => [row.row, row]));
  return {
    columns: linesUntil(PREVIEW_WIDTH, ROW_HEADER_WIDTH, MAX_COLUMNS, (index) => {
      const span = sheet.columnWidths?.find((one) => one.startColumn <= index && index <= one.endColumn);
      // A size of 0 makes linesUntil leave the column out.
      if (span?.hidden) return 0;
      // A width of 0 means that none is given, so the width of the sheet and then the default are
      // tried. The default gives 8.43 * 7 + 5, rounded to 64 pixels.
      return pixelsOfChars(firstAbove0(span?.width, sheet.defaultColumnWidth) ?? DEFAULT_COLUMN_CHARS);
    }),
    rows: linesUntil(PREVIEW_HEIGHT, COLUMN_HEADER_HEIGHT, MAX_ROWS, (index) => {
      const row = facts.get(index);
      if (row?.hidden) return 0;
      return pixelsOfPoints(firstAbove0(row?.height, sheet.defaultRowHeight) ?? DEFAULT_ROW_POINTS);
    }),
  };
}

function linesUntil(end: number, start: number, most: number, pixelsOf: (index: number) => number): Line[] {
  const lines: Line[] = [];
  // Hidden lines take no space but count toward the maximum: if 10 of the first 60 rows are
  // hidden, at most 50 are drawn.
  for (let index = 0, at = start; index < most && at < end; index += 1) {
    const pixels = pixelsOf(index);
    // A column of 64 pixels that starts at 700 gets the 20 pixels that are left of 720.
    if (pixels > 0) lines.push({ index, pixels: Math.min(pixels, end - at) });
    at += pixels;
  }
  return lines;
}

function firstAbove0(...values: (number | undefined)[]): number | undefined {
  return values.find((value) => value !== undefined && value > 0);
}

const pixelsOfChars = (chars: number) => Math.max(0, Math.round(chars * 7 + 5));
/**
 * A point is 4/3 of a pixel, so 15 points give 20 pixels.
 */
const pixelsOfPoints = (points: number) => Math.max(0, Math.round((points * 4) / 3));

export function cellCss(style: EngineStyle = {}, value?: unknown): string {
  const { fontColor, fillColor, horizontalAlignment: given = '', fontSize = 0 } = style;
  const lines = [style.underline && 'underline', style.strikethrough && 'line-through'].filter(Boolean);
  const isAligned = ['left', 'center', 'right'].includes(given);
  // An alignment other than these three counts as none given. Numbers then go to the right, and
  // other values keep the default of the page.
  const alignment = isAligned ? given : typeof value === 'number' ? 'right' : '';
  return [
    style.bold && 'font-weight:700',
    style.italic && 'font-style:italic',
    lines.length > 0 && `text-decoration:${lines.join(' ')}`,
    isColor(fontColor) && `color:${fontColor}`,
    isColor(fillColor) && `background:${fillColor}`,
    alignment && `text-align:${alignment}`,
    hasUsualSize(fontSize) && `font-size:${pixelsOfPoints(fontSize)}px`,
  ]
    .filter(Boolean)
    .join(';');
}

/**
 * Outside this range, the font size of the page applies. A missing size is passed as 0 and so
 * falls outside too.
 */
const hasUsualSize = (points: number) => points >= 6 && points <= 36;

/**
 * Colors go into the CSS as they are, so anything but "#" and six digits is left out.
 */
function isColor(value: unknown): boolean {
  return typeof value === 'string' && /^#[0-9a-f]{6}$/i.test(value);
}

export function buildSheetPreviewHtml({ sheet, styles = [], cells = [], rows = [] }: PreviewContent): string {
  const { columns, rows: lines } = layout(sheet, rows);
  // The space keeps the keys apart: without it, row 1, column 12 and row 11, column 2 would both
  // be 112.
  const cellAt = new Map(cells.map((cell) => [`${cell.row} ${cell.column}`, cell]));
  const textOf = (row: number, column: number) => {
    const cell = cellAt.get(`${row} ${column}`);
    return cell ? cellText(cell.value, styles[cell.styleIndex]?.numberFormat) : '';
  };
  const border = sheet.showGridLines === false ? 'transparent' : '#d4d4d4';
  const head = columns.map(({ index }) => `<th>${columnName(index)}</th>`).join('');
  const mergedAt = (row: number, column: number) =>
    sheet.mergedRanges?.find(
      (range) => isWithin(row, range.startRow, range.endRow) && isWithin(column, range.startColumn, range.endColumn),
    );
  const drawCell = (row: number, column: number) => {
    // A cell that is not merged is treated as a range of its own size, so both kinds take the same
    // path.
    const merged = mergedAt(row, column) ?? { startRow: row, endRow: row, startColumn: column, endColumn: column };
    const covered = columns.filter(({ index }) => isWithin(index, merged.startColumn, merged.endColumn));
    const coveredRows = lines.filter(({ index }) => isWithin(index, merged.startRow, merged.endRow));
    // The first visible cell of a range draws it for all the others, whose places its spans cover.
    // If B2:C3 is merged and column B is hidden, C2 draws the range, with the value and style of
    // B2.
    if (covered[0]?.index !== column || coveredRows[0]?.index !== row) return '';
    const span = `${spanOf('colspan', covered)}${spanOf('rowspan', coveredRows)}`;
    const cell = cellAt.get(`${merged.startRow} ${merged.startColumn}`);
    if (!cell) return `<td${span}></td>`;
    const style = styles[cell.styleIndex];
    const text = textOf(merged.startRow, merged.startColumn);
    const css = cellCss(style, cell.value);
    const draw = (content: string, more = '') => `<td${span} style="${escaped(css + more)}">${content}</td>`;
    // A number must neither wrap nor run into the next cell, so its font shrinks instead.
    if (typeof cell.value === 'number')
      return draw(escaped(text), shrinkToFit(text, widthOf(covered), style?.fontSize));
    if (text && style?.wrapsText) {
      // Without a stored height, the row grows with its text.
      const hasHeight = coveredRows.every(({ index }) => rows.some(({ row, height }) => row === index && height > 0));
      // A table row grows with its content, so the text is limited to the height of the rows it
      // covers.
      const height = coveredRows.reduce((sum, { pixels }) => sum + pixels, 0);
      return draw(`<div class="wrapped"${hasHeight ? ` style="max-height:${height}px"` : ''}>${escaped(text)}</div>`);
    }
    // Merged, centered and right-aligned texts are clipped at the edge of their own cell.
    if (!text || span || /text-align:(right|center)/.test(css)) return draw(escaped(text));
    // As in a spreadsheet, a long text continues over the empty cells beside it, but not over merged ones.
    const beside = columns.filter(({ index }) => index >= column);
    // The first column to the right that shows text or belongs to a merged range stops the text.
    // An empty cell with just a fill does not.
    const next = beside.findIndex(({ index }) => index > column && (textOf(row, index) || mergedAt(row, index)));
    // If nothing stands in the way, the text may run to the last drawn column.
    const free = beside.slice(0, next < 0 ? undefined : next);
    // The CSS of the page clips cells without a div but lets a div extend beyond its cell. Its
    // width ends the text: three free columns of 64 pixels give 192 - 6 = 186.
    return draw(free.length === 1 ? escaped(text) : `<div style="width:${widthOf(free)}px">${escaped(text)}</div>`);
  };
  const body = lines.map(({ index: row, pixels }) => {
    const drawn = columns.map(({ index: column }) => drawCell(row, column));
    return `<tr style="height:${pixels}px"><th>${row + 1}</th>${drawn.join('')}</tr>`;
  });
  // The policy allows nothing but inline styles, so the page loads no resources and runs no
  // scripts. With the fixed table layout, the column widths come from the col elements and not
  // from the content, which keeps them equal to those used for fitting the text.
  return `<!doctype html><html><head><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<style>
html,body{margin:0;width:${PREVIEW_WIDTH}px;height:${PREVIEW_HEIGHT}px;overflow:hidden;background:#fff}
table{border-collapse:collapse;table-layout:fixed;width:0;color:#000;font:${DEFAULT_FONT_PIXELS}px "Malgun Gothic","Apple SD Gothic Neo","Noto Sans KR","Noto Sans CJK KR",sans-serif}
th,td{box-sizing:border-box;padding:0 ${CELL_PADDING}px;white-space:nowrap;border:1px solid ${border}}
th,td:not(:has(div)),td>div{overflow:hidden}
.wrapped{white-space:pre-wrap;overflow-wrap:anywhere;line-height:1.2}
th{background:#f3f3f3;color:#555;font-weight:400;font-size:13px;text-align:center;border-color:#c8c8c8}
</style></head><body><table><colgroup><col style="width:${ROW_HEADER_WIDTH}px">${columns
    .map(({ pixels }) => `<col style="width:${pixels}px">`)
    .join(
      '',
    )}</colgroup><tr style="height:${COLUMN_HEADER_HEIGHT}px"><th></th>${head}</tr>${body.join('')}</table></body></html>`;
}

/** Reduces the font size of a number that is too wide for its cell. Without its last digits, it would look like another. */
function shrinkToFit(text: string, width: number, points = 0): string {
  // The widths are those of the widest font, in em: punctuation, digits, and currencies or units.
  const em = [...text].reduce(
    (sum, character) => sum + (/[-.,: ]/.test(character) ? 0.35 : /\d/.test(character) ? 0.6 : 1),
    0,
  );
  // This must choose the size as cellCss does, or the text would be measured in another size than
  // it is drawn in.
  const size = hasUsualSize(points) ? pixelsOfPoints(points) : DEFAULT_FONT_PIXELS;
  // Ten digits are 6 em, or 90 pixels at a size of 15. In a space of 58 pixels, the size becomes
  // 58 / 6, or 9.7. It is appended after the CSS of the cell and so overrides the size given
  // there.
  return em * size > width ? `;font-size:${Math.max(0, width / em).toFixed(1)}px` : '';
}

function widthOf(columns: readonly Line[]): number {
  // The sum starts at -6 for the padding on both sides, so one column of 64 pixels leaves 58 for
  // the text. It can be negative for a very narrow column.
  return columns.reduce((sum, { pixels }) => sum + pixels, -2 * CELL_PADDING);
}

function spanOf(attribute: 'colspan' | 'rowspan', lines: readonly Line[]): string {
  // A single line gives an empty text, by which drawCell also recognizes a cell that covers no
  // others.
  return lines.length > 1 ? ` ${attribute}="${lines.length}"` : '';
}

function isWithin(index: number, start: number, end: number): boolean {
  return start <= index && index <= end;
}

function escaped(text: string): string {
  // Quotation marks are replaced as well, because the result is also used inside the style
  // attribute.
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}

/** Renders the first cells of a sheet as an HTML table, from which the preview of the card is made. */
import { cellText } from '../../../../shared/office/cellText.ts';
import { columnName } from '../../../../shared/office/sheetFormulas.ts';
import type { EngineCell, EngineRow, EngineSheet, EngineStyle } from './engineProtocol.ts';

export const PREVIEW_WIDTH = 720;
export const PREVIEW_HEIGHT = 960;
const ROW_HEADER_WIDTH = 40;
const COLUMN_HEADER_HEIGHT = 20;
export const MAX_ROWS = 60;
const MAX_COLUMNS = 26;
const CELL_PADDING = 3;
const DEFAULT_COLUMN_CHARS = 8.43;
const DEFAULT_ROW_POINTS = 15;

type SheetFacts = Partial<EngineSheet>;
interface Line {
  index: number;
  pixels: number;
}
export interface Layout {
  columns: Line[];
  rows: Line[];
}

export interface PreviewContent {
  sheet: SheetFacts;
  styles?: readonly EngineStyle[];
  cells?: readonly EngineCell[];
  rows?: readonly EngineRow[];
  grid?: Layout;
}

export function layout(sheet: SheetFacts, rows: readonly EngineRow[] = []): Layout {
  const facts = new Map(rows.map((row) => [row.row, row]));
  return {
    columns: linesUntil(PREVIEW_WIDTH, ROW_HEADER_WIDTH, MAX_COLUMNS, (index) => {
      const span = sheet.columnWidths?.find((one) => one.startColumn <= index && index <= one.endColumn);
      if (span?.hidden) return 0;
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
  for (let index = 0, at = start; index < most && at < end; index += 1) {
    const pixels = pixelsOf(index);
    if (pixels > 0) lines.push({ index, pixels });
    at += pixels;
  }
  return lines;
}

function firstAbove0(...values: (number | undefined)[]): number | undefined {
  return values.find((value) => value !== undefined && value > 0);
}

const pixelsOfChars = (chars: number) => Math.max(0, Math.round(chars * 7 + 5));
const pixelsOfPoints = (points: number) => Math.max(0, Math.round((points * 4) / 3));

export function cellCss(style: EngineStyle = {}, value?: unknown): string {
  const { fontColor, fillColor, horizontalAlignment: given = '', fontSize = 0 } = style;
  const lines = [style.underline && 'underline', style.strikethrough && 'line-through'].filter(Boolean);
  const isAligned = ['left', 'center', 'right'].includes(given);
  const alignment = isAligned ? given : typeof value === 'number' ? 'right' : '';
  return [
    style.bold && 'font-weight:700',
    style.italic && 'font-style:italic',
    lines.length > 0 && `text-decoration:${lines.join(' ')}`,
    isColor(fontColor) && `color:${fontColor}`,
    isColor(fillColor) && `background:${fillColor}`,
    alignment && `text-align:${alignment}`,
    fontSize >= 6 && fontSize <= 36 && `font-size:${Math.round((fontSize * 4) / 3)}px`,
  ]
    .filter(Boolean)
    .join(';');
}

function isColor(value: unknown): boolean {
  return typeof value === 'string' && /^#[0-9a-f]{6}$/i.test(value);
}

export function buildSheetPreviewHtml({ sheet, styles = [], cells = [], rows = [], grid }: PreviewContent): string {
  const { columns, rows: lines } = grid ?? layout(sheet, rows);
  const cellAt = new Map(cells.map((cell) => [`${cell.row} ${cell.column}`, cell]));
  const border = sheet.showGridLines === false ? 'transparent' : '#d4d4d4';
  const head = columns.map(({ index }) => `<th>${columnName(index)}</th>`).join('');
  const body = lines.map(({ index: row, pixels }) => {
    const textOf = (column: number) => {
      const cell = cellAt.get(`${row} ${column}`);
      return cell ? cellText(cell.value, styles[cell.styleIndex]?.numberFormat) : '';
    };
    const drawn = columns.map(({ index: column }, position) => {
      const cell = cellAt.get(`${row} ${column}`);
      if (!cell) return '<td></td>';
      const css = cellCss(styles[cell.styleIndex], cell.value);
      const text = escaped(textOf(column));
      if (!text || /text-align:(right|center)/.test(css)) return `<td style="${escaped(css)}">${text}</td>`;
      // As in a spreadsheet, a long text continues over the empty cells beside it.
      const next = columns.findIndex(({ index }, other) => other > position && textOf(index) !== '');
      const free = columns.slice(position, next < 0 ? undefined : next);
      if (free.length === 1) return `<td style="${escaped(css)}">${text}</td>`;
      const width = free.reduce((sum, { pixels: one }) => sum + one, -2 * CELL_PADDING);
      return `<td style="${escaped(css)}"><div style="width:${width}px">${text}</div></td>`;
    });
    return `<tr style="height:${pixels}px"><th>${row + 1}</th>${drawn.join('')}</tr>`;
  });
  return `<!doctype html><html><head><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<style>
html,body{margin:0;width:${PREVIEW_WIDTH}px;height:${PREVIEW_HEIGHT}px;overflow:hidden;background:#fff}
table{border-collapse:collapse;table-layout:fixed;width:0;color:#000;font:15px "Malgun Gothic","Apple SD Gothic Neo","Noto Sans KR","Noto Sans CJK KR",sans-serif}
th,td{box-sizing:border-box;padding:0 ${CELL_PADDING}px;white-space:nowrap;border:1px solid ${border}}
th,td:not(:has(div)),td>div{overflow:hidden}
th{background:#f3f3f3;color:#555;font-weight:400;font-size:13px;text-align:center;border-color:#c8c8c8}
</style></head><body><table><colgroup><col style="width:${ROW_HEADER_WIDTH}px">${columns
    .map(({ pixels }) => `<col style="width:${pixels}px">`)
    .join(
      '',
    )}</colgroup><tr style="height:${COLUMN_HEADER_HEIGHT}px"><th></th>${head}</tr>${body.join('')}</table></body></html>`;
}

function escaped(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}

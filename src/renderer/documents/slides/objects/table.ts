/** Draws a table on a page from its model. It is drawn again whenever the model changes. */
import { FixedLayout, Group, LayoutManager, Line, Rect, Textbox, util } from 'fabric';
import type { Size } from '../../../../shared/board/model.ts';
import {
  EMPTY_CELL,
  naturalTableSize,
  TABLE_SIDES,
  type TableCell,
  type TableCellBorders,
  type TableModel,
  visibleTableCells,
} from '../../../../shared/board/table/tableModel.ts';
import type { TextRun } from '../../../../shared/board/table/textRuns.ts';
import { readableTextColorOn } from '../../../board/nodes/colors.ts';
import { breaksBetweenCharacters, MARKUP_FONT } from './style.ts';

/** The outer lines of the grid make the object larger than the table by this width. */
export const TABLE_BORDER = 1;
const TEXT_COLOR = '#222222';
const GRID_COLOR = '#8A8781';
/** In multiples of the font size. */
const PADDING = 0.5;

interface CellBox {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** Gives empty cells a text size, because they have no style of their own yet. */
export function withTextSize(table: TableModel, fontSize: number): TableModel {
  return { ...table, cells: table.cells.map((cell) => cell ?? { ...EMPTY_CELL, fontSize: Math.round(fontSize) }) };
}

export function createTableObject(table: TableModel, size: Partial<Size> = {}): Group {
  const { parts, ...look } = drawTable(table, size);
  return new Group(parts, {
    layoutManager: new LayoutManager(new FixedLayout()),
    left: look.width / 2,
    top: look.height / 2,
    sornTool: 'table',
    ...look,
  });
}

/** Rows are at least as high as their texts. The parts are placed for a table at the top left corner of the page. */
function drawTable(table: TableModel, size: Partial<Size>) {
  const natural = naturalTableSize(table);
  const columns = trackStarts(table.columnWidths, size.width ?? natural.width);
  const heights = shares(table.rowHeights, size.height ?? natural.height);
  const cells = visibleTableCells(table).map((visible) => {
    const { row, column, columnSpan, rowSpan, cell } = visible;
    const left = columns[column] ?? 0;
    const width = (columns[column + columnSpan] ?? 0) - left;
    const padding = cell.fontSize * PADDING;
    const inner = Math.max(4, width - 2 * padding);
    const text = new Textbox(cell.text, {
      originX: 'left',
      originY: 'top',
      width: inner,
      fontFamily: cell.fontFamily || MARKUP_FONT,
      fontSize: cell.fontSize,
      fontWeight: cell.fontWeight,
      fontStyle: cell.fontStyle as 'normal',
      underline: cell.underline,
      linethrough: cell.linethrough,
      fill: textColorOf(cell),
      textAlign: cell.textAlign as 'left',
      splitByGrapheme: breaksBetweenCharacters(cell.text, inner, cell.fontSize),
      styles: stylesOf(cell),
    });
    if (rowSpan === 1) heights[row] = Math.max(heights[row] ?? 0, text.height + padding);
    return { ...visible, left, width, text, padding };
  });
  // The size of an object is stored with few decimals. Without the same precision here, the rows would change whenever the
  // table is drawn again, and the undo history of a page ends if its objects have changed.
  const rowHeights = heights.map((height) => Math.round(height * 100) / 100);
  const rows = starts(rowHeights);
  const height = rows.at(-1) ?? 0;
  const width = columns.at(-1) ?? 0;
  const lines: Line[] = [];
  const objects = cells.flatMap(({ row, rowSpan, left, width: cellWidth, cell, text, padding }) => {
    const top = rows[row] ?? 0;
    const box: CellBox = { left, top, width: cellWidth, height: (rows[row + rowSpan] ?? 0) - top };
    const free = box.height - text.height;
    const align = { top: padding / 2, bottom: free - padding / 2 }[cell.verticalAlign] ?? free / 2;
    text.set({ left: left + padding, top: top + align + TABLE_BORDER / 2 });
    const frame = new Rect({
      ...box,
      originX: 'left',
      originY: 'top',
      fill: cell.backgroundColor || 'transparent',
      ...(cell.borders ? { strokeWidth: 0 } : { stroke: GRID_COLOR, strokeWidth: TABLE_BORDER }),
    });
    lines.push(...borderLines(cell.borders ?? {}, box));
    return cell.text ? [frame, text] : [frame];
  });
  // The background of the next cell would cover half of each line, so all lines are on top. Of two lines in one place,
  // the wider one is visible.
  lines.sort((first, second) => first.strokeWidth - second.strokeWidth);
  return {
    parts: [...objects, ...lines],
    // The cache has the size of the table, and would cut off half of the outer lines.
    objectCaching: lines.every(({ strokeWidth }) => strokeWidth <= TABLE_BORDER),
    width: width + TABLE_BORDER,
    height: height + TABLE_BORDER,
    sornTable: { ...table, rowHeights },
  };
}

/** As on boards, texts without a color of their own are light on a dark cell. */
export function textColorOf({ textColor, backgroundColor }: TableCell): string {
  return textColor || readableTextColorOn(backgroundColor) || TEXT_COLOR;
}

/** Draws a table again after some of its rows or columns have changed. The others keep their sizes. */
export function redrawTable(object: Group, table: TableModel): void {
  const { columnWidths = [], rowHeights = [] } = object.sornTable ?? {};
  const { parts, ...look } = drawTable(table, {
    width: ((object.width - TABLE_BORDER) * sumOf(table.columnWidths)) / sumOf(columnWidths),
    height: ((object.height - TABLE_BORDER) * sumOf(table.rowHeights)) / sumOf(rowHeights),
  });
  const { scaleX, scaleY, angle } = object;
  const { x: left, y: top } = object.getPositionByOrigin('left', 'top');
  object.remove(...object.getObjects());
  object.set({ ...look, originX: 'left', originY: 'top', left: 0, top: 0, scaleX: 1, scaleY: 1, angle: 0 });
  object.add(...parts);
  object.set({ left, top, scaleX, scaleY, angle, dirty: true });
  object.setCoords();
}

/** The canvas library counts letters as users see them. An emoji can consist of several code units. */
function stylesOf({ text, textRuns = [] }: TableCell): Record<number, Record<number, object>> {
  if (textRuns.length === 0) return {};
  let position = 0;
  const lines = text.split('\n').map((line) => {
    const styles = util.string.graphemeSplit(line).map((letter) => {
      const run = textRuns.find(({ start, end }) => start < position + letter.length && position < end);
      position += letter.length;
      return run && styleOf(run);
    });
    position += 1;
    return Object.fromEntries(styles.flatMap((style, index) => (style ? [[index, style]] : [])));
  });
  return { ...lines };
}

function styleOf({ start: _start, end: _end, textColor, ...style }: TextRun): object {
  return { ...style, ...(textColor && { fill: textColor }) };
}

function borderLines(borders: TableCellBorders, { left, top, width, height }: CellBox): Line[] {
  const [x, y] = [left + TABLE_BORDER / 2, top + TABLE_BORDER / 2];
  const [right, bottom] = [x + width, y + height];
  const places = {
    top: [x, y, right, y],
    right: [right, y, right, bottom],
    bottom: [x, bottom, right, bottom],
    left: [x, y, x, bottom],
  } as const;
  return TABLE_SIDES.flatMap((side) => {
    const border = borders[side];
    if (!border) return [];
    const { color: stroke, width: strokeWidth, dash: strokeDashArray } = border;
    // Without the square ends, a corner of two wide lines would have a notch.
    return [
      new Line([...places[side]], {
        stroke,
        strokeWidth,
        ...(strokeDashArray ? { strokeDashArray } : { strokeLineCap: 'square' }),
      }),
    ];
  });
}

/** Returns the boxes of the cells, relative to the center of the table. */
export function tableCellBoxes(object: Group): (CellBox & { row: number; column: number })[] {
  const table = object.sornTable;
  if (!table) return [];
  const columns = trackStarts(table.columnWidths, object.width - TABLE_BORDER);
  const rows = trackStarts(table.rowHeights, object.height - TABLE_BORDER);
  return visibleTableCells(table).map(({ row, column, rowSpan, columnSpan }) => {
    const [left, top] = [columns[column] ?? 0, rows[row] ?? 0];
    return {
      row,
      column,
      left: left - object.width / 2,
      top: top - object.height / 2,
      width: (columns[column + columnSpan] ?? 0) - left,
      height: (rows[row + rowSpan] ?? 0) - top,
    };
  });
}

function trackStarts(tracks: readonly number[], size: number): number[] {
  return starts(shares(tracks, size));
}

function shares(tracks: readonly number[], size: number): number[] {
  const total = sumOf(tracks);
  return tracks.map((track) => (track / total) * size);
}

function sumOf(tracks: readonly number[]): number {
  return tracks.reduce((sum, track) => sum + track, 0) || 1;
}

function starts(tracks: readonly number[]): number[] {
  let position = 0;
  return [0, ...tracks.map((track) => (position += track))];
}

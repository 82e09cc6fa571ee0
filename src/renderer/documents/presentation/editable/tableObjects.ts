/*
 * Converts a slide table into a table object for a page. Bullets and small digits first become
 * plain characters, then each row is spread over the columns, and that grid supplies both the
 * cells and the merges. Text is converted before styles are compared, because the ranges of
 * differing runs count characters of the final text. Colors are made opaque from the bottom up:
 * page, table, cell.
 */
import {
  EMPTY_CELL,
  MAX_TABLE_COLUMNS,
  MAX_TABLE_ROWS,
  normalizeTable,
  type TableCell as PageCell,
  type TableCellBorders,
  type TableMerge,
} from '../../../../shared/board/table/tableModel.ts';
import type { TextRun as PageTextRun, TextRunStyle } from '../../../../shared/board/table/textRuns.ts';
import { withSmallDigits } from '../../../../shared/office/smallDigits.ts';
import type { Fill } from '../model/appearance.ts';
import type { CellBorders, TableCell, TableElement } from '../model/table.ts';
import type { TextParagraph, TextRun } from '../model/text.ts';
import { bulletTexts } from './bulletTexts.ts';
import { opaqueColor, singleFillColor } from './fillColors.ts';
import type { OverlayTable } from './overlayObjects.ts';
import { type PlacedBox, rounded } from './placement.ts';
import { overlayStroke } from './shapeObjects.ts';
import { pageFontFamily } from './textObjects.ts';

/**
 * Converts font sizes from points to EMU, which the scale then turns into page pixels.
 */
const POINT = 12_700;

/** Whether the table has more cells than pages support. */
export function isTableTooLarge({ rows, colWidths }: Pick<TableElement, 'rows' | 'colWidths'>): boolean {
  // Exceeding one limit is enough; a table exactly at both limits is accepted.
  return rows.length > MAX_TABLE_ROWS || colWidths.length > MAX_TABLE_COLUMNS;
}

/** Returns undefined if the table is too large. Transparent cells are mixed with the color of the page. */
export function tableObject(
  table: TableElement,
  box: PlacedBox,
  { scale, pageColor }: { scale: number; pageColor: string },
): Omit<OverlayTable, 'id'> | undefined {
  const { colWidths, rowHeights, rows } = table;
  if (isTableTooLarge(table)) return undefined;
  // Tracks that add up to 0 would give a table without a size, so the box supplies it.
  const width = sum(colWidths) * scale || box.w;
  const height = sum(rowHeights) * scale || box.h;
  // Cells are mixed with the table's own background, or with the page color if it has none.
  const ground = cellColor(table.bgFill, pageColor) || pageColor;
  const placed = rows.map((row) => cellsByColumn(row.map(withPlainText), colWidths.length));
  // Every row has exactly one entry per column here, so the flat list runs row by row without
  // gaps.
  const cells = placed.flatMap((row) => row.map((cell) => pageCell(cell, ground, scale)));
  // Tracks keep their original lengths, with 1 in place of 0, while the width and height are page
  // pixels.
  return {
    type: 'table',
    sornTool: 'table',
    sornTable: normalizeTable({
      rows: rows.length,
      columns: colWidths.length,
      cells,
      merges: findMerges(placed),
      rowHeights: rowHeights.map((track) => track || 1),
      columnWidths: colWidths.map((track) => track || 1),
    }),
    left: rounded(box.x),
    top: rounded(box.y),
    originX: 'left',
    originY: 'top',
    angle: box.angle,
    width: rounded(width),
    height: rounded(height),
  };
}

/** Cells of a page have no lists and no superscript, so bullets, numbers and small digits become characters. */
function withPlainText(cell: TableCell): TableCell {
  if (!cell.text) return cell;
  // Computed from all paragraphs at once and matched by index.
  const bullets = bulletTexts(cell.text.paragraphs);
  const paragraphs = cell.text.paragraphs.map((paragraph, index) => {
    const runs = paragraph.runs.map((run) => ({ ...run, text: withSmallDigits(run.text, digitPosition(run)) }));
    const [first] = runs;
    // A paragraph without runs gets no bullet, as there is no style to copy.
    if (!first || !bullets[index]) return { ...paragraph, runs };
    // The bullet looks like the first run, but underline, strikethrough and link belong to the
    // words alone.
    const bullet = { ...first, text: `${bullets[index]} `, underline: false, strike: false, hyperlink: undefined };
    return { ...paragraph, runs: [bullet, ...runs] };
  });
  return { ...cell, text: { ...cell.text, paragraphs } };
}

function digitPosition({ baseline = 0 }: TextRun): 'superscript' | 'subscript' | undefined {
  if (baseline === 0) return undefined;
  // Only the sign counts: a baseline of 30 is superscript, -25 is subscript.
  return baseline > 0 ? 'superscript' : 'subscript';
}

function cellText(cell: PlacedCell): string {
  // Paragraphs are joined by one line break, which differentRuns has to count as one character.
  return (cell?.text?.paragraphs ?? []).map(({ runs }) => runs.map(({ text }) => text).join('')).join('\n');
}

function sum(lengths: readonly number[]): number {
  return lengths.reduce((total, length) => total + length, 0);
}

/**
 * Undefined marks a grid position for which the row has no cell.
 */
type PlacedCell = TableCell | undefined;

/** Some programs leave out the cells that a merged one covers. The next cell would then lie under it, invisible. */
function cellsByColumn(row: readonly TableCell[], columnCount: number): PlacedCell[] {
  const cells = new Array<PlacedCell>(columnCount).fill(undefined);
  // A row with an entry for each column already contains the covered cells, so spans must not be
  // skipped again. In a shorter row they are: with three columns and two cells, the first spanning
  // two, the cells go to columns 0 and 2.
  const isComplete = row.length >= columnCount;
  let column = 0;
  for (const cell of row) {
    // Cells beyond the last column are dropped.
    if (column < columnCount) cells[column] = cell;
    column += isComplete ? 1 : (cell.gridSpan ?? 1);
  }
  return cells;
}

function findMerges(rows: readonly (readonly PlacedCell[])[]): TableMerge[] {
  return rows.flatMap((row, rowIndex) =>
    row.flatMap((cell, column) => {
      const { gridSpan = 1, rowSpan = 1, merged = false } = cell ?? {};
      // Only the top left cell starts a merge; covered cells and empty positions add none.
      return !merged && (gridSpan > 1 || rowSpan > 1) ? [{ row: rowIndex, column, rowSpan, columnSpan: gridSpan }] : [];
    }),
  );
}

/** The style of the first words is that of the cell. */
function pageCell(cell: TableCell | undefined, ground: string, scale: number): PageCell {
  const paragraphs = cell?.text?.paragraphs ?? [];
  const runs = paragraphs.flatMap((paragraph) => paragraph.runs);
  // Blank runs are passed over, so a leading space doesn't set the style. A cell without runs gets
  // the defaults.
  const style = runStyle(runs.find(({ text }) => text.trim()) ?? runs[0], scale);
  const textRuns = differentRuns(paragraphs, style, scale);
  return {
    ...EMPTY_CELL,
    ...style,
    text: cellText(cell),
    textAlign: paragraphs[0]?.align ?? 'left',
    verticalAlign: cell?.text?.anchor ?? 'top',
    backgroundColor: cellColor(cell?.fill, ground),
    borders: cellBorders(cell?.borders, scale),
    ...(textRuns.length > 0 && { textRuns }),
  };
}

/**
 * Fills in a default for everything a run leaves open. At a scale of 0.0001, the default size
 * gives 18 × 12,700 × 0.0001 = 22.86 pixels.
 */
function runStyle(run: TextRun | undefined, scale: number): TextRunStyle {
  return {
    textColor: run?.color ?? '#000000',
    fontFamily: pageFontFamily(run?.fontFamily),
    fontSize: rounded((run?.fontSize ?? 18) * POINT * scale),
    fontWeight: run?.bold ? 700 : 400,
    fontStyle: run?.italic ? 'italic' : 'normal',
    underline: run?.underline ?? false,
    linethrough: run?.strike ?? false,
  };
}

function differentRuns(paragraphs: readonly TextParagraph[], usual: TextRunStyle, scale: number): PageTextRun[] {
  const different: PageTextRun[] = [];
  // Positions count through the whole cell text: after a paragraph "ab", a run "cd" in the next
  // one has start 3 and end 5.
  let start = 0;
  for (const { runs } of paragraphs) {
    for (const run of runs) {
      const end = start + run.text.length;
      // Keeps only the properties that differ from the cell's style.
      const own = Object.entries(runStyle(run, scale)).filter(
        ([name, value]) => value !== usual[name as keyof TextRunStyle],
      );
      // Blank runs are left out, but their length still moves the start of the next run.
      if (run.text.trim() && own.length > 0) different.push({ start, end, ...Object.fromEntries(own) });
      start = end;
    }
    start += 1; // The line break.
  }
  return different;
}

function cellBorders({ t, r, b, l }: CellBorders = {}, scale: number): TableCellBorders {
  const sides = Object.entries({ top: t, right: r, bottom: b, left: l }).flatMap(([side, line]) => {
    // Borders share the minimum width and dash patterns of shape lines. A side without a visible
    // line is omitted.
    const { stroke, strokeWidth, strokeDashArray } = overlayStroke(line, scale);
    return stroke ? [[side, { color: stroke, width: strokeWidth, dash: strokeDashArray }]] : [];
  });
  return Object.fromEntries(sides);
}

/** Returns an empty text for a cell without a fill. */
function cellColor(fill: Fill | undefined, below: string): string {
  // Alpha is kept so that a half transparent fill can be mixed with the color below it.
  const { color } = singleFillColor(fill, { keepAlpha: true });
  return color ? opaqueColor(color, below) : '';
}

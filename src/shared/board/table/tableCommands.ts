/** Commands that edit a table. They return a new table and selection and don't change the given ones. */
import {
  cellIndex,
  contains,
  EMPTY_CELL,
  MAX_TABLE_COLUMNS,
  MAX_TABLE_ROWS,
  normalizeCell,
  normalizeTable,
  normalizeTableSelection,
  overlaps,
  rectOf,
  type TableCell,
  type TableMerge,
  type TableModel,
  type TableRect,
  type TableSelection,
  visibleTableCells,
} from './tableModel.ts';
import { textRunsAfterChange } from './textRuns.ts';

export type TableDirection = 'up' | 'down' | 'left' | 'right' | 'next' | 'previous';

export type TableCommand =
  | { action: TableDirection }
  /** Start and stop editing the text of the selected cell. */
  | { action: 'edit' | 'cancel' }
  /** Finish a text in the last row. What the user types or pastes next belongs in a new row. */
  | { action: 'enter' }
  /** Selects the free cell for the next item of a list, in a new row if necessary. */
  | { action: 'append' }
  | { action: 'insert-row' | 'insert-column'; payload?: InsertOptions }
  | { action: 'delete-rows' | 'delete-columns' }
  | { action: 'merge-cells' | 'split-cells' | 'clear-cells' }
  | { action: 'change-cells'; payload: Partial<TableCell> }
  | { action: 'paste-cells'; payload: TableBlock }
  | { action: 'resize-row' | 'resize-column'; payload: { border: number; delta: number } };

/** Cells to paste, row by row. Merged cells are relative to the top left cell. */
export interface TableBlock {
  cells: readonly (readonly Partial<TableCell>[])[];
  merges?: readonly TableMerge[];
}

export interface InsertOptions {
  position?: 'before' | 'after';
  /**
   * "copy" uses the size of the adjacent row or column, and "smallest" that of the smallest one in the table. Otherwise the
   * size is 1.
   */
  trackSizing?: string;
}

export interface TableState {
  model: TableModel;
  selection: TableSelection;
}

/** Returns null if the command changes nothing. */
export function applyTableCommand(table: unknown, selected: unknown, command: TableCommand): TableState | null {
  const model = normalizeTable(table);
  const selection = normalizeTableSelection(selected, model);
  const next = changeTable(model, selection, command);
  if (!next) return null;
  const changed = normalizeTable(next.model);
  return { model: changed, selection: normalizeTableSelection(next.selection, changed) };
}

/** Returns the next selection. Movement starts at the far edge of a merged cell. "next" and "previous" wrap around. */
export function moveTableSelection(selected: unknown, table: TableModel, direction: string): TableSelection {
  const { row, column, endRow, endColumn } = normalizeTableSelection(selected, table);
  const targets: Partial<Record<string, readonly [number, number]>> = {
    up: [row - 1, column],
    down: [endRow + 1, column],
    left: [row, column - 1],
    right: [row, endColumn + 1],
  };
  let target = targets[direction] ?? [row, column];
  if (direction === 'next' || direction === 'previous') {
    const cells = visibleTableCells(table);
    const current = Math.max(
      cells.findIndex((cell) => cell.row === row && cell.column === column),
      0,
    );
    const step = direction === 'next' ? 1 : cells.length - 1;
    const cell = cells[(current + step) % cells.length];
    target = [cell?.row ?? 0, cell?.column ?? 0];
  }
  return normalizeTableSelection({ row: target[0], column: target[1], mode: 'cell' }, table);
}

/** Extends the selection by one row or column. Moving back first reverts an earlier extension. */
export function widenedSelection({ row, column, endRow, endColumn }: TableRect, direction: string): TableRect {
  const rect = { row, column, endRow, endColumn };
  if (direction === 'down') rect.endRow += 1;
  if (direction === 'right') rect.endColumn += 1;
  if (direction === 'up') rect[endRow > row ? 'endRow' : 'row'] -= 1;
  if (direction === 'left') rect[endColumn > column ? 'endColumn' : 'column'] -= 1;
  return rect;
}

export function insertTableRow(table: unknown, reference = 0, options?: InsertOptions): TableModel {
  const model = normalizeTable(table);
  return model.rows < MAX_TABLE_ROWS ? normalizeTable(insertRow(model, reference, options)) : model;
}

export function insertTableColumn(table: unknown, reference = 0, options?: InsertOptions): TableModel {
  const model = normalizeTable(table);
  if (model.columns >= MAX_TABLE_COLUMNS) return model;
  return normalizeTable(transposed(insertRow(transposed(model), reference, options)));
}

export function hasText(table: TableModel, { row, column }: Pick<TableRect, 'row' | 'column'>): boolean {
  return Boolean(table.cells[cellIndex(table, row, column)]?.text);
}

/** Returns whether the next text needs a new row, because it would replace the one that the user has just entered. */
export function isRowAwaited(table: TableModel, selection: TableSelection): boolean {
  const isLastRow = selection.endRow === table.rows - 1 && table.rows < MAX_TABLE_ROWS;
  return selection.mode === 'entered' && isLastRow && hasText(table, selection);
}

/** Returns the first free cell below. Without one, the next text needs a new row. */
export function awaitedCell(table: TableModel, { endRow, column }: TableRect): TableSelection {
  for (let row = endRow + 1; row < table.rows; row += 1) {
    // The text of a merged cell can be in another row or column.
    const selection = normalizeTableSelection({ row, column }, table);
    if (!hasText(table, selection)) return selection;
  }
  return normalizeTableSelection({ row: table.rows - 1, column, mode: 'entered' }, table);
}

/** Returns the first cell for pasted ones. This can be in a new row, see `isRowAwaited`. */
export function pasteStart(table: TableModel, selection: TableSelection): { row: number; column: number } {
  return { row: isRowAwaited(table, selection) ? table.rows : selection.row, column: selection.column };
}

/** Returns false if some of the cells would be beyond the maximum size of a table. */
export function fitsTable({ cells }: TableBlock, { row, column } = { row: 0, column: 0 }): boolean {
  const lastColumn = MAX_TABLE_COLUMNS - column;
  return row + cells.length <= MAX_TABLE_ROWS && cells.every(({ length }) => length <= lastColumn);
}

/**
 * Returns the table with enough rows and columns for the pasted cells, up to the maximum size. They look like the last ones,
 * or the pasted texts would be tiny in a table that was enlarged.
 */
export function growTableForPaste(
  table: TableModel,
  target: { row: number; column: number },
  pasted: { rows: number; columns: number },
): TableModel {
  const grown = withRows(table, Math.min(target.row + pasted.rows, MAX_TABLE_ROWS), EMPTY_ROW);
  return transposed(withRows(transposed(grown), Math.min(target.column + pasted.columns, MAX_TABLE_COLUMNS)));
}

function withRows(table: TableModel, count: number, options?: InsertOptions): TableModel {
  let next = table;
  while (next.rows < count) next = insertRow(next, next.rows - 1, options);
  return next;
}

/** A dragged row or column can't become smaller than this part of the table. */
const SMALLEST_SHARE = 0.025;

/** Moves the border between two rows or columns. All other sizes and the total stay the same. */
export function resizeAdjacentTracks(
  sizes: readonly number[],
  border: number,
  delta: number,
  smallestShare = SMALLEST_SHARE,
): readonly number[] {
  const track = Math.trunc(border);
  if (!(track >= 1 && track < sizes.length) || !Number.isFinite(delta)) return sizes;
  const usable = sizes.map((size) => (size > 0 ? size : 1));
  const [before, after] = [usable[track - 1] ?? 1, usable[track] ?? 1];
  const total = usable.reduce((sum, size) => sum + size, 0);
  const smallest = total * Math.min(Math.max(smallestShare, 0.005), 0.25);
  const floor = Math.min(smallest, 0.49 * (before + after));
  const move = Math.min(Math.max(delta * total, floor - before), after - floor);
  return usable.with(track - 1, before + move).with(track, after - move);
}

/** Resizes only the column before the border. The others keep their widths, so the table becomes wider or narrower. */
function resizeTrack(sizes: readonly number[], border: number, delta: number): number[] | null {
  const before = sizes[border - 1];
  if (before === undefined || !Number.isFinite(delta)) return null;
  const total = sizes.reduce((sum, size) => sum + size, 0);
  return sizes.with(border - 1, Math.max(before + delta * total, Math.min(before, total * SMALLEST_SHARE)));
}

/** After a row with a long text, an empty one would otherwise be just as high. */
const EMPTY_ROW: InsertOptions = { trackSizing: 'smallest' };

function changeTable(
  model: TableModel,
  selection: TableSelection,
  command: TableCommand,
): { model: TableModel; selection: unknown } | null {
  const { row, column, endRow, endColumn } = selection;
  switch (command.action) {
    case 'edit':
      return { model, selection: { row, column, mode: 'editing' } };
    case 'cancel':
      return { model, selection: { row, column, mode: 'cell' } };
    case 'enter':
      return model.rows < MAX_TABLE_ROWS ? { model, selection: { row, column, mode: 'entered' } } : null;
    case 'append': {
      const next = awaitedCell(model, selection);
      return next.mode === 'entered' ? changeTable(model, next, { action: 'insert-row' }) : { model, selection: next };
    }
    case 'insert-row': {
      const before = command.payload?.position === 'before';
      const next = insertTableRow(model, before ? row : endRow, { ...EMPTY_ROW, ...command.payload });
      return next.rows > model.rows ? { model: next, selection: { row: before ? row : endRow + 1, column } } : null;
    }
    case 'insert-column': {
      const before = command.payload?.position === 'before';
      const next = insertTableColumn(model, before ? column : endColumn, command.payload);
      const selected = { row, column: before ? column : endColumn + 1 };
      return next.columns > model.columns ? { model: next, selection: selected } : null;
    }
    case 'delete-rows':
      return withSelection(deleteRows(model, row, endRow), { row, column });
    case 'delete-columns': {
      const next = deleteRows(transposed(model), column, endColumn);
      return next && { model: transposed(next), selection: { row, column } };
    }
    case 'merge-cells':
      return withSelection(mergeCells(model, selection), selection);
    case 'split-cells': {
      const merges = model.merges.filter((merge) => !overlaps(rectOf(merge), selection));
      return merges.length < model.merges.length ? { model: { ...model, merges }, selection } : null;
    }
    case 'clear-cells':
      return withSelection(changeCells(model, selection, { text: '' }), selection);
    case 'change-cells':
      return withSelection(changeCells(model, selection, command.payload), selection);
    case 'paste-cells':
      return pasteCells(model, selection, command.payload);
    case 'resize-row': {
      const rowHeights = resizeAdjacentTracks(model.rowHeights, command.payload.border, command.payload.delta);
      return rowHeights === model.rowHeights ? null : { model: { ...model, rowHeights: [...rowHeights] }, selection };
    }
    case 'resize-column': {
      const columnWidths = resizeTrack(model.columnWidths, command.payload.border, command.payload.delta);
      return columnWidths && { model: { ...model, columnWidths }, selection };
    }
    case 'next':
    case 'previous':
      return moveInReadingOrder(model, selection, command.action);
    default: {
      const moved = moveTableSelection(selection, model, command.action);
      // At the edge of the table, the next letter would replace the text that was just written there.
      return contains(selection, moved) && contains(moved, selection) ? null : { model, selection: moved };
    }
  }
}

/**
 * Stops at the first cell instead of wrapping around, because the next key would replace the text there. After the last
 * cell, a new row is added.
 */
function moveInReadingOrder(model: TableModel, selection: TableSelection, direction: 'next' | 'previous') {
  const end = visibleTableCells(model).at(direction === 'next' ? -1 : 0);
  if (end?.row !== selection.row || end.column !== selection.column) {
    return { model, selection: moveTableSelection(selection, model, direction) };
  }
  const next = direction === 'next' ? insertTableRow(model, model.rows - 1, EMPTY_ROW) : model;
  return next.rows > model.rows ? { model: next, selection: { row: model.rows, column: 0 } } : null;
}

function withSelection(model: TableModel | null, selection: unknown) {
  return model && { model, selection };
}

function insertRow(
  model: TableModel,
  reference: number,
  { position = 'after', trackSizing = 'copy' }: InsertOptions = {},
): TableModel {
  const beside = Math.min(Math.max(Math.trunc(reference), 0), model.rows - 1);
  const index = position === 'before' ? beside : beside + 1;
  const heights: Readonly<Record<string, number | undefined>> = {
    copy: model.rowHeights[beside],
    smallest: Math.min(...model.rowHeights),
  };
  const height = heights[trackSizing] ?? 1;
  return {
    ...model,
    rows: model.rows + 1,
    rowHeights: model.rowHeights.toSpliced(index, 0, height),
    cells: model.cells.toSpliced(
      index * model.columns,
      0,
      ...Array.from({ length: model.columns }, (_, column) => {
        return emptyCellLike(model.cells[cellIndex(model, beside, column)]);
      }),
    ),
    merges: model.merges.map((merge) => {
      if (merge.row >= index) return { ...merge, row: merge.row + 1 };
      return merge.row + merge.rowSpan > index ? { ...merge, rowSpan: merge.rowSpan + 1 } : merge;
    }),
  };
}

/**
 * Without the borders of its neighbor, a new cell in a table from a presentation would get the default grid. Without its
 * font size, the text would be tiny in a table that was enlarged.
 */
function emptyCellLike(neighbor: TableCell | null | undefined): TableCell | null {
  if (!neighbor || (!neighbor.borders && neighbor.fontSize === EMPTY_CELL.fontSize)) return null;
  return { ...EMPTY_CELL, fontSize: neighbor.fontSize, ...(neighbor.borders && { borders: neighbor.borders }) };
}

/**
 * Deletes rows, but never all of them. If the first row of a merged cell is deleted, its text moves to the next row.
 */
function deleteRows(model: TableModel, first: number, last: number): TableModel | null {
  const count = last - first + 1;
  if (count >= model.rows) return null;
  const cells = [...model.cells];
  const merges = model.merges.flatMap((merge): TableMerge[] => {
    const end = merge.row + merge.rowSpan - 1;
    const lost = Math.max(0, Math.min(end, last) - Math.max(merge.row, first) + 1);
    if (lost === merge.rowSpan) return [];
    if (lost && merge.row >= first) {
      cells[cellIndex(model, last + 1, merge.column)] = model.cells[cellIndex(model, merge.row, merge.column)] ?? null;
    }
    const row = merge.row > last ? merge.row - count : Math.min(merge.row, first);
    return [{ ...merge, row, rowSpan: merge.rowSpan - lost }];
  });
  return {
    ...model,
    rows: model.rows - count,
    rowHeights: model.rowHeights.toSpliced(first, count),
    cells: cells.toSpliced(first * model.columns, count * model.columns),
    merges,
  };
}

/** Joins the texts of all cells with line breaks. */
function mergeCells(model: TableModel, selection: TableRect): TableModel | null {
  const { row, column, endRow, endColumn } = selection;
  const merge = { row, column, rowSpan: endRow - row + 1, columnSpan: endColumn - column + 1 };
  const inside = visibleTableCells(model).filter((cell) => contains(selection, rectOf(cell)));
  if (inside.length < 2) return null;
  const text = inside.flatMap(({ cell }) => cell.text || []).join('\n');
  const cells = [...model.cells];
  for (const cell of inside) cells[cellIndex(model, cell.row, cell.column)] = null;
  cells[cellIndex(model, row, column)] = { ...(inside[0]?.cell ?? EMPTY_CELL), text };
  const merges = [...model.merges.filter((other) => !contains(selection, rectOf(other))), merge];
  return { ...model, cells, merges };
}

function changeCells(model: TableModel, selection: TableRect, change: Partial<TableCell>): TableModel {
  const cells = [...model.cells];
  for (const { row, column, cell } of visibleTableCells(model)) {
    if (!contains(selection, { row, column, endRow: row, endColumn: column })) continue;
    const textRuns = textRunsAfterChange(cell, change);
    cells[cellIndex(model, row, column)] = normalizeCell({ ...cell, ...change, textRuns });
  }
  return { ...model, cells };
}

/**
 * Pastes the cells, starting at the selected one. Merged cells in the target area are split, because every pasted cell
 * needs its own place.
 */
function pasteCells(
  model: TableModel,
  selection: TableSelection,
  { cells: block, merges: pasted = [] }: TableBlock,
): { model: TableModel; selection: unknown } | null {
  const { row, column } = pasteStart(model, selection);
  const size = { rows: block.length, columns: Math.max(0, ...block.map((line) => line.length)) };
  if (!size.rows || !size.columns) return null;
  const grown = growTableForPaste(model, { row, column }, size);
  const target = {
    row,
    column,
    endRow: Math.min(row + size.rows, grown.rows) - 1,
    endColumn: Math.min(column + size.columns, grown.columns) - 1,
  };
  const isSingle = size.rows === 1 && size.columns === 1;
  const cells = [...grown.cells];
  for (const [down, line] of block.entries()) {
    for (const [across, cell] of line.entries()) {
      if (row + down > target.endRow || column + across > target.endColumn) continue;
      const index = cellIndex(grown, row + down, column + across);
      const before = cells[index] ?? EMPTY_CELL;
      cells[index] = normalizeCell({ ...before, textRuns: textRunsAfterChange(before, cell), ...cell });
    }
  }
  const kept = isSingle ? grown.merges : grown.merges.filter((merge) => !overlaps(rectOf(merge), target));
  const merges = [
    ...kept,
    ...pasted.map((merge) => ({
      row: row + merge.row,
      column: column + merge.column,
      rowSpan: Math.min(merge.rowSpan, grown.rows - row - merge.row),
      columnSpan: Math.min(merge.columnSpan, grown.columns - column - merge.column),
    })),
  ];
  return { model: { ...grown, cells, merges }, selection: { ...target, mode: 'cell' } };
}

/** Swaps rows and columns. */
function transposed({ rows, columns, rowHeights, columnWidths, cells, merges }: TableModel): TableModel {
  return {
    rows: columns,
    columns: rows,
    rowHeights: columnWidths,
    columnWidths: rowHeights,
    cells: Array.from({ length: cells.length }, (_, index) => {
      const [row, column] = [index % rows, Math.floor(index / rows)];
      return cells[row * columns + column] ?? null;
    }),
    merges: merges.map(({ row, column, rowSpan, columnSpan }) => ({
      row: column,
      column: row,
      rowSpan: columnSpan,
      columnSpan: rowSpan,
    })),
  };
}

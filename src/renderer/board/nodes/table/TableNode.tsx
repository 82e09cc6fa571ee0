import { useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { Rect } from '../../../../shared/board/geometry/rects.ts';
import type { Point } from '../../../../shared/board/model.ts';
import { isRowAwaited, type TableCommand } from '../../../../shared/board/table/tableCommands.ts';
import {
  contains,
  EMPTY_CELL,
  rectOf,
  type TableModel,
  type TableRect,
  visibleTableCells,
} from '../../../../shared/board/table/tableModel.ts';
import { useCanvas, useCanvasState } from '../../canvas/CanvasContext.ts';
import { type Brush, drawText } from '../../canvas/far/brush.ts';
import type { SceneItem } from '../../canvas/scene.ts';
import { isLocked } from '../../canvas/selection.ts';
import { readableTextColorOn } from '../colors.ts';
import type { NodeView, NodeViewProps } from '../nodeView.ts';
import { changeTable, fitRowsAfterBorderDrag } from './boardTables.ts';
import { type Caret, CellEditor } from './CellEditor.tsx';
import type { DrawnCell } from './CellView.tsx';
import { createFitTest } from './fitTest.ts';
import { TableHandles } from './TableHandles.tsx';
import styles from './TableNode.module.css';
import { TableRow } from './TableRow.tsx';
import { edgesOf } from './tableEdges.ts';
import { tableOfNode } from './tableOfNode.ts';

function TableNode({ node, size }: NodeViewProps) {
  const { t } = useTranslation('canvas');
  const canvas = useCanvas();
  const chosen = useCanvasState((state) => (state.cells?.nodeId === node.id ? state.cells : null));
  const cells = chosen?.selection ?? null;
  const isAlone = useCanvasState(({ selection }) => selection.nodes.size === 1 && selection.nodes.has(node.id));
  // The selected cells belong to the newest table. React Flow passes it on later, so another cell would be edited meanwhile.
  const newest = useCanvasState(({ scene }) => scene.byId.get(node.id)?.node) ?? node;
  const caret = useRef<Caret>(null);
  const table = tableOfNode(newest);
  if (!table) return <div className={styles.newer}>{t('table.newer')}</div>;
  const change = (command: TableCommand) => changeTable(canvas, node.id, command);
  // The field for the next letter is already in the place of the new row, because another focus change would interrupt the
  // composition of Hangul.
  const needsRow = cells !== null && isRowAwaited(table, cells);
  const writeInNewRow = (command: TableCommand) =>
    command.action === 'change-cells' &&
    change({ action: 'insert-row' }) &&
    change({ action: 'edit' }) &&
    change(command);
  const fits = createFitTest(table, size);
  const drawn = visibleTableCells(table).map((visible): DrawnCell => {
    const isSelected = cells !== null && contains(cells, rectOf(visible));
    const isFirst = isSelected && contains(rectOf(visible), { ...cells, endRow: cells.row, endColumn: cells.column });
    const hasEditor = isFirst && canvas.isEditable() && !needsRow;
    const isWriting = hasEditor && cells.mode === 'editing';
    return { ...visible, isSelected, hasEditor, isWriting, isClipped: !isWriting && !fits(visible) };
  });
  if (needsRow) drawn.push({ ...AWAITED_CELL, row: table.rows, column: cells.column });
  const edited = drawn.find(({ hasEditor }) => hasEditor);
  return (
    <div className={styles.table} style={tracksOf(table)}>
      {[...Map.groupBy(drawn, ({ row }) => row)].map(([row, inRow]) => (
        <TableRow
          key={row}
          cells={inRow}
          editor={
            edited?.row === row &&
            cells && (
              <CellEditor
                text={edited.cell.text}
                isWaiting={!edited.isWriting}
                isInLastRow={edited.row + edited.rowSpan >= table.rows}
                selection={cells}
                isMoved={chosen?.isMoved === true}
                caret={caret}
                onChange={needsRow ? writeInNewRow : change}
              />
            )
          }
        />
      ))}
      {isAlone && !isLocked(node) && canvas.isEditable() && (
        <TableHandles
          table={table}
          size={size}
          onChange={change}
          onAdd={(axis) => {
            canvas.selectCells(node.id, { row: table.rows - 1, column: table.columns - 1 });
            change({ action: `insert-${axis}` });
          }}
          onSettle={(border) => fitRowsAfterBorderDrag(canvas, node.id, border)}
          onPress={(event) => {
            const item = canvas.state.getState().scene.byId.get(node.id);
            const point = canvas.viewport.toBoard({ x: event.clientX, y: event.clientY });
            if (item) tableView.press?.(canvas, item, point, event);
          }}
        />
      )}
    </div>
  );
}

const AWAITED_CELL = {
  rowSpan: 1,
  columnSpan: 1,
  cell: EMPTY_CELL,
  isSelected: false,
  hasEditor: true,
  isWriting: false,
  isClipped: false,
  isAwaited: true,
};

function tracksOf({ columnWidths, rowHeights }: TableModel) {
  // Multiplied by 1000 because `fr` values with a sum below 1 don't fill the whole table.
  const tracks = (sizes: readonly number[]) => sizes.map((size) => `minmax(0, ${size * 1000}fr)`).join(' ');
  return { gridTemplateColumns: tracks(columnWidths), gridTemplateRows: tracks(rowHeights) };
}

function paint(brush: Brush, item: SceneItem): void {
  const { surface, colors, scale } = brush;
  const { x, y, width, height } = item;
  surface.fillStyle = colors.canvas;
  surface.fillRect(x, y, width, height);
  const table = tableOfNode(item.node);
  if (!table) return;
  const columns = edgesOf(table.columnWidths, width);
  const rows = edgesOf(table.rowHeights, height);
  surface.strokeStyle = colors.faint;
  surface.lineWidth = Math.max(1, 0.6 / scale);
  for (const { row, column, rowSpan, columnSpan, cell } of visibleTableCells(table)) {
    const [left, top] = [columns[column] ?? 0, rows[row] ?? 0];
    const rect = {
      x: x + left,
      y: y + top,
      width: (columns[column + columnSpan] ?? width) - left,
      height: (rows[row + rowSpan] ?? height) - top,
    };
    if (cell.backgroundColor) {
      surface.fillStyle = cell.backgroundColor;
      surface.fillRect(rect.x, rect.y, rect.width, rect.height);
    }
    surface.strokeRect(rect.x, rect.y, rect.width, rect.height);
    const words = { x: rect.x + 8, y: rect.y, width: Math.max(1, rect.width - 16), height: rect.height };
    const { text, fontSize, fontWeight: weight } = cell;
    const color = cell.textColor || readableTextColorOn(cell.backgroundColor) || colors.ink;
    drawText(brush, { text, fontSize, weight, color, align: cell.textAlign as 'left', centered: true }, words);
  }
}

export const tableView: NodeView = {
  View: TableNode,
  paint,
  /** A click on the selected table selects a cell. With Shift it extends the selection. */
  press(canvas, item, point, { shiftKey }) {
    const table = tableOfNode(item.node);
    if (!table || isLocked(item.node)) return false;
    const cell = cellAt(table, item, point);
    const before = canvas.state.getState().cells?.selection;
    canvas.selectCells(item.id, shiftKey && before ? rectBetween(before, cell) : cell);
    return true;
  },
  /**
   * The menu applies to the selected cells, or to the cell under the pointer if that is not one of them. It also ends the
   * editing of a cell, and a paste then replaces the text of that cell.
   */
  pressForMenu(canvas, item, point) {
    const table = tableOfNode(item.node);
    const before = canvas.state.getState().cells?.selection;
    const cell = table && cellAt(table, item, point);
    if (before && cell && (before.mode !== 'cell' || !contains(before, cell))) canvas.selectCells(item.id, cell);
  },
  /** While cells are selected, a drag selects others, as in a spreadsheet. `TableHandles` has a button that moves the table. */
  drag(canvas, item, start) {
    const table = tableOfNode(item.node);
    const before = canvas.state.getState().cells?.selection;
    if (!table || !before || isLocked(item.node)) return null;
    const first = cellAt(table, item, start);
    return {
      move: (point) => canvas.selectCells(item.id, rectBetween(first, cellAt(table, item, point))),
      end: () => {},
      cancel: () => canvas.selectCells(item.id, before),
    };
  },
  open: (canvas, { id }) => void changeTable(canvas, id, { action: 'edit' }),
};

function cellAt(table: TableModel, { x, y, width, height }: Rect, point: Point): TableRect {
  const trackAt = (sizes: readonly number[], length: number, at: number) =>
    Math.max(
      0,
      edgesOf(sizes, length).findLastIndex((edge, index) => index < sizes.length && edge <= at),
    );
  const column = trackAt(table.columnWidths, width, point.x - x);
  const row = trackAt(table.rowHeights, height, point.y - y);
  return { row, column, endRow: row, endColumn: column };
}

function rectBetween(first: TableRect, second: TableRect): TableRect {
  return {
    row: Math.min(first.row, second.row),
    column: Math.min(first.column, second.column),
    endRow: Math.max(first.endRow, second.endRow),
    endColumn: Math.max(first.endColumn, second.endColumn),
  };
}

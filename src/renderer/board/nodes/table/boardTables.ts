/** Reads tables on the board and applies commands to them. */

import { isSameValue } from '../../../../shared/board/content/plainValues.ts';
import { expandRect } from '../../../../shared/board/geometry/rects.ts';
import type { PlainRecord, Size } from '../../../../shared/board/model.ts';
import { applyTableCommand, type TableCommand } from '../../../../shared/board/table/tableCommands.ts';
import { MAX_TABLE_ROWS, type TableModel, type TableSelection } from '../../../../shared/board/table/tableModel.ts';
import { tablePart } from '../../../../shared/board/table/tableTransfer.ts';
import type { BoardCanvasCore } from '../../canvas/canvas.ts';
import { showBoardNotice } from '../../canvas/notices.ts';
import { isLocked } from '../../canvas/selection.ts';
import { REVEAL_MARGIN } from '../../canvas/viewportControl.ts';
import { fitRows } from './fitRows.ts';
import { edgesOf } from './tableEdges.ts';
import { tableOfNode } from './tableOfNode.ts';

/** Increases when the user opens a cell or releases a dragged border, so that the next change is a new undo step. */
let stepCount = 0;

/**
 * Applies a command. When a column is resized, or rows or columns are added or deleted, the node is resized so that the
 * others keep their size.
 */
export function changeTable(canvas: BoardCanvasCore, nodeId: string, command: TableCommand): boolean {
  const { scene, cells } = canvas.state.getState();
  const item = scene.byId.get(nodeId);
  const table = item && tableOfNode(item.node);
  if (!table || isLocked(item.node) || !canvas.isEditable()) return false;
  const next = applyTableCommand(table, cells?.nodeId === nodeId ? cells.selection : null, command);
  if (!next) {
    // These fail only if there can't be another row. The cell stays open, so that the next text doesn't replace the last one.
    if (['insert-row', 'append', 'enter', 'next'].includes(command.action)) {
      showBoardNotice('canvas:notices.tableFull', { type: 'warning' }, { rows: MAX_TABLE_ROWS });
    }
    return false;
  }
  if (command.action === 'edit' && cells?.selection.mode !== 'editing') stepCount += 1;
  // Commands that only move the selection don't change the board.
  if (!isSameValue(next.model, table)) {
    const style = command.action === 'resize-row' ? null : grownSize(item, table, next.model);
    const set: PlainRecord = { data: { table: next.model }, ...(style && { style: { ...style } }) };
    const merge = mergeKeyOf(nodeId, next.selection, command);
    canvas.edit([{ type: 'nodes.patch', patches: [{ id: nodeId, set }] }], { merge });
    const written = next.selection.mode === 'editing' ? next.selection : undefined;
    if (!isBorderMove(command)) fitRows(canvas, nodeId, merge, written);
  }
  if (!isBorderMove(command)) canvas.selectCells(nodeId, next.selection);
  const isWritten = command.action === 'change-cells' && 'text' in command.payload;
  const isMoved = cells?.selection.row !== next.selection.row || cells.selection.column !== next.selection.column;
  if (isWritten || isMoved) revealSelectedCell(canvas, nodeId, { isWritten });
  return true;
}

/** Scrolls the board if the cell is outside the window. Otherwise, users couldn't see what they type into new rows. */
function revealSelectedCell(canvas: BoardCanvasCore, nodeId: string, { isWritten }: { isWritten: boolean }): void {
  const { scene, cells } = canvas.state.getState();
  const item = scene.byId.get(nodeId);
  const table = item && tableOfNode(item.node);
  if (!table || cells?.nodeId !== nodeId) return;
  const { row, column } = cells.selection;
  const [rows, columns] = [edgesOf(table.rowHeights, item.height), edgesOf(table.columnWidths, item.width)];
  const [top = 0, bottom = top] = rows.slice(row);
  const [left = 0, right = left] = columns.slice(column);
  const area = { x: item.x + left, y: item.y + top, width: right - left, height: bottom - top };
  const room = expandRect(canvas.viewport.visible(), -REVEAL_MARGIN / canvas.viewport.get().zoom);
  // Don't scroll in a direction in which the cell doesn't fit. Otherwise, each letter would scroll back to the start of a long
  // text, away from the caret.
  if (isWritten && area.width > room.width) Object.assign(area, { x: room.x + room.width / 2, width: 0 });
  if (isWritten && area.height > room.height) Object.assign(area, { y: room.y + room.height / 2, height: 0 });
  canvas.viewport.reveal(area);
}

/**
 * Grows rows to their text after a border was dragged. During the drag this would push the border away from the
 * pointer.
 */
export function fitRowsAfterBorderDrag(canvas: BoardCanvasCore, nodeId: string, command: BorderMove): void {
  fitRows(canvas, nodeId, mergeKeyOf(nodeId, null, command));
  stepCount += 1;
}

export type BorderMove = Extract<TableCommand, { action: 'resize-row' | 'resize-column' }>;

function isBorderMove(command: TableCommand): command is BorderMove {
  return command.action === 'resize-row' || command.action === 'resize-column';
}

/** Returns a merge key, so that typing in one cell or dragging one border is a single undo step. */
function mergeKeyOf(nodeId: string, selection: TableSelection | null, command: TableCommand): string {
  if (isBorderMove(command)) return [stepCount, nodeId, command.action, command.payload.border].join(':');
  if (command.action !== 'change-cells') return crypto.randomUUID();
  return [stepCount, nodeId, selection?.row, selection?.column, ...Object.keys(command.payload)].join(':');
}

/** Returns the selected cells for a copy, or null if there are none or a cell is being edited. */
export function selectedTableCells(canvas: BoardCanvasCore): TableModel | null {
  const { scene, cells } = canvas.state.getState();
  const item = cells && scene.byId.get(cells.nodeId);
  const table = item && tableOfNode(item.node);
  return table && cells.selection.mode !== 'editing' ? tablePart(table, cells.selection) : null;
}

function grownSize({ width, height }: Size, before: TableModel, after: TableModel): Size | null {
  const growth = (was: readonly number[], is: readonly number[]) => sumOf(is) / sumOf(was);
  const [wider, higher] = [
    growth(before.columnWidths, after.columnWidths),
    growth(before.rowHeights, after.rowHeights),
  ];
  return wider === 1 && higher === 1 ? null : { width: width * wider, height: Math.round(height * higher) };
}

function sumOf(sizes: readonly number[]): number {
  return sizes.reduce((sum, size) => sum + size, 0);
}

/** Tables on the board: their model, and the commands that change them. */
import type { PlainRecord, Size } from '../../../../shared/board/model.ts';
import { isSameValue } from '../../../../shared/board/plainValues.ts';
import { applyTableCommand, type TableCommand } from '../../../../shared/board/table/tableCommands.ts';
import type { TableModel } from '../../../../shared/board/table/tableModel.ts';
import type { BoardCanvasCore } from '../../canvas/canvas.ts';
import { tableOfNode } from './tableOfNode.ts';

/** Typing and dragging are one step of undo. */
const CONTINUOUS: ReadonlySet<string> = new Set(['change-cells', 'resize-row', 'resize-column']);

/** The node grows with its rows and columns, so that the others keep their sizes. */
export function changeTable(canvas: BoardCanvasCore, nodeId: string, command: TableCommand): boolean {
  const { scene, cells } = canvas.state.getState();
  const item = scene.byId.get(nodeId);
  const table = item && tableOfNode(item.node);
  if (!table || item.node.data.locked === true || !canvas.isEditable()) return false;
  const next = applyTableCommand(table, cells?.nodeId === nodeId ? cells.selection : null, command);
  if (!next) return false;
  canvas.selectCells(nodeId, next.selection);
  // Walking over the cells changes nothing on the board.
  if (isSameValue(next.model, table)) return true;
  const style = grownSize(item, table, next.model);
  const set: PlainRecord = { data: { table: next.model }, ...(style && { style: { ...style } }) };
  const undo = CONTINUOUS.has(command.action) ? { merge: `${command.action}:${nodeId}` } : undefined;
  canvas.edit([{ type: 'nodes.patch', patches: [{ id: nodeId, set }] }], undo);
  canvas.selectCells(nodeId, next.selection);
  return true;
}

function grownSize({ width, height }: Size, before: TableModel, after: TableModel): Size | null {
  if (before.rows === after.rows && before.columns === after.columns) return null;
  const growth = (was: readonly number[], is: readonly number[]) => sumOf(is) / sumOf(was);
  return {
    width: Math.round(width * growth(before.columnWidths, after.columnWidths)),
    height: Math.round(height * growth(before.rowHeights, after.rowHeights)),
  };
}

function sumOf(sizes: readonly number[]): number {
  return sizes.reduce((sum, size) => sum + size, 0);
}

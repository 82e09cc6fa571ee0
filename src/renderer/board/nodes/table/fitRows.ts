/** Grows rows until their text fits. Rows never shrink automatically, because users may have set their height. */
import { isSameValue } from '../../../../shared/board/content/plainValues.ts';
import {
  contains,
  rectOf,
  type TableRect,
  type VisibleTableCell,
  visibleTableCells,
} from '../../../../shared/board/table/tableModel.ts';
import type { BoardCanvasCore } from '../../canvas/canvas.ts';
import { whenNodeRendered } from '../nodeElement.ts';
import { edgesOf } from './tableEdges.ts';
import { tableOfNode } from './tableOfNode.ts';

/** The vertical padding and border of a cell, as in the style sheet. */
const heightAround = (fontSize: number) => Math.min(8, fontSize * 0.572) + 1;

/**
 * Grows the rows when the latest change is rendered, within the undo step `merge`. With null, the change has no undo step. If
 * a cell is being edited, only that cell is measured.
 */
export function fitRows(canvas: BoardCanvasCore, nodeId: string, merge: string | null, written?: TableRect): void {
  whenNodeRendered(nodeId, (element) => {
    const item = canvas.state.getState().scene.byId.get(nodeId);
    const table = item && tableOfNode(item.node);
    if (!table || !canvas.isEditable()) return;
    const edges = edgesOf(table.rowHeights, item.height);
    const heights = table.rowHeights.map((_, row) => (edges[row + 1] ?? 0) - (edges[row] ?? 0));
    const needed = textHeights(element, written);
    const measured = visibleTableCells(table).filter((cell) => !written || contains(written, rectOf(cell)));
    const grown = grownHeights(measured, heights, ({ row, column, cell }) => {
      const height = needed.get(`${row}:${column}`);
      return height ? height + heightAround(cell.fontSize) : 0;
    });
    const height = Math.ceil(grown.reduce((sum, one) => sum + one, 0));
    if (height <= item.height + 1) return;
    const scale = table.rowHeights.reduce((sum, one) => sum + one, 0) / item.height;
    // Change only the rows that grow. Rounding would change the others, and a merge would take that for an edit.
    const rowHeights = table.rowHeights.map((one, row) => {
      const [before, after] = [heights[row] ?? 0, grown[row] ?? 0];
      return after > before ? after * scale : one;
    });
    const style = { width: item.width, height };
    const patches = [{ id: nodeId, set: { style, data: { table: { ...table, rowHeights } } } }];
    canvas.edit([{ type: 'nodes.patch', patches }], merge === null ? 'none' : { merge });
  });
}

/**
 * Fits tables again after undo and redo. Others may have written in the same row, or in a column that becomes narrower again.
 */
export function refitTablesAfterUndo(canvas: BoardCanvasCore): () => void {
  return canvas.state.subscribe(({ scene }, before) => {
    if (scene === before.scene || !canvas.board.isUndoOrRedo()) return;
    for (const { id, node } of scene.items) {
      const earlier = before.scene.byId.get(id)?.node;
      const isChanged = earlier && earlier !== node && !isSameValue(earlier.data.table, node.data.table);
      if (isChanged) fitRows(canvas, id, null);
    }
  });
}

function grownHeights(
  cells: readonly VisibleTableCell[],
  heights: readonly number[],
  needed: (cell: VisibleTableCell) => number,
): number[] {
  const grown = [...heights];
  for (const cell of cells) {
    const { row, rowSpan } = cell;
    const room = grown.slice(row, row + rowSpan).reduce((sum, height) => sum + height, 0);
    const last = row + rowSpan - 1;
    grown[last] = (grown[last] ?? 0) + Math.max(0, needed(cell) - room);
  }
  return grown;
}

function textHeights(element: Element, only?: TableRect): Map<string | undefined, number> {
  const cells = only ? `[data-cell="${only.row}:${only.column}"]` : '[data-cell]';
  const texts = element.querySelectorAll<HTMLElement>(`${cells} :is(span, textarea:not([data-waiting]))`);
  return new Map([...texts].map((text) => [text.closest<HTMLElement>('[data-cell]')?.dataset.cell, text.offsetHeight]));
}

/** Toggles bold and italic for the selected cells, or for the whole text of the selected nodes. */
import { cellIndex, EMPTY_CELL } from '../../../shared/board/table/tableModel.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { selectedItems } from '../canvas/selection.ts';
import { changeTable } from '../nodes/table/boardTables.ts';
import { tableOfNode } from '../nodes/table/tableOfNode.ts';
import { textStyleOf } from '../text/textStyle.ts';
import { changeTextStyle } from './selectionEdits.ts';

/**
 * Decides whether a text counts as bold or italic and computes the properties that switch this on
 * or off. Toggling reads the style of the first selected item, or of one selected cell if that
 * item is a table, and picks the opposite. The result goes to the selected cells in one case and
 * to the selected nodes in the other.
 */
export type TextLook = keyof typeof LOOKS;

interface Style {
  fontWeight: number;
  fontStyle: string;
}

const LOOKS = {
  bold: {
    // Weights from 600 count as bold, so toggling 600 gives 400, while toggling 500 gives 700.
    isOn: ({ fontWeight }: Style) => fontWeight >= 600,
    on: { fontWeight: 700 },
    off: { fontWeight: 400 },
  },
  italic: {
    isOn: ({ fontStyle }: Style) => fontStyle === 'italic',
    on: { fontStyle: 'italic' },
    off: { fontStyle: 'normal' },
  },
} as const;

export function hasTextLook(style: Style, look: TextLook): boolean {
  return LOOKS[look].isOn(style);
}

/** The first selected item decides whether the style is switched on or off for all of them. */
export function toggleTextLook(canvas: BoardCanvasCore, look: TextLook): void {
  const { scene, selection, cells } = canvas.state.getState();
  const [first] = selectedItems(scene, selection);
  if (!first) return;
  const table = cells && tableOfNode(first.node);
  // A position without a stored cell is read as the empty cell, so it can be styled, too.
  const cell = table && (table.cells[cellIndex(table, cells.selection.row, cells.selection.column)] ?? EMPTY_CELL);
  const payload = LOOKS[look][hasTextLook(cell ?? textStyleOf(first.node), look) ? 'off' : 'on'];
  // A cell is found only if cells are selected and the first item is a table. Otherwise the node's
  // text style changes.
  if (cell) changeTable(canvas, first.id, { action: 'change-cells', payload });
  else changeTextStyle(canvas, payload);
}

/**
 * Every item must qualify: a table needs selected cells, a frame never does, and other nodes need
 * editable text. An empty list gives true.
 */
export function supportsTextLook(canvas: BoardCanvasCore, items: readonly SceneItem[]): boolean {
  const isCellChosen = canvas.state.getState().cells !== null;
  return items.every(({ node }) =>
    node.type === 'tableNode'
      ? isCellChosen
      : node.type !== 'frameNode' && canvas.features.viewOf(node).hasEditableText?.(node) === true,
  );
}

/**
 * The menus of rows and columns belong to the cell under the pointer. On its way to them, the pointer crosses merged cells,
 * for example the name of a room that spans three rows, or the title above all columns. "Delete row" would then delete
 * three rows, and "Delete column" nothing. If the cursor is in one of these rows or columns, the command applies to it.
 */
import { createExtension } from '@blocknote/core';
import { TableHandlesExtension } from '@blocknote/core/extensions';
import type { Command, EditorState } from 'prosemirror-state';
import {
  addColumnAfter,
  addColumnBefore,
  CellSelection,
  deleteColumn,
  selectedRect,
  selectionCell,
} from 'prosemirror-tables';
import { addRowAbove, addRowBelow, deleteRows } from './rowCommands.ts';
import { selectedCellRect } from './tableCommands.ts';

const ROW_COMMANDS = { delete: deleteRows, above: addRowAbove, below: addRowBelow };
const COLUMN_COMMANDS = { delete: deleteColumn, left: addColumnBefore, right: addColumnAfter };

export const mergedLines = createExtension(({ editor }) => ({
  key: 'mergedLines',
  mount() {
    const handles = editor.getExtension(TableHandlesExtension);
    if (!handles) return;
    const runOn = (isRow: boolean, command: Command) =>
      editor.exec((state, dispatch) => {
        const { rowIndex: row, colIndex: col } = handles.store.state ?? {};
        if (row === undefined || col === undefined) return false;
        const hovered = handles.setCellSelection(state, { row, col });
        return command(isCursorInside(state, hovered, isRow) ? withSelectedCell(state) : hovered, dispatch);
      });
    Object.assign(handles, {
      removeRowOrColumn: (_index: number, direction: 'row' | 'column') =>
        direction === 'row' ? runOn(true, ROW_COMMANDS.delete) : runOn(false, COLUMN_COMMANDS.delete),
      addRowOrColumn: (_index: number, { side }: { side: 'above' | 'below' | 'left' | 'right' }) =>
        side === 'above' || side === 'below' ? runOn(true, ROW_COMMANDS[side]) : runOn(false, COLUMN_COMMANDS[side]),
    });
  },
}));

/** Returns whether the selection is in the rows, or else the columns, of the hovered cell. */
function isCursorInside(state: EditorState, hovered: EditorState, isRow: boolean): boolean {
  const cursor = selectedCellRect(state);
  const area = selectedRect(hovered);
  if (cursor?.tableStart !== area.tableStart) return false;
  return isRow
    ? cursor.top >= area.top && cursor.bottom <= area.bottom
    : cursor.left >= area.left && cursor.right <= area.right;
}

/** The cursor only moves into a new row or column if a cell was selected as a whole, see `keepCursor.ts`. */
function withSelectedCell(state: EditorState): EditorState {
  if (state.selection instanceof CellSelection) return state;
  return state.apply(state.tr.setSelection(new CellSelection(selectionCell(state))));
}

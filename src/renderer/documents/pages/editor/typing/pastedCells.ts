/** Pastes a single copied cell into a table as text, and refuses several ones that would split a merged cell. */
import { createExtension } from '@blocknote/core';
import { Fragment, Slice } from 'prosemirror-model';
import { type EditorState, Plugin, TextSelection, type Transaction } from 'prosemirror-state';
import { CellSelection, isInTable, __pastedCells as readPastedCells, selectedRect } from 'prosemirror-tables';
import { Transform } from 'prosemirror-transform';
import { cutsMergedCell, showMergedCellsInWay } from '../layout/mergedCells.ts';
import type { PageEditorCore } from '../pageSchema.tsx';
import { isSingleCell } from './keepCursor.ts';

export const pasteIntoCells = createExtension(() => ({
  key: 'pasteIntoCells',
  prosemirrorPlugins: [
    new Plugin({
      props: {
        handlePaste({ state, dispatch }, _event, slice) {
          if (!isInTable(state)) return false;
          const { selection, tr: change } = state;
          const copied = readPastedCells(slice);
          const [cell, other] = copied?.rows.flatMap(({ content }) => content) ?? [];
          if (copied && other) return isMergedCellInWay(state, copied);
          if (selection instanceof CellSelection)
            fillCells(change, selection, cell?.content ?? asContentOfCell(slice, selection));
          else if (cell) change.replaceSelection(new Slice(cell.content, 1, 1));
          else return false;
          dispatch(change.scrollIntoView().setMeta('paste', true).setMeta('uiEvent', 'paste'));
          return true;
        },
      },
    }),
  ],
}));

/** The library would insert the rest of a split cell into another row. */
function isMergedCellInWay(state: EditorState, copied: { width: number; height: number }): boolean {
  const { map, ...area } = selectedRect(state);
  if (!(state.selection instanceof CellSelection)) {
    area.bottom = area.top + copied.height;
    area.right = area.left + copied.width;
  }
  if (!cutsMergedCell(map, area)) return false;
  showMergedCellsInWay();
  return true;
}

/** The library would insert new cells, so that merged ones would be split. */
function fillCells(change: Transaction, selection: CellSelection, content: Fragment): void {
  const cells: [start: number, end: number][] = [];
  selection.forEachCell((cell, position) => void cells.push([position + 1, position + cell.nodeSize - 1]));
  // Start at the end, so that the positions of the remaining cells stay valid.
  for (const [start, end] of cells.sort(([first], [second]) => second - first)) change.replaceWith(start, end, content);
}

function asContentOfCell(slice: Slice, { $anchorCell }: CellSelection): Fragment {
  const empty = $anchorCell.nodeAfter?.type.createAndFill();
  return empty ? new Transform(empty).replace(0, empty.content.size, slice).doc.content : Fragment.empty;
}

/** Call it before a paste. The library would split a selected merged cell, and paste the text into each of its rows. */
export function selectTextOfCell(editor: PageEditorCore): void {
  const { selection } = editor.prosemirrorState;
  if (!isSingleCell(selection)) return;
  const { pos, nodeAfter } = selection.$headCell;
  const end = pos + (nodeAfter?.nodeSize ?? 2) - 1;
  editor.transact((change) =>
    change.setSelection(TextSelection.between(change.doc.resolve(pos + 1), change.doc.resolve(end))),
  );
}

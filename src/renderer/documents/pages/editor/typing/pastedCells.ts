/** Pastes a single copied cell into a table as text, and refuses cells that would split a merged one. */
import { createExtension } from '@blocknote/core';
import { Slice } from 'prosemirror-model';
import { Plugin, TextSelection } from 'prosemirror-state';
import { CellSelection, isInTable, __pastedCells as readPastedCells, selectedRect } from 'prosemirror-tables';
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
          const { map, ...area } = selectedRect(state);
          if (!(state.selection instanceof CellSelection)) {
            const copied = readPastedCells(slice);
            if (!copied) return false;
            const [cell, other] = copied.rows.flatMap(({ content }) => content);
            if (cell && !other) {
              const change = state.tr.replaceSelection(new Slice(cell.content, 1, 1));
              dispatch(change.scrollIntoView().setMeta('paste', true).setMeta('uiEvent', 'paste'));
              return true;
            }
            area.bottom = area.top + copied.height;
            area.right = area.left + copied.width;
          }
          // The library would insert the rest of a split cell into another row.
          if (!cutsMergedCell(map, area)) return false;
          showMergedCellsInWay();
          return true;
        },
      },
    }),
  ],
}));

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

/**
 * Deletes a selected text that begins outside of a table and ends in one of its cells, or the other way around. The cells
 * are emptied, and the table keeps its shape. The editor would join the rest of the cell with the text outside.
 */
import { createExtension } from '@blocknote/core';
import { type Node, Slice } from 'prosemirror-model';
import { Plugin, TextSelection, type Transaction } from 'prosemirror-state';
import { cellAround } from 'prosemirror-tables';

/** Typing, cutting and pasting use these methods. */
class TextAcrossCells extends TextSelection {
  override replace(change: Transaction, content = Slice.empty): void {
    deleteText(change, this.from, this.to);
    change.setSelection(TextSelection.create(change.doc, this.from));
    if (content.size > 0) change.replaceSelection(content);
  }

  override replaceWith(change: Transaction, node: Node): void {
    this.replace(change);
    change.selection.replaceWith(change, node);
  }
}

export const textAcrossCells = createExtension(() => ({
  key: 'textAcrossCells',
  prosemirrorPlugins: [
    new Plugin({
      props: {
        handleDOMEvents: {
          // The editor's own commands for these keys delete all nodes between the ends of the selection.
          keydown(view, event) {
            const isDeleting = ['Backspace', 'Delete', 'Enter'].includes(event.key);
            if (!isDeleting || !view.editable || !(view.state.selection instanceof TextAcrossCells)) return false;
            view.dispatch(view.state.tr.deleteSelection().scrollIntoView());
            if (event.key === 'Enter') return false;
            event.preventDefault();
            return true;
          },
        },
      },
      appendTransaction(_changes, _before, { selection, tr, doc }) {
        if (!(selection instanceof TextSelection) || selection instanceof TextAcrossCells) return null;
        const { $anchor, $head } = selection;
        return isInOneCell(doc, $anchor.pos, $head.pos) ? null : tr.setSelection(new TextAcrossCells($anchor, $head));
      },
    }),
  ],
}));

/** Returns true if both places are outside of tables, too. */
function isInOneCell(doc: Node, from: number, to: number): boolean {
  return cellAround(doc.resolve(from))?.pos === cellAround(doc.resolve(to))?.pos;
}

/** Deletes everything between two places in the text. If one of them is in another cell, all cells stay. */
export function deleteText(change: Transaction, from: number, to: number): void {
  if (isInOneCell(change.doc, from, to)) {
    change.delete(from, to);
    return;
  }
  const deleted: [from: number, to: number][] = [];
  change.doc.nodesBetween(from, to, (node, start) => {
    const end = start + node.nodeSize;
    const isWhole = start >= from && end <= to && !node.type.spec.tableRole;
    if (isWhole && !node.isTextblock) deleted.push([start, end]);
    else if (node.isTextblock) deleted.push([Math.max(from, start + 1), Math.min(to, end - 1)]);
    return !isWhole && !node.isTextblock;
  });
  for (const [start, end] of deleted.reverse()) change.delete(start, end);
}

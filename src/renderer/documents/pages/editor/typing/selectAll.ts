/**
 * Lets Ctrl+A select the whole page. The editor only selects from the first to the last text, so that copies would lack
 * an image or estimate at the start or end of the page. On read-only pages, the browser would also select the notices
 * around the text.
 */
import { createExtension } from '@blocknote/core';
import { AllSelection, type Selection, TextSelection } from 'prosemirror-state';
import { isInTable } from 'prosemirror-tables';

/** The selection of the last Ctrl+A in a table cell. */
let selectedCell: Selection | null = null;

export const selectAll = createExtension(({ editor }) => ({
  key: 'selectAll',
  mount({ dom, signal }) {
    const selectReadOnly = (event: KeyboardEvent) => {
      const { code, ctrlKey, metaKey, altKey, shiftKey, target } = event;
      if (code !== 'KeyA' || !(ctrlKey || metaKey) || altKey || shiftKey) return;
      const isElsewhere = target instanceof Element && target.closest('input, textarea, [role="dialog"]');
      // A page that is being exported has a second editor, which is inert.
      if (editor.isEditable || event.defaultPrevented || isElsewhere || dom.closest('[inert]')) return;
      event.preventDefault();
      // The editor only shows its selection if no other element has the focus.
      if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
      getSelection()?.selectAllChildren(dom);
      editor.transact((change) => change.setSelection(new AllSelection(change.doc)));
    };
    document.addEventListener('keydown', selectReadOnly, { signal });
  },
  keyboardShortcuts: {
    'Mod-a'() {
      const { doc, selection } = editor.prosemirrorState;
      const { $from, $to } = selection;
      const isInLine = $from.parent.isTextblock && $from.sameParent($to);
      const isPartOfLine = isInLine && ($from.parentOffset > 0 || $to.nodeAfter !== null);
      const isInCell = isInTable(editor.prosemirrorState);
      // The editor would select the text of the first cell, or of all cells, and the next letters would replace it. Tab
      // selects the text of a cell, too, so only a second Ctrl+A selects the page.
      if (isInCell && isInLine && selection !== selectedCell) {
        editor.transact((change) => change.setSelection(TextSelection.create(change.doc, $from.start(), $from.end())));
        selectedCell = editor.prosemirrorState.selection;
        return true;
      }
      const blocks = doc.firstChild?.children ?? [];
      const startsAndEndsWithText = [blocks[0], blocks.at(-1)].every((block) => block?.firstChild?.isTextblock);
      // The first press selects the line with the cursor.
      if (isPartOfLine || (startsAndEndsWithText && !isInCell)) return false;
      editor.transact((change) => change.setSelection(new AllSelection(change.doc)));
      return true;
    },
  },
}));

/**
 * Lets Ctrl+A select the whole page. The editor only selects from the first to the last text, so that copies would lack
 * an image or estimate at the start or end of the page.
 */
import { createExtension } from '@blocknote/core';
import { AllSelection } from 'prosemirror-state';

export const selectAll = createExtension(({ editor }) => ({
  key: 'selectAll',
  keyboardShortcuts: {
    'Mod-a'() {
      const { doc, selection } = editor.prosemirrorState;
      const { $from, $to } = selection;
      const isPartOfLine =
        $from.parent.isTextblock && $from.sameParent($to) && ($from.parentOffset > 0 || $to.nodeAfter !== null);
      const blocks = doc.firstChild?.children ?? [];
      const startsAndEndsWithText = [blocks[0], blocks.at(-1)].every((block) => block?.firstChild?.isTextblock);
      // The first press selects the line with the cursor.
      if (isPartOfLine || startsAndEndsWithText) return false;
      editor.transact((change) => change.setSelection(new AllSelection(change.doc)));
      return true;
    },
  },
}));

import { createExtension } from '@blocknote/core';
import { needsKey } from '../../../../board/keyboard/isEditableTarget.ts';
import { undoOrRedo } from '../../../../board/keyboard/shortcuts.ts';
import type { PageEditorCore } from '../pageSchema.tsx';
import { undo } from '../undo.ts';

export const undoShortcuts = createExtension(({ editor }) => ({
  key: 'undoShortcuts',
  mount({ signal }) {
    // The focus can be outside of the text, for example on the link that opened the page, when a button changes a table.
    const onKeyDown = (event: KeyboardEvent) => {
      const step = undoOrRedo(event);
      if (!step || event.defaultPrevented || !editor.isEditable || needsKey(event.target, event.key)) return;
      event.preventDefault();
      if (step === 'undo') undo(editor as unknown as PageEditorCore);
      else editor.redo();
    };
    addEventListener('keydown', onKeyDown, { signal });
  },
  keyboardShortcuts: {
    'Mod-z'({ editor }) {
      undo(editor as unknown as PageEditorCore);
      return true;
    },
    // Without this, the editor treats it as Ctrl+Z when there is nothing to redo, and undoes the last edit.
    'Shift-Mod-z'({ editor }) {
      editor.redo();
      return true;
    },
  },
}));

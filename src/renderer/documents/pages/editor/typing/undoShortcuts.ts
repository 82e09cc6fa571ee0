import { createExtension } from '@blocknote/core';
import type { PageEditorCore } from '../pageSchema.tsx';
import { undo } from '../undo.ts';

export const undoShortcuts = createExtension(() => ({
  key: 'undoShortcuts',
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

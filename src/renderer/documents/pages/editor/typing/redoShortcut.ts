import { createExtension } from '@blocknote/core';

/** Without this, the editor treats Ctrl+Shift+Z as Ctrl+Z when there is nothing to redo, and undoes the last edit. */
export const redoShortcut = createExtension(() => ({
  key: 'redoShortcut',
  keyboardShortcuts: {
    'Shift-Mod-z'({ editor }) {
      editor.redo();
      return true;
    },
  },
}));

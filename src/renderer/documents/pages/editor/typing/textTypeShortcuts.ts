/** Changes the type of all selected lines. The editor's own shortcuts only change one of them. */
import { createExtension } from '@blocknote/core';
import type { PageEditorCore } from '../pageSchema.tsx';
import { setTextType, type TextType } from '../ribbon/TextTypeSelect.tsx';

/**
 * Mod stands for Cmd on a Mac and for Ctrl elsewhere. Each entry is passed to setTextType
 * unchanged, so headings need their level here.
 */
const TEXT_TYPES: Readonly<Record<string, TextType>> = {
  'Mod-Alt-0': { type: 'paragraph' },
  'Mod-Alt-1': { type: 'heading', props: { level: 1 } },
  'Mod-Alt-2': { type: 'heading', props: { level: 2 } },
  'Mod-Alt-3': { type: 'heading', props: { level: 3 } },
  'Mod-Alt-q': { type: 'quote' },
  'Mod-Shift-6': { type: 'toggleListItem' },
  'Mod-Shift-7': { type: 'numberedListItem' },
  'Mod-Shift-8': { type: 'bulletListItem' },
  'Mod-Shift-9': { type: 'checkListItem' },
};

/**
 * Runs before the default extension, whose shortcuts would otherwise get the same keys first. Each
 * handler returns the result of setTextType, which tells the editor whether the key was handled.
 */
export const textTypeShortcuts = createExtension(({ editor }) => ({
  key: 'textTypeShortcuts',
  runsBefore: ['default'],
  keyboardShortcuts: Object.fromEntries(
    Object.entries(TEXT_TYPES).map(([keys, textType]) => [
      keys,
      () => setTextType(editor as unknown as PageEditorCore, textType),
    ]),
  ),
}));

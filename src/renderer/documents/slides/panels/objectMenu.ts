/*
 * Builds the context menu from the selection and the edit rights at the moment of the call.
 * Entries that do not apply become false and stay in the arrays. Most entries run the commands of
 * the workspace, but pasting first has to read the clipboard and then uses the same function as
 * the paste event.
 */
import { readCopiedSystemPicture, readSystemClipboard } from '../../../board/clipboard/readTransfer.ts';
import { i18n } from '../../../locales/index.ts';
import type { MenuGroup } from '../../../ui/index.ts';
import type { Workspace } from '../editor/createWorkspace.ts';
import { canEdit, pasteOnSlide } from './useShortcuts.ts';

/** The context menu of the canvas. */
export function objectMenu(workspace: Workspace): MenuGroup[] {
  const { commands, editor } = workspace;
  const t = i18n.getFixedT(null, 'markup');
  const { selection } = editor.store.getState();
  const isEditable = canEdit(workspace);
  // Commands that change the selected objects need edit rights and an unlocked selection. Copying
  // needs only a selection, so it also works for viewers and locked objects.
  const isFree = isEditable && selection !== null && !selection.locked;
  return [
    {
      entries: [
        isFree && { label: t('object.cut'), shortcut: 'Mod+X', run: commands.cut },
        selection !== null && { label: t('object.copy'), shortcut: 'Mod+C', run: commands.copy },
        isEditable && {
          label: t('object.paste'),
          shortcut: 'Mod+V',
          // The clipboard is read only when the entry is chosen. If the result is null,
          // pasteOnSlide does nothing.
          run: () => void readClipboard().then((transfer) => pasteOnSlide(workspace, transfer)),
        },
        isFree && { label: t('object.duplicate'), shortcut: 'Mod+D', run: () => void commands.duplicate() },
      ],
    },
    {
      entries: [
        isFree && { label: t('object.front'), run: () => commands.order('front') },
        isFree && { label: t('object.back'), run: () => commands.order('back') },
        isFree && selection.canGroup && { label: t('object.group_action'), shortcut: 'Mod+G', run: commands.group },
        isFree && selection.canUngroup && { label: t('object.ungroup'), run: commands.ungroup },
        isEditable &&
          selection !== null && {
            label: t(selection.locked ? 'object.unlock' : 'object.lock'),
            // This entry depends on isEditable and not on isFree. Otherwise it would be missing
            // for locked objects, and they could not be unlocked here.
            run: () => commands.setLocked(!selection.locked),
          },
      ],
    },
    {
      entries: [
        { label: t('object.selectAll'), shortcut: 'Mod+A', run: commands.selectAll },
        isFree && { label: t('object.remove'), shortcut: 'Delete', danger: true, run: commands.remove },
      ],
    },
  ];
}

/**
 * Menu commands get no clipboard event from the browser, so read the clipboard directly. Returns null if the browser
 * does not allow that.
 */
function readClipboard(): Promise<DataTransfer | null> {
  // The second reader is tried only after the first one rejects. If both reject, the result is
  // null, so the caller needs no error handling for reading.
  return readSystemClipboard().catch(() => readCopiedSystemPicture().catch(() => null));
}

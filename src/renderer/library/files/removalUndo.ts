/** Restores deleted files with Ctrl+Z or with the notice about them. */
import { isEditingText, isInSidePanel } from '../../board/keyboard/isEditableTarget.ts';
import { matchesShortcut } from '../../board/keyboard/shortcuts.ts';
import { textOf } from '../../locales/index.ts';
import { addToast, dismissToast, isToastShown } from '../../ui/index.ts';
import { workArea } from '../../ui/workArea.ts';

const NOTICE = 'file-library-removed';

export interface Removal {
  count: number;
  /** Resolves to false if the server refused the deletion. */
  done: Promise<boolean>;
  restore: () => void;
}

export interface RemovalUndo {
  /** Call this when the deletion starts, because users press Ctrl+Z before a slow server has answered. */
  add(removal: Removal): Promise<void>;
  /** Returns a function that stops listening. */
  followKey(): () => void;
}

export function createRemovalUndo(): RemovalUndo {
  /** Newest last. Deletions can be undone until the notice disappears. */
  let removals: Removal[] = [];

  function undo(removal: Removal): void {
    // The notice can still be clicked while it fades out, so a double click would restore the files twice.
    if (!removals.includes(removal)) return;
    removals = removals.filter((other) => other !== removal);
    showNotice();
    void removal.done.then((isRemoved) => isRemoved && removal.restore());
  }

  function showNotice(): void {
    const newest = removals.at(-1);
    if (!newest) {
      dismissToast(NOTICE);
      return;
    }
    addToast({
      message: textOf('fileLibrary:removed', { count: newest.count }),
      replaceKey: NOTICE,
      actions: [{ label: textOf('fileLibrary:undo'), onClick: () => undo(newest) }],
      onClose: () => {
        // The notice of a later deletion doesn't end the undo of the earlier ones.
        if (!isToastShown(NOTICE)) removals = removals.slice(removals.indexOf(newest) + 1);
      },
    });
  }

  /** Without this, Ctrl+Z after deleting a file in the panel beside a board would undo the last edit of the board. */
  function press(event: KeyboardEvent): void {
    const isForBoard = workArea.current !== null && !isInSidePanel(event.target);
    const newest = removals.at(-1);
    if (!newest || isForBoard || isEditingText(event.target) || !matchesShortcut(event, 'Mod+Z')) return;
    event.preventDefault();
    event.stopPropagation();
    undo(newest);
  }

  return {
    async add(removal) {
      removals.push(removal);
      const isRemoved = await removal.done;
      if (!removals.includes(removal)) return; // It was undone in the meantime.
      if (!isRemoved) removals = removals.filter((other) => other !== removal);
      showNotice();
    },

    followKey() {
      addEventListener('keydown', press, { capture: true });
      return () => removeEventListener('keydown', press, { capture: true });
    },
  };
}

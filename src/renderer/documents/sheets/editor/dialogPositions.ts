/** Keeps dialogs such as the search inside a window that becomes smaller. */
import { IDialogService } from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';
import { pause } from '../../../../shared/async/pause.ts';

/** The list is not public. */
interface Dialogs {
  _dialogOptions: { id: string }[];
  close: (id: string) => void;
}

export function keepDialogsInWindow(injector: Injector, container: Element): void {
  new ResizeObserver(() => void moveDialogsInside()).observe(container);
  const dialogs = injector.get(IDialogService) as unknown as Dialogs;
  const close = dialogs.close.bind(dialogs);
  // The editor only hides a closed dialog, so it would open again at its old position outside.
  dialogs.close = (id) => {
    dialogs._dialogOptions = dialogs._dialogOptions.filter((dialog) => dialog.id !== id);
    close(id);
  };
}

/** The editor only moves a dialog back into the window while the user drags it. */
async function moveDialogsInside(): Promise<void> {
  for (const title of document.querySelectorAll('[data-drag-handle]')) {
    title.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }));
    // The dialog follows the mouse only after it is drawn again.
    await pause(0);
    document.dispatchEvent(new MouseEvent('mousemove'));
    document.dispatchEvent(new MouseEvent('mouseup'));
  }
}

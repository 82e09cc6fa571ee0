/**
 * Opens dialogs such as the search at their default position. The editor only hides a closed dialog, so in a window that was
 * made smaller meanwhile, it would open outside.
 */
import { IDialogService } from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';

/** The list is not public. */
interface Dialogs {
  _dialogOptions: { id: string }[];
  close: (id: string) => void;
}

export function forgetDialogPositions(injector: Injector): void {
  const dialogs = injector.get(IDialogService) as unknown as Dialogs;
  const close = dialogs.close.bind(dialogs);
  dialogs.close = (id) => {
    dialogs._dialogOptions = dialogs._dialogOptions.filter((dialog) => dialog.id !== id);
    close(id);
  };
}

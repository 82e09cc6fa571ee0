/**
 * Pastes the cells that were copied last, even if the browser hasn't written them to the clipboard yet. While a long list is
 * being copied, the next keys wait and then arrive before that, so the previous content would overwrite the cells.
 */
import { ISheetClipboardService } from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';

export function pastePendingCopy(injector: Injector): void {
  const clipboard = injector.get(ISheetClipboardService);
  const copy = clipboard.copy.bind(clipboard);
  const pasteWithKeys = clipboard.legacyPaste.bind(clipboard);
  let pending = 0;
  clipboard.copy = async (options) => {
    pending += 1;
    try {
      return await copy(options);
    } finally {
      pending -= 1;
    }
  };
  clipboard.legacyPaste = (html, text, files, formulas, target) => {
    const copyId = pending > 0 && clipboard.copyContentCache().getLastCopyId();
    return copyId
      ? clipboard.pasteByCopyId(copyId, undefined, target)
      : pasteWithKeys(html, text, files, formulas, target);
  };
}

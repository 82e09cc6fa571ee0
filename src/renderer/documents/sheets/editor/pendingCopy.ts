/**
 * Pastes the cells that were copied last, even if the browser hasn't written them to the clipboard yet. While a long list is
 * being copied, the next keys wait and then arrive before that, so the previous content would overwrite the cells.
 */
import { ISheetClipboardService, type ISheetRangeLocation } from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';

export function pastePendingCopy(injector: Injector): void {
  const clipboard = injector.get(ISheetClipboardService);
  const copy = clipboard.copy.bind(clipboard);
  const captureTarget = clipboard.capturePasteTarget.bind(clipboard);
  const pasteWithKeys = clipboard.legacyPaste.bind(clipboard);
  /** The copies that weren't in the clipboard yet when the user pasted. */
  const copyIds = new WeakMap<ISheetRangeLocation, string>();
  let pending = 0;
  clipboard.copy = async (options) => {
    pending += 1;
    try {
      return await copy(options);
    } finally {
      pending -= 1;
    }
  };
  // The editor reads the clipboard right after this, and pastes later, when the copy can be complete.
  clipboard.capturePasteTarget = () => {
    const target = captureTarget();
    const copyId = pending > 0 && clipboard.copyContentCache().getLastCopyId();
    if (target && copyId) copyIds.set(target, copyId);
    return target;
  };
  clipboard.legacyPaste = (html, text, files, formulas, target = clipboard.capturePasteTarget()) => {
    const copyId = target && copyIds.get(target);
    return copyId
      ? clipboard.pasteByCopyId(copyId, undefined, target)
      : pasteWithKeys(html, text, files, formulas, target);
  };
}

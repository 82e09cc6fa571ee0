/**
 * Keeps the selected cell if the user has moved on since pasting. The editor first reads the clipboard, which takes a
 * while, and then selects the pasted cells. The next text would replace one of them.
 */
import {
  ISheetClipboardService,
  type ISheetRangeLocation,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core';
import { type Injector, Rectangle } from '@univerjs/presets';

/** Returns the command that selects the pasted cells, or null. Not public. */
interface PasteSelection {
  _getSetSelectionOperation(...pasted: unknown[]): object | null;
}

export function keepSelectionAfterPaste(injector: Injector): void {
  const selections = injector.get(SheetsSelectionsService);
  const clipboard = injector.get(ISheetClipboardService);
  /** Where the user has pasted. */
  let target: ISheetRangeLocation | null = null;

  const paste = clipboard.legacyPaste.bind(clipboard);
  clipboard.legacyPaste = async (html, text, files, formulas, location) => {
    target = location ?? null;
    try {
      return await paste(html, text, files, formulas, location);
    } finally {
      target = null;
    }
  };

  const service = clipboard as unknown as PasteSelection;
  const selectPasted = service._getSetSelectionOperation.bind(clipboard);
  service._getSetSelectionOperation = (...pasted) => {
    const selected = selections.getCurrentLastSelection()?.range;
    const hasMoved = target && selected && !Rectangle.equals(selected, target.range);
    return hasMoved ? null : selectPasted(...pasted);
  };
}

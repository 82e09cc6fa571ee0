/**
 * Lets the menu paste in the same way as Ctrl+V. Otherwise, the browser removes the formats of Excel, so that the text "1/2"
 * becomes a date.
 */
import {
  FORMULA_CLIPBOARD_MIME_TYPE,
  IClipboardInterfaceService,
  ISheetClipboardService,
  PREDEFINED_HOOK_NAME,
} from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';
import { readUnchangedItems } from '../../../board/clipboard/readTransfer.ts';

export function pasteWithMenuAsWithKeys(injector: Injector): void {
  injector.get(IClipboardInterfaceService).read = readUnchangedItems;
  const clipboard = injector.get(ISheetClipboardService);
  const pastePart = clipboard.paste.bind(clipboard);
  clipboard.paste = async (item, pasteType = PREDEFINED_HOOK_NAME.DEFAULT_PASTE, target) => {
    // Plain text only has values. The editor would write all of its lines into one cell.
    const isPlainValue = pasteType === PREDEFINED_HOOK_NAME.SPECIAL_PASTE_VALUE && !item.types.includes('text/html');
    // Ctrl+V can't paste only the values or only the formats of cells.
    if (pasteType !== PREDEFINED_HOOK_NAME.DEFAULT_PASTE && !isPlainValue) return pastePart(item, pasteType, target);
    const textOf = async (type: string) => (item.types.includes(type) ? (await item.getType(type)).text() : '');
    const images = item.types.filter((type) => type.startsWith('image/'));
    const files = images.map(async (type) => new File([await item.getType(type)], 'clipboard', { type }));
    return clipboard.legacyPaste(
      await textOf('text/html'),
      await textOf('text/plain'),
      await Promise.all(files),
      await textOf(FORMULA_CLIPBOARD_MIME_TYPE),
      target,
    );
  };
}

/** Tells the user that a sheet leaves out pasted images. The editor itself shows no message. */
import { ISheetClipboardService } from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';
import { hasImages } from '../../../board/clipboard/hasImages.ts';

export function reportPastedImages(injector: Injector, onImages: () => void): void {
  const clipboard = injector.get(ISheetClipboardService);
  const paste = clipboard.legacyPaste.bind(clipboard);
  clipboard.legacyPaste = (html, text, files, ...others) => {
    // Spreadsheets also put an image of the copied cells on the clipboard.
    if (html ? hasImages(html) : files?.length) onImages();
    return paste(html, text, files, ...others);
  };
}

/** Tells the user that a sheet leaves out pasted images. The editor itself shows no message. */
import { ISheetClipboardService } from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';
import { embeddedImages, hasLinkedImages } from '../../../board/clipboard/readTransfer.ts';
import { readCopiedFromBoard } from '../../../project/pictures/copiedFromBoard.ts';

export function reportPastedImages(injector: Injector, onImages: () => void): void {
  const clipboard = injector.get(ISheetClipboardService);
  const paste = clipboard.legacyPaste.bind(clipboard);
  clipboard.legacyPaste = (html, text, files, ...others) => {
    // Spreadsheets also put an image of the copied cells on the clipboard.
    if (html ? hasImages(html) : files?.length) onImages();
    return paste(html, text, files, ...others);
  };
}

function hasImages(html: string): boolean {
  if (readCopiedFromBoard(html)?.hasImages || embeddedImages(html).length > 0) return true;
  // Parsing a large table takes a while.
  return /<img/i.test(html) && hasLinkedImages(html);
}

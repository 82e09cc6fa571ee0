// @vitest-environment jsdom
import { ISheetClipboardService, type ISheetRangeLocation } from '@univerjs/preset-sheets-core';
import { Injector } from '@univerjs/presets';
import { expect, test, vi } from 'vitest';
import { pastePendingCopy } from './pendingCopy.ts';

test('pastes copied cells before the browser has written them to the clipboard', async () => {
  const written = Promise.withResolvers<boolean>();
  const pasteByCopyId = vi.fn();
  const legacyPaste = vi.fn();
  const clipboard = {
    copy: () => written.promise,
    copyContentCache: () => ({ getLastCopyId: () => 'copied' }),
    capturePasteTarget: () => ({}),
    pasteByCopyId,
    legacyPaste,
  } as unknown as ISheetClipboardService;
  pastePendingCopy(new Injector([[ISheetClipboardService, { useValue: clipboard }]]));
  const paste = (text: string, target: ISheetRangeLocation | null) =>
    clipboard.legacyPaste(text, undefined, undefined, undefined, target);

  const copying = clipboard.copy();
  const during = clipboard.capturePasteTarget();
  written.resolve(true);
  await copying;
  await paste('previous', during);
  expect(pasteByCopyId.mock.calls).toEqual([['copied', undefined, during]]);

  const after = clipboard.capturePasteTarget();
  await paste('from another program', after);
  expect(legacyPaste.mock.calls).toEqual([['from another program', undefined, undefined, undefined, after]]);
});

// @vitest-environment jsdom
import { ISheetClipboardService } from '@univerjs/preset-sheets-core';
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
    pasteByCopyId,
    legacyPaste,
  } as unknown as ISheetClipboardService;
  pastePendingCopy(new Injector([[ISheetClipboardService, { useValue: clipboard }]]));

  const copying = clipboard.copy();
  await clipboard.legacyPaste('previous');
  expect(pasteByCopyId.mock.calls).toEqual([['copied', undefined, undefined]]);

  written.resolve(true);
  await copying;
  await clipboard.legacyPaste('from another program');
  expect(legacyPaste.mock.calls).toEqual([['from another program', undefined, undefined, undefined, undefined]]);
});

import { IClipboardInterfaceService, ISheetClipboardService, PREDEFINED_HOOK_NAME } from '@univerjs/preset-sheets-core';
import { Injector } from '@univerjs/presets';
import { expect, test, vi } from 'vitest';
import { pasteWithMenuAsWithKeys } from './menuPaste.ts';

test('pastes with the menu as with Ctrl+V, except for only the values or formats of cells', async () => {
  const pastePart = vi.fn();
  const pasteWithKeys = vi.fn();
  const clipboard = { paste: pastePart, legacyPaste: pasteWithKeys } as unknown as ISheetClipboardService;
  pasteWithMenuAsWithKeys(
    new Injector([
      [ISheetClipboardService, { useValue: clipboard }],
      [IClipboardInterfaceService, { useValue: {} as IClipboardInterfaceService }],
    ]),
  );
  const texts: Record<string, string> = { 'text/html': '<td>1/2</td>', 'text/plain': '1/2' };
  const item: ClipboardItem = {
    presentationStyle: 'unspecified',
    types: Object.keys(texts),
    getType: async (type) => new Blob([texts[type] ?? '']),
  };
  const target = { unitId: 'w', subUnitId: 's', range: { startRow: 0, endRow: 0, startColumn: 0, endColumn: 0 } };
  await clipboard.paste(item, undefined, target);
  expect(pasteWithKeys.mock.calls).toEqual([['<td>1/2</td>', '1/2', [], '', target]]);

  await clipboard.paste(item, PREDEFINED_HOOK_NAME.SPECIAL_PASTE_VALUE, target);
  expect(pastePart.mock.calls).toEqual([[item, PREDEFINED_HOOK_NAME.SPECIAL_PASTE_VALUE, target]]);

  await clipboard.paste({ ...item, types: ['text/plain'] }, PREDEFINED_HOOK_NAME.SPECIAL_PASTE_VALUE, target);
  expect(pasteWithKeys.mock.lastCall).toEqual(['', '1/2', [], '', target]);
});

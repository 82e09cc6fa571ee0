import { type ISheetClipboardHook, ISheetClipboardService, PREDEFINED_HOOK_NAME } from '@univerjs/preset-sheets-core';
import { type IMutationInfo, ObjectMatrix } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { emptyCoveredCells } from './coveredCells.ts';
import { openTestWorkbook } from './testWorkbook.ts';

test('empties the cells below a pasted merged cell until undo', () => {
  const cellData = { 0: { 1: { v: 100 } }, 1: { 1: { v: 200 } }, 2: { 1: { v: 300 } } };
  const { workbook, injector, commands, close } = openTestWorkbook({ tab: { cellData } });
  let hook: ISheetClipboardHook | undefined;
  const addClipboardHook = (added: ISheetClipboardHook) => {
    hook = added;
  };
  injector.add([ISheetClipboardService, { useValue: { addClipboardHook } as never }]);
  emptyCoveredCells(injector);
  const target = { unitId: 'w', subUnitId: 'tab', range: { rows: [0, 1, 2], cols: [1] } };
  const merged = new ObjectMatrix({ 0: { 0: { v: 1_000, rowSpan: 2 } }, 2: { 0: { v: 300 } } });
  const paste = (pasteType: string) =>
    hook?.onPasteCells?.(null, target, merged, { pasteType } as never) ?? { redos: [], undos: [] };
  const run = (mutations: IMutationInfo[]) => {
    for (const { id, params } of mutations) commands.syncExecuteCommand(id, params);
    return [0, 1, 2].map((row) => workbook.getSheetBySheetId('tab')?.getCellRaw(row, 1)?.v ?? null);
  };
  const { redos, undos } = paste(PREDEFINED_HOOK_NAME.DEFAULT_PASTE);
  expect(run(redos)).toEqual([100, null, 300]);
  expect(run(undos)).toEqual([100, 200, 300]);
  expect(run(paste(PREDEFINED_HOOK_NAME.SPECIAL_PASTE_VALUE).redos)).toEqual([100, 200, 300]);
  close();
});

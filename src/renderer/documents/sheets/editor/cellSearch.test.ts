import { RANGE_TYPE } from '@univerjs/presets';
import { expect, test, vi } from 'vitest';
import { selectFoundCells } from './cellSearch.ts';
import { openSearchedWorkbook } from './testSearch.ts';

test('selects the found cell, also outside the selected column and after a replacement', async () => {
  const column = { startRow: 0, endRow: 8, startColumn: 1, endColumn: 1, rangeType: RANGE_TYPE.COLUMN };
  const cells = { 4: { 0: { v: 'Oak' } }, 6: { 2: { v: 'Oak' } } };
  const { injector, service, find, selected, close } = openSearchedWorkbook(cells, column);
  selectFoundCells(injector);
  await find('Oak', { canReplace: false });
  await vi.waitFor(() => expect(selected()).toMatchObject({ startRow: 4, endRow: 4, startColumn: 0, endColumn: 0 }));

  service.changeReplaceString('Ash');
  await service.replace();
  await vi.waitFor(() => expect(selected()).toMatchObject({ startRow: 6, startColumn: 2 }));
  close();
});

test('replaces only in the selected column', async () => {
  const column = { startRow: 0, endRow: 8, startColumn: 1, endColumn: 1, rangeType: RANGE_TYPE.COLUMN };
  const cells = { 4: { 0: { v: 'Oak' }, 1: { v: 'Oak' } } };
  const { injector, service, find, sheet, close } = openSearchedWorkbook(cells, column);
  selectFoundCells(injector);
  await find('Oak');
  service.changeReplaceString('Ash');
  await service.replaceAll();
  expect([0, 1].map((column) => sheet.getCellRaw(4, column)?.v)).toEqual(['Oak', 'Ash']);
  close();
});

import { RANGE_TYPE } from '@univerjs/presets';
import { expect, test, vi } from 'vitest';
import { pause } from '../../../../shared/async/pause.ts';
import { selectFoundCells } from './cellSearch.ts';
import { searchBeforeReplacing } from './replaceSearch.ts';
import { openSearchedWorkbook } from './testSearch.ts';

/** The editor searches again 200 ms after the selection has changed. */
const SEARCH_AGAIN_MS = 300;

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

test.each([
  ['in the replace dialog', true],
  ['before the search dialog becomes the replace dialog', false],
])('replaces only in the selected column after a search %s', async (_case, canReplace) => {
  const column = { startRow: 0, endRow: 8, startColumn: 1, endColumn: 1, rangeType: RANGE_TYPE.COLUMN };
  const cells = { 4: { 0: { v: 'Oak' }, 1: { v: 'Oak' } } };
  const { injector, service, find, select, sheet, close } = openSearchedWorkbook(cells, column);
  selectFoundCells(injector);
  searchBeforeReplacing(injector);
  await find('Oak', { canReplace });
  if (!canReplace) {
    select(column);
    service.revealReplace();
  }
  // A moved selection would start another search.
  await pause(SEARCH_AGAIN_MS);
  service.changeReplaceString('Ash');
  await service.replaceAll();
  expect([0, 1].map((column) => sheet.getCellRaw(4, column)?.v)).toEqual(['Oak', 'Ash']);
  close();
});

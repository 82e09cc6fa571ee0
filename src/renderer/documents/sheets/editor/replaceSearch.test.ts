import { FindDirection, FindReplaceService, IFindReplaceService } from '@univerjs/preset-sheets-find-replace';
import { IUniverInstanceService, LocaleType, Univer, UniverInstanceType } from '@univerjs/presets';
import { EMPTY } from 'rxjs';
import { expect, test, vi } from 'vitest';
import { searchBeforeReplacing } from './replaceSearch.ts';

test('finds the cells to replace without a click on the search button', async () => {
  const univer = new Univer({ locale: LocaleType.EN_US, locales: { [LocaleType.EN_US]: {} } });
  const injector = univer.__getInjector();
  injector.add([IFindReplaceService, { useClass: FindReplaceService }]);
  univer.createUnit(UniverInstanceType.UNIVER_SHEET, { id: 'w' });
  injector.get(IUniverInstanceService).focusUnit('w');
  const service = injector.get(IFindReplaceService);
  const match = { provider: 'cells', unitId: 'w', range: null, replaceable: true };
  const model = { unitId: 'w', matchesUpdate$: EMPTY, activelyChangingMatch$: EMPTY, getMatches: () => [match] };
  service.registerFindReplaceProvider({
    capabilities: {} as never,
    isSupported: () => true,
    find: async ({ findString }) => (findString === 'Oak' ? [{ ...model, moveToNextMatch: () => match } as never] : []),
    terminate() {},
  });
  searchBeforeReplacing(injector);
  const matches: number[] = [];
  service.replaceables$.subscribe((found) => matches.push(found.length));

  service.start(true);
  service.changeInputtingFindString('Oa');
  service.changeInputtingFindString('Oak');
  await vi.waitFor(() => expect(matches.at(-1)).toBe(1));

  // The editor forgets the matches when an option changes.
  matches.length = 0;
  service.changeFindDirection(FindDirection.COLUMN);
  await vi.waitFor(() => expect(matches.at(-1)).toBe(1));
  univer.dispose();
});

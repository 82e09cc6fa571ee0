/** Calculates the formulas of the open workbook. In the window, one extreme formula would freeze everything for minutes. */
import { UniverSheetsCoreWorkerPreset } from '@univerjs/preset-sheets-core/worker';
import { createUniver, IUniverInstanceService, LocaleType, UniverInstanceType } from '@univerjs/presets';
import { correctFormulas } from './correctFormulas.ts';

const { univer } = createUniver({
  // In every language, functions such as PMT return amounts in won.
  locale: LocaleType.KO_KR,
  locales: { [LocaleType.KO_KR]: {} },
  presets: [UniverSheetsCoreWorkerPreset()],
});
const injector = univer.__getInjector();
// The functions are registered with the first workbook.
const added = injector
  .get(IUniverInstanceService)
  .getTypeOfUnitAdded$(UniverInstanceType.UNIVER_SHEET)
  .subscribe(() => {
    correctFormulas(injector);
    added.unsubscribe();
  });

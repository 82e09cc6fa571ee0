/** Calculates the formulas of the open workbook. In the window, one extreme formula would freeze everything. */
import { UniverSheetsCoreWorkerPreset } from '@univerjs/preset-sheets-core/worker';
import { createUniver, LocaleType } from '@univerjs/presets';

createUniver({
  locale: LocaleType.KO_KR,
  locales: { [LocaleType.KO_KR]: {} },
  presets: [UniverSheetsCoreWorkerPreset()],
});

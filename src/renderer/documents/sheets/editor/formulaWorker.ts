/** Calculates the formulas of the open workbook. In the window, one extreme formula would freeze everything. */
import { DependencyManagerService } from '@univerjs/preset-sheets-core';
import { UniverSheetsCoreWorkerPreset } from '@univerjs/preset-sheets-core/worker';
import { createUniver, LocaleType } from '@univerjs/presets';
import { FUNCTIONS } from './formulaFunctions.ts';

const { addOtherFormulaDependency } = DependencyManagerService.prototype;

/**
 * The formulas of conditional formats have no cell. The editor takes them for those of the first cells of the tab: amounts
 * that depend on these cells, and that a format reads, would become 0.
 */
DependencyManagerService.prototype.addOtherFormulaDependency = function (unitId, sheetId, formulaId, formula) {
  formula.toRTreeItem = () => [];
  addOtherFormulaDependency.call(this, unitId, sheetId, formulaId, formula);
};

createUniver({
  locale: LocaleType.KO_KR,
  locales: { [LocaleType.KO_KR]: {} },
  presets: [UniverSheetsCoreWorkerPreset({ formula: { function: FUNCTIONS } })],
});

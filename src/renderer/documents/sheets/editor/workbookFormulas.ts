/** Reads and replaces the formulas of a whole workbook. */
import {
  FormulaDataModel,
  factorySetNumfmtUndoMutation,
  SetNumfmtMutation,
  SetRangeValuesMutation,
  transformCellsToRange,
} from '@univerjs/preset-sheets-core';
import {
  type ICellData,
  type IMutationInfo,
  type Injector,
  ObjectMatrix,
  type Workbook,
  type Worksheet,
} from '@univerjs/presets';
import type { Reference } from './formulaReferences.ts';

export interface CellFormula {
  sheet: Worksheet;
  row: number;
  column: number;
  formula: string;
}

type Place = Pick<CellFormula, 'row' | 'column'>;

export interface Changes {
  redos: IMutationInfo[];
  undos: IMutationInfo[];
}

/** `isMeant` receives the formula as it is stored, and skips the others quickly. */
export function formulasIn(
  injector: Injector,
  workbook: Workbook,
  isMeant: (formula: string) => boolean = () => true,
): CellFormula[] {
  const model = injector.get(FormulaDataModel);
  const unitId = workbook.getUnitId();
  const formulas: CellFormula[] = [];
  for (const [sheetId, cells] of Object.entries(model.getFormulaData()[unitId] ?? {})) {
    const sheet = workbook.getSheetBySheetId(sheetId);
    if (!sheet || !cells) continue;
    new ObjectMatrix(cells).forValue((row, column, item) => {
      if (!item || !isMeant(item.f)) return;
      formulas.push({ sheet, row, column, formula: model.getFormulaStringByCell(row, column, sheetId, unitId) ?? '' });
    });
  }
  return formulas;
}

/** Returns whether the formula refers to a cell of this tab. */
export function isOfSheet({ tab }: Pick<Reference, 'tab'>, sheet: Worksheet, formula: CellFormula): boolean {
  return tab === null ? formula.sheet === sheet : tab === sheet.getName();
}

/** `placeAfter` returns the cell of a formula when the change is executed. */
export function changeFormulas(
  formulas: readonly CellFormula[],
  placeAfter: (formula: CellFormula) => Place = (formula) => formula,
) {
  // One mutation for each tab, because the editor searches the whole tab for shared formulas after each of them.
  const sheets = [...new Set(formulas.map(({ sheet }) => sheet))];
  const mutations = (cellFor: (formula: CellFormula) => Place & { cell: ICellData }) =>
    sheets.map((sheet) => {
      const cells = new ObjectMatrix<ICellData>();
      for (const formula of formulas) {
        const { row, column, cell } = cellFor(formula);
        if (formula.sheet === sheet) cells.setValue(row, column, cell);
      }
      const params = { unitId: sheet.getUnitId(), subUnitId: sheet.getSheetId(), cellValue: cells.getMatrix() };
      return { id: SetRangeValuesMutation.id, params };
    });
  return {
    redos: mutations((formula) => ({ ...placeAfter(formula), cell: { f: formula.formula, si: null } })),
    undos: mutations(({ sheet, row, column }) => {
      const { f = null, si = null, v = null } = sheet.getCellRaw(row, column) ?? {};
      return { row, column, cell: { f, si, v } };
    }),
  };
}

/** Sets number formats such as #,##0. */
export function changeFormats(
  injector: Injector,
  sheet: Worksheet,
  formats: readonly (Place & { pattern: string })[],
): Changes {
  if (formats.length === 0) return { redos: [], undos: [] };
  const cells = formats.map(({ row, column, pattern }) => ({ row, col: column, pattern }));
  const params = transformCellsToRange(sheet.getUnitId(), sheet.getSheetId(), cells);
  return { redos: [{ id: SetNumfmtMutation.id, params }], undos: factorySetNumfmtUndoMutation(injector, params) };
}

/** Waits for the results of formulas, and decides which of them the open workbook takes over. */
import {
  FormulaCalculationSessionService,
  FormulaExecutedStateType,
  type ISetFormulaCalculationNotificationMutation,
  type ISetRangeValuesMutationParams,
  SetFormulaCalculationNotificationMutation,
  SetRangeValuesMutation,
} from '@univerjs/preset-sheets-core';
import {
  ICommandService,
  type Injector,
  IUniverInstanceService,
  ObjectMatrix,
  UniverInstanceType,
  type Workbook,
} from '@univerjs/presets';
import type { WorkbookSnapshot } from '../../../../shared/office/workbookSnapshot.ts';

const LONGEST_CALCULATION_MS = 5_000;
export const UNKNOWN_FUNCTION = '#NAME?';
/** The editor starts a calculation 10 ms after an edit, or after the calculation that the edit has stopped. */
const START_MS = 30;

/** Resolves when the workbook contains the results of all formulas, or when their calculation takes too long. */
export async function whenCalculated(injector: Injector, longestMs = LONGEST_CALCULATION_MS): Promise<void> {
  const calculations = injector.get(FormulaCalculationSessionService);
  const end = Date.now() + longestMs;
  for (let last = -1; last !== calculations.state.id && Date.now() < end; ) {
    last = calculations.state.id;
    await calculations.waitForLatestApplied(end - Date.now(), START_MS).catch(() => {});
    await new Promise((resolve) => setTimeout(resolve, START_MS));
  }
}

/** Returns whether the workbook still lacks results of its last edit. */
export function isCalculating(injector: Injector): boolean {
  const { started, resultApplied } = injector.get(FormulaCalculationSessionService).state;
  return started && !resultApplied;
}

/** Their results always change, so they are no reason to save a sheet that the user has only read. */
const VOLATILE_FUNCTION = /\b(?:TODAY|NOW|RAND\w*)\(/i;

/** Returns whether the formulas of the workbook now have other results than when it was stored. */
export function hasNewResults({ sheets }: WorkbookSnapshot, workbook: Workbook): boolean {
  let isNew = false;
  for (const [sheetId, { cellData = {} }] of Object.entries(sheets)) {
    const sheet = workbook.getSheetBySheetId(sheetId);
    for (const [row, cells] of Object.entries(cellData))
      for (const [column, cell] of Object.entries(cells ?? {})) {
        if (!cell?.f && !cell?.si) continue;
        if (VOLATILE_FUNCTION.test(String(cell.f))) return false;
        isNew ||= (sheet?.getCellRaw(Number(row), Number(column))?.v ?? null) !== (cell.v ?? null);
      }
  }
  return isNew;
}

/**
 * Files of other programs may use functions that are unknown here. When such a workbook is opened, their stored results
 * are better than an error.
 */
export function keepResultsOfUnknownFunctions(injector: Injector): void {
  const units = injector.get(IUniverInstanceService);
  const commands = injector.get(ICommandService);
  // Don't wait for an edit instead: users type while the first calculation is running, and the results would be lost.
  let isFirstCalculation = true;
  units.getTypeOfUnitAdded$(UniverInstanceType.UNIVER_SHEET).subscribe(() => {
    isFirstCalculation = true;
  });
  commands.onCommandExecuted(({ id, params }) => {
    if (id !== SetFormulaCalculationNotificationMutation.id) return;
    const { functionsExecutedState: state } = params as ISetFormulaCalculationNotificationMutation;
    if (state === FormulaExecutedStateType.SUCCESS) isFirstCalculation = false;
  });
  commands.beforeCommandExecuted(({ id, params }, options) => {
    if (id !== SetRangeValuesMutation.id || !options?.applyFormulaCalculationResult || !isFirstCalculation) return;
    const { unitId, subUnitId, cellValue } = params as ISetRangeValuesMutationParams;
    const sheet = units.getUnit<Workbook>(unitId, UniverInstanceType.UNIVER_SHEET)?.getSheetBySheetId(subUnitId);
    new ObjectMatrix(cellValue).forValue((row, column, cell) => {
      const isKept = cell?.v === UNKNOWN_FUNCTION && sheet?.getCellRaw(row, column)?.v != null;
      if (isKept) delete cellValue?.[row]?.[column];
    });
  });
}

/**
 * A result can arrive after its formula has moved, for example because the user has inserted a column. The editor would
 * write results of lookups and of references such as =B4 into the old cell, where a total would add them up.
 */
export function dropResultsOfMovedFormulas(injector: Injector): void {
  const units = injector.get(IUniverInstanceService);
  injector.get(ICommandService).beforeCommandExecuted(({ id, params }, options) => {
    if (id !== SetRangeValuesMutation.id || !options?.applyFormulaCalculationResult) return;
    const { unitId, subUnitId, cellValue } = params as ISetRangeValuesMutationParams;
    const sheet = units.getUnit<Workbook>(unitId, UniverInstanceType.UNIVER_SHEET)?.getSheetBySheetId(subUnitId);
    new ObjectMatrix(cellValue).forValue((row, column, result) => {
      const { f, si } = sheet?.getCellRaw(row, column) ?? {};
      if (result && !f && !si) delete cellValue?.[row]?.[column];
    });
  });
}

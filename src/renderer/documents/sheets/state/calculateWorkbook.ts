import { hasFormulas } from '../../../../shared/office/sheetFormulas.ts';
import type { WorkbookSnapshot } from '../../../../shared/office/workbookSnapshot.ts';
import { createWorkerClient } from '../../../platform/workers/workerClient.ts';
import type { CalculationTasks } from '../editor/calculationWorker.ts';

/** Includes the start of the worker, which takes seconds on a busy computer. */
const LONGEST_CALCULATION_MS = 15_000;

/** Calculates the formulas of a closed sheet. If that fails or takes too long, marks the results as old. */
export async function calculateWorkbook(snapshot: WorkbookSnapshot): Promise<WorkbookSnapshot> {
  if (!hasFormulas(snapshot)) return snapshot;
  const calculation = createWorkerClient<CalculationTasks>(
    () => new Worker(new URL('../editor/calculationWorker.ts', import.meta.url), { type: 'module' }),
  );
  const timer = setTimeout(calculation.stop, LONGEST_CALCULATION_MS);
  try {
    return await calculation.run('calculate', snapshot);
  } catch {
    // The text of the user must be saved even if its formulas can't be calculated.
    return { ...snapshot, hasOldResults: true };
  } finally {
    clearTimeout(timer);
    calculation.stop();
  }
}

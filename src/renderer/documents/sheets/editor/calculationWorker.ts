/** Calculates the formulas of closed workbooks and of sorted copies, see `calculateFormulas.ts` and `sortedResults.ts`. */
import type { WorkbookSnapshot } from '../../../../shared/office/workbookSnapshot.ts';
import { serveTasks } from '../../../platform/workers/serveTasks.ts';
import { calculateFormulas } from './calculateFormulas.ts';
import { keepsResults, type Sorting } from './sortedResults.ts';

export type CalculationTasks = {
  calculate: { argument: WorkbookSnapshot; answer: WorkbookSnapshot };
  checkSorting: { argument: { workbook: WorkbookSnapshot; sorting: Sorting }; answer: boolean };
};

serveTasks<CalculationTasks>({
  calculate: calculateFormulas,
  checkSorting: ({ workbook, sorting }) => keepsResults(workbook, sorting),
});

import type { WorkbookSnapshot } from '../../../../shared/office/workbookSnapshot.ts';
import { serveTasks } from '../../../platform/workers/serveTasks.ts';
import { calculateFormulas } from './calculateFormulas.ts';

export type CalculationTasks = { calculate: { argument: WorkbookSnapshot; answer: WorkbookSnapshot } };

serveTasks<CalculationTasks>({ calculate: calculateFormulas });

import { createContext, useContext } from 'react';
import type { PlanningTask } from '../../../../shared/pages/planning/planningTask.ts';

/** The functions that the cells of the task list share. Without this context, cells are read-only. */
export interface GanttPageContext {
  editTask: (taskId: string, patch: Partial<PlanningTask>) => void;
  moveTask: (taskId: string, wanted: { start?: string; days?: number }) => void;
  /** The ids of tasks whose dates are calculated from their subtasks. */
  groupIds: ReadonlySet<string>;
}

export const GanttPage = createContext<GanttPageContext | null>(null);

export function useGanttPage(): GanttPageContext | null {
  return useContext(GanttPage);
}

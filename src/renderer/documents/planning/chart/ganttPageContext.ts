import { createContext, useContext } from 'react';
import type { PlanningTask } from '../../../../shared/pages/planning/planningTask.ts';

/** Shared by the cells of the grid. Without it, a cell is shown but cannot be edited. */
export interface GanttPageContext {
  editTask: (taskId: string, patch: Partial<PlanningTask>) => void;
  moveTask: (taskId: string, wanted: { start?: string; days?: number }) => void;
  /** Tasks whose days come from the tasks below them. */
  groupIds: ReadonlySet<string>;
}

export const GanttPage = createContext<GanttPageContext | null>(null);

export function useGanttPage(): GanttPageContext | null {
  return useContext(GanttPage);
}

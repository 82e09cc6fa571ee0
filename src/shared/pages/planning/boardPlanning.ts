/** The plan of a board: its Gantt tasks in the order of display, and its calendar. */
import { recordOf } from '../../records/looseValues.ts';
import { normalizeCalendarEvent, type PlanningCalendarEvent } from './calendarEvent.ts';
import { type PlanningTask, readPlanningTask } from './planningTask.ts';

export interface BoardPlanning {
  ganttTasks: readonly PlanningTask[];
  calendarEvents: readonly PlanningCalendarEvent[];
  [field: string]: unknown;
}

/** For reading a stored plan: nothing in it counts as changed. */
export function normalizeBoardPlanning(planning: unknown, now = new Date()): BoardPlanning {
  const given = recordOf(planning);
  return {
    ...given,
    ganttTasks: recordsOf(given.ganttTasks).map((task) => readPlanningTask(task, now)),
    calendarEvents: recordsOf(given.calendarEvents).map((event) => normalizeCalendarEvent(event, now)),
  };
}

function recordsOf(list: unknown): unknown[] {
  return Array.isArray(list) ? list.filter((item) => typeof item === 'object' && item !== null) : [];
}

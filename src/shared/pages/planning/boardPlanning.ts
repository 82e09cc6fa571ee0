/** The plan of a project: its Gantt tasks in the order of display, their dependencies, and its calendar. */
import { cloneBoardRecord } from '../../board/content/plainValues.ts';
import type { PlainRecord } from '../../board/model.ts';
import { recordOf } from '../../records/looseValues.ts';
import { normalizeCalendarEvent, type PlanningCalendarEvent } from './calendarEvent.ts';
import { type PlanningLink, readPlanningLinks } from './planningLinks.ts';
import { type PlanningTask, readPlanningTask } from './planningTask.ts';

export interface BoardPlanning {
  ganttTasks: readonly PlanningTask[];
  ganttLinks: readonly PlanningLink[];
  calendarEvents: readonly PlanningCalendarEvent[];
  [field: string]: unknown;
}

/** For reading a stored plan: nothing in it counts as changed. */
export function normalizeBoardPlanning(planning: unknown, now = new Date()): BoardPlanning {
  const given = recordOf(planning);
  return {
    ...given,
    ganttTasks: recordsOf(given.ganttTasks).map((task) => readPlanningTask(task, now)),
    ganttLinks: readPlanningLinks(given.ganttLinks),
    calendarEvents: recordsOf(given.calendarEvents).map((event) => normalizeCalendarEvent(event, now)),
  };
}

export type PlanningUpdate = (planning: BoardPlanning) => BoardPlanning;

/**
 * Carries out an edit on the stored plan. Only the records that it changes are written, and they keep the fields that
 * only a newer release knows.
 */
export function changeStoredPlanning(stored: PlainRecord, update: PlanningUpdate, now = new Date()): PlainRecord {
  const before = normalizeBoardPlanning(stored, now);
  const after = update(before);
  const changed = LISTS.filter((key) => after[key] !== before[key]).map((key) => {
    const raw = recordsOf(stored[key]);
    const places = new Map<unknown, number>(before[key].map((item, index) => [item, index]));
    const rawById = new Map(before[key].map(({ id }, index) => [id, raw[index]]));
    const list = after[key].map((item) => {
      const place = places.get(item);
      return place === undefined ? { ...recordOf(rawById.get(item.id)), ...item } : raw[place];
    });
    return [key, list];
  });
  return cloneBoardRecord({ ...stored, ...Object.fromEntries(changed) });
}

const LISTS = ['ganttTasks', 'ganttLinks', 'calendarEvents'] as const;

function recordsOf(list: unknown): unknown[] {
  return Array.isArray(list) ? list.filter((item) => typeof item === 'object' && item !== null) : [];
}

/** The planning of a project: Gantt tasks in display order, and calendar events. */
import { cloneBoardRecord } from '../../board/content/plainValues.ts';
import type { PlainRecord } from '../../board/model.ts';
import { recordOf } from '../../records/looseValues.ts';
import { normalizeCalendarEvent, type PlanningCalendarEvent } from './calendarEvent.ts';
import { type PlanningTask, readPlanningTask } from './planningTask.ts';
import { withGroupDays } from './taskSchedule.ts';

export interface BoardPlanning {
  ganttTasks: readonly PlanningTask[];
  calendarEvents: readonly PlanningCalendarEvent[];
  [field: string]: unknown;
}

/** Reads stored planning without marking anything as changed. */
export function normalizeBoardPlanning(planning: unknown, now = new Date()): BoardPlanning {
  const given = recordOf(planning);
  return {
    ...given,
    ganttTasks: withGroupDays(recordsOf(given.ganttTasks).map((task) => readPlanningTask(task, now))),
    calendarEvents: recordsOf(given.calendarEvents).map((event) => normalizeCalendarEvent(event, now)),
  };
}

export type PlanningUpdate = (planning: BoardPlanning) => BoardPlanning;

/**
 * Applies an edit to the stored planning. Only changed records are written, and unknown fields of newer versions are
 * kept.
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

const LISTS = ['ganttTasks', 'calendarEvents'] as const;

function recordsOf(list: unknown): unknown[] {
  return Array.isArray(list) ? list.filter((item) => typeof item === 'object' && item !== null) : [];
}

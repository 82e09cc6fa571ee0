import type { PlainRecord } from '../model.ts';
import { cloneBoardRecord } from './plainValues.ts';

/** The fields of the planning whose entries are merged individually. */
export const PLANNING_LISTS = ['ganttTasks', 'ganttLinks', 'calendarEvents'] as const;

/**
 * The fields that say when a task or an event takes place. They must come from the same edit: with the start of one and the end
 * of another, an event could end before it starts. Only the start and the duration of a task can come from different edits.
 */
export const TIME_FIELDS: readonly string[] = ['start', 'end', 'duration', 'type', 'allDay', 'ownStart', 'ownDuration'];

export type PlanningListKey = (typeof PLANNING_LISTS)[number];

/** Only shared documents contain this field: the versions of the list's entries. */
export function versionsKeyOf(list: PlanningListKey): string {
  return `${list}:versions`;
}

/** Returns true for the lists and their versions. */
export function isListField(key: string): boolean {
  return PLANNING_LISTS.some((list) => key === list || key === versionsKeyOf(list));
}

export function withoutVersions(planning: PlainRecord): PlainRecord {
  const versions = new Set<string>(PLANNING_LISTS.map(versionsKeyOf));
  const fields = Object.entries(planning).filter(([key]) => !versions.has(key));
  return fields.length === Object.keys(planning).length ? planning : cloneBoardRecord(Object.fromEntries(fields));
}

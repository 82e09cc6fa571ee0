import type { PlainRecord } from '../model.ts';
import { cloneBoardRecord } from './plainValues.ts';

/** The fields of the planning whose entries are merged individually. */
export const PLANNING_LISTS = ['ganttTasks', 'calendarEvents'] as const;

export type PlanningListKey = (typeof PLANNING_LISTS)[number];

const VERSIONS = ':versions';

/** Only shared documents contain this field: the versions of the list's entries. */
export function versionsKeyOf(list: PlanningListKey): string {
  return list + VERSIONS;
}

/** Returns true for the lists and their versions. */
export function isListField(key: string): boolean {
  return PLANNING_LISTS.some((list) => key === list || key === versionsKeyOf(list));
}

export function withoutVersions(planning: PlainRecord): PlainRecord {
  const fields = Object.entries(planning).filter(([key]) => !key.endsWith(VERSIONS));
  return fields.length === Object.keys(planning).length ? planning : cloneBoardRecord(Object.fromEntries(fields));
}

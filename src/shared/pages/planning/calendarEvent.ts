/** An event in the calendar of a board, either all-day or with a time. */

import { dateKeyOf, isDateKey } from '../../records/dateKeys.ts';
import { recordOf, textOf } from '../../records/looseValues.ts';
import { UNTITLED } from '../../records/untitled.ts';
import { addDaysToKey, timeOf } from './planningDates.ts';
import {
  createPlanningId,
  normalizePlanningColor,
  normalizePlanningStatus,
  type PlanningStatus,
  planningIdOf,
  planningText,
} from './planningValues.ts';

export interface PlanningCalendarEvent {
  id: string;
  title: string;
  /** A date key for all-day events, otherwise a time in UTC. */
  start: string;
  /** The day after the last one for all-day events. Can be empty. */
  end: string;
  allDay: boolean;
  color: string;
  status: string;
  description: string;
  createdAt: string;
  updatedAt: string;
  [field: string]: unknown;
}

/** The fields in the editor. The end day is included, and times are local. */
export interface CalendarEventForm {
  id: string;
  title: string;
  allDay: boolean;
  startKey: string;
  endKey: string;
  startTime: string;
  endTime: string;
  color: string;
  status: PlanningStatus;
  description: string;
}

const HOUR = 3_600_000;

/** Keeps unknown fields of other versions. */
export function normalizeCalendarEvent(input: unknown = {}, now = new Date()): PlanningCalendarEvent {
  const given = recordOf(input);
  const allDay = given.allDay !== false;
  const instant = (value: unknown) => (timeOf(value) ?? now).toISOString();
  return {
    ...given,
    id: planningIdOf(given.id) || createPlanningId('evt'),
    title: planningText(given.title) || UNTITLED,
    start: momentOf(given.start, allDay) || momentOf(now, allDay),
    end: momentOf(given.end, allDay),
    allDay,
    color: normalizePlanningColor(given.color),
    status: textOf(given.status) || 'planned',
    description: planningText(given.description),
    createdAt: instant(given.createdAt),
    updatedAt: instant(given.updatedAt),
  };
}

export function calendarEventForm(event: unknown, now = new Date()): CalendarEventForm {
  const given = recordOf(event);
  const { id, title, allDay, start, end, color, status, description } = normalizeCalendarEvent(given, now);
  const startKey = allDay ? start : dateKeyOf(new Date(start));
  const lastKey = allDay ? end && addDaysToKey(end, -1) : end && dateKeyOf(new Date(end));
  return {
    id,
    title: given.title ? title : '',
    allDay,
    startKey,
    endKey: laterKey(startKey, lastKey),
    startTime: (!allDay && localTime(given.start)) || '09:00',
    endTime: (!allDay && localTime(given.end)) || '10:00',
    color,
    status: normalizePlanningStatus(status),
    description,
  };
}

export function calendarEventFromForm(form: CalendarEventForm) {
  const { id, title, allDay, startKey, startTime, endTime, color, status, description } = form;
  const endKey = laterKey(startKey, form.endKey);
  const fields = { id, title: title.trim(), allDay, color, status: normalizePlanningStatus(status), description };
  if (allDay) return { ...fields, start: startKey, end: addDaysToKey(endKey, 1) };
  const start = new Date(`${startKey}T${startTime}`);
  const end = new Date(`${endKey}T${endTime}`);
  const laterEnd = end > start ? end : new Date(start.getTime() + HOUR);
  return { ...fields, start: start.toISOString(), end: laterEnd.toISOString() };
}

/** Returns the normalized start or end, or an empty string if it is invalid. */
function momentOf(value: unknown, allDay: boolean): string {
  const time = timeOf(value);
  if (!time) return '';
  if (!allDay) return time.toISOString();
  return isDateKey(value) ? value : dateKeyOf(time);
}

function laterKey(first: string, second: string): string {
  return [first, second].toSorted()[1] ?? first;
}

function localTime(value: unknown): string {
  const time = timeOf(value);
  return time ? [time.getHours(), time.getMinutes()].map((part) => String(part).padStart(2, '0')).join(':') : '';
}

import type { PlanningUpdate } from '../../../../shared/pages/planning/boardPlanning.ts';
import {
  type CalendarEventForm,
  calendarEventForm,
  calendarEventFromForm,
  normalizeCalendarEvent,
} from '../../../../shared/pages/planning/calendarEvent.ts';
import { addDaysToKey } from '../../../../shared/pages/planning/planningDates.ts';
import { dateKeyOf } from '../../../../shared/records/dateKeys.ts';

const TIMES: readonly string[] = ['allDay', 'startKey', 'startTime', 'endKey', 'endTime'];

/**
 * Updates the event. Adds it if it is missing, for example because somebody else has deleted it meanwhile. `before` is
 * the form when it was opened: only fields that differ from it are changed, because others may have edited the rest. The start
 * and the end are always changed together. Otherwise, the event could get a length that nobody has chosen.
 */
export function saveEvent(form: CalendarEventForm, before: CalendarEventForm, now = new Date()): PlanningUpdate {
  return (plan) => {
    const stored = plan.calendarEvents.find(({ id }) => id === form.id);
    const isChanged = (field: string) =>
      form[field as keyof CalendarEventForm] !== before[field as keyof CalendarEventForm];
    const isMoved = TIMES.some(isChanged);
    const changed = Object.entries(form).filter(([field]) => isChanged(field) || (isMoved && TIMES.includes(field)));
    const merged = stored ? { ...calendarEventForm(stored), ...Object.fromEntries(changed) } : form;
    const event = normalizeCalendarEvent({ ...stored, ...calendarEventFromForm(merged), updatedAt: now.toISOString() });
    const calendarEvents = stored
      ? plan.calendarEvents.map((other) => (other === stored ? event : other))
      : [...plan.calendarEvents, event];
    return { ...plan, calendarEvents };
  };
}

/**
 * Returns the end for the form. It differs from the fields if these would end the event before its start. Without this,
 * such an event would be saved with a length of one hour. `before` is the form when it was opened. `hasTypedEnd` is true
 * if the user has changed the end time since: the typed time can be that of `before` again, for example 15:00 on the way
 * to 15:30.
 */
export function endOfForm(
  { allDay, startKey, startTime, endKey, endTime }: CalendarEventForm,
  before: CalendarEventForm,
  hasTypedEnd: boolean,
): Pick<CalendarEventForm, 'endKey' | 'endTime'> {
  if (allDay || endKey !== startKey || endTime > startTime) return { endKey, endTime };
  // Night work from 22:00 to 06:00 ends on the next day.
  if (hasTypedEnd) return { endKey: endTime < startTime ? addDaysToKey(startKey, 1) : endKey, endTime };
  // The user has only moved the start, so the event keeps its length.
  const length = timeIn(before.startKey, before.endTime) - timeIn(before.startKey, before.startTime);
  if (before.endKey !== before.startKey || length <= 0) return { endKey, endTime };
  const end = new Date(timeIn(startKey, startTime) + length);
  return { endKey: dateKeyOf(end), endTime: end.toTimeString().slice(0, 5) };
}

const timeIn = (day: string, time: string): number => new Date(`${day}T${time}`).getTime();

export function deleteEvent(eventId: string): PlanningUpdate {
  return (plan) => ({ ...plan, calendarEvents: plan.calendarEvents.filter(({ id }) => id !== eventId) });
}

import type { PlanningUpdate } from '../../../../shared/pages/planning/boardPlanning.ts';
import {
  type CalendarEventForm,
  calendarEventForm,
  calendarEventFromForm,
  normalizeCalendarEvent,
} from '../../../../shared/pages/planning/calendarEvent.ts';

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

/** Returns the times as they will be saved. An event that would end before its start lasts an hour. */
export function savedTimes(form: CalendarEventForm): Partial<CalendarEventForm> {
  const { endKey, endTime } = calendarEventForm(calendarEventFromForm(form));
  return form.allDay ? {} : { endKey, endTime };
}

export function deleteEvent(eventId: string): PlanningUpdate {
  return (plan) => ({ ...plan, calendarEvents: plan.calendarEvents.filter(({ id }) => id !== eventId) });
}

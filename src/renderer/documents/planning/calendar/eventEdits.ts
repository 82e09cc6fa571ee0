import type { PlanningUpdate } from '../../../../shared/pages/planning/boardPlanning.ts';
import {
  type CalendarEventForm,
  calendarEventForm,
  calendarEventFromForm,
  normalizeCalendarEvent,
} from '../../../../shared/pages/planning/calendarEvent.ts';
import { addDaysToKey } from '../../../../shared/pages/planning/planningDates.ts';

/**
 * Updates the event. Adds it if it is missing, for example because somebody else has deleted it meanwhile. `before` is
 * the form when it was opened: only fields that differ from it are changed, because others may have edited the rest.
 */
export function saveEvent(form: CalendarEventForm, before: CalendarEventForm, now = new Date()): PlanningUpdate {
  return (plan) => {
    const stored = plan.calendarEvents.find(({ id }) => id === form.id);
    const changed = Object.entries(form).filter(([field, value]) => before[field as keyof CalendarEventForm] !== value);
    const merged = stored ? { ...calendarEventForm(stored), ...Object.fromEntries(changed) } : form;
    const event = normalizeCalendarEvent({ ...stored, ...calendarEventFromForm(merged), updatedAt: now.toISOString() });
    const calendarEvents = stored
      ? plan.calendarEvents.map((other) => (other === stored ? event : other))
      : [...plan.calendarEvents, event];
    return { ...plan, calendarEvents };
  };
}

/**
 * Returns the last day of the event. If the end time is before the start time, this is the next day: night work from
 * 22:00 to 06:00 would otherwise be saved as one hour.
 */
export function lastDayOfForm({ allDay, startKey, endKey, startTime, endTime }: CalendarEventForm): string {
  const isOvernight = !allDay && endKey === startKey && endTime < startTime;
  return isOvernight ? addDaysToKey(startKey, 1) : endKey;
}

export function deleteEvent(eventId: string): PlanningUpdate {
  return (plan) => ({ ...plan, calendarEvents: plan.calendarEvents.filter(({ id }) => id !== eventId) });
}

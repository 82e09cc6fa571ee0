import type { PlanningUpdate } from '../../../../shared/pages/planning/boardPlanning.ts';
import {
  type CalendarEventForm,
  calendarEventFromForm,
  normalizeCalendarEvent,
} from '../../../../shared/pages/planning/calendarEvent.ts';

/** Updates the event. Adds it if it is missing, for example because somebody else has deleted it meanwhile. */
export function saveEvent(form: CalendarEventForm, now = new Date()): PlanningUpdate {
  return (plan) => {
    const stored = plan.calendarEvents.find(({ id }) => id === form.id);
    const event = normalizeCalendarEvent({ ...stored, ...calendarEventFromForm(form), updatedAt: now.toISOString() });
    const calendarEvents = stored
      ? plan.calendarEvents.map((other) => (other === stored ? event : other))
      : [...plan.calendarEvents, event];
    return { ...plan, calendarEvents };
  };
}

export function deleteEvent(eventId: string): PlanningUpdate {
  return (plan) => ({ ...plan, calendarEvents: plan.calendarEvents.filter(({ id }) => id !== eventId) });
}

import type { PlanningUpdate } from '../../../../shared/pages/planning/boardPlanning.ts';
import {
  type CalendarEventForm,
  calendarEventFromForm,
  normalizeCalendarEvent,
} from '../../../../shared/pages/planning/calendarEvent.ts';

/** Adds the event if the plan does not have it, for example because somebody has deleted it meanwhile. */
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

/** Calculates the entries of the month view and their positions. */
import type { PlanningCalendarEvent } from '../../../../shared/pages/planning/calendarEvent.ts';
import { addDays, addDaysToKey, dayOf, daysBetween, timeOf } from '../../../../shared/pages/planning/planningDates.ts';
import type { PlanningTask } from '../../../../shared/pages/planning/planningTask.ts';
import { dateKeyOf } from '../../../../shared/records/dateKeys.ts';

export interface CalendarEntry {
  id: string;
  title: string;
  /** The first and the last day, both included. */
  first: string;
  last: string;
  color: string;
  /** Empty for all-day events. */
  time: string;
  editable: boolean;
}

export interface MilestoneEntry {
  id: string;
  title: string;
  start: string;
  allDay: true;
  editable: false;
  className: string;
  extendedProps: { milestone: true };
}

/** The part of an entry that is in one week. The entry may start earlier or end later. */
export interface WeekSegment {
  entry: CalendarEntry;
  /** 0 is the first day of the week. */
  column: number;
  span: number;
  lane: number;
  startsHere: boolean;
  endsHere: boolean;
}

export const MILESTONE_PREFIX = 'milestone:';

export function milestoneCalendarEntries(tasks: readonly Partial<PlanningTask>[]): MilestoneEntry[] {
  return tasks.flatMap(({ id = '', type, text = '', start }) => {
    const day = type === 'milestone' ? dayOf(start) : '';
    if (!day) return [];
    const title = `◆ ${text}`.trim();
    const extendedProps = { milestone: true } as const;
    const className = 'board-planning-event--milestone';
    return [{ id: MILESTONE_PREFIX + id, title, start: day, allDay: true, editable: false, className, extendedProps }];
  });
}

/** Returns the first and the last day, both included. An event that ends at midnight does not cover the next day. */
export function eventDays({ start, end, allDay }: PlanningCalendarEvent): { first: string; last: string } {
  const first = dayOf(start);
  const endTime = timeOf(end);
  const lastMoment = allDay ? end && addDaysToKey(end, -1) : endTime && dateKeyOf(new Date(endTime.getTime() - 1));
  return { first, last: lastMoment && lastMoment > first ? lastMoment : first };
}

/** Returns the events of a day in the order of their times, after those that last all day. */
export function eventsOnDay(events: readonly PlanningCalendarEvent[], day: string): PlanningCalendarEvent[] {
  return events
    .filter((event) => {
      const { first, last } = eventDays(event);
      return first <= day && day <= last;
    })
    .toSorted(compareTimes);
}

/** Sorts the events of a day. */
export function compareTimes(a: PlanningCalendarEvent, b: PlanningCalendarEvent): number {
  return Number(b.allDay) - Number(a.allDay) || compare(a.start, b.start);
}

export function calendarEntries(
  events: readonly PlanningCalendarEvent[],
  tasks: readonly PlanningTask[],
  language: string,
): CalendarEntry[] {
  const clock = new Intl.DateTimeFormat(language, { hour: 'numeric', minute: '2-digit', hourCycle: 'h23' });
  const milestones = milestoneCalendarEntries(tasks).map(({ id, title, start }) => {
    const color = tasks.find((task) => MILESTONE_PREFIX + task.id === id)?.color ?? '';
    return { id, title, first: start, last: start, color, time: '', editable: false };
  });
  const own = events.map((event) => ({
    id: event.id,
    title: event.title,
    ...eventDays(event),
    color: event.color,
    time: event.allDay ? '' : clock.format(new Date(event.start)),
    editable: true,
  }));
  return [...milestones, ...own].toSorted(
    (a, b) =>
      compare(a.first, b.first) || compare(b.last, a.last) || compare(a.time, b.time) || compare(a.title, b.title),
  );
}

/**
 * Moves an event by whole days. Its time of day stays the same, even if daylight saving time starts or ends in between.
 */
export function moveEvent(event: PlanningCalendarEvent, days: number, now = new Date()): PlanningCalendarEvent {
  const moved = (moment: string) => {
    const time = event.allDay ? null : timeOf(moment);
    return time ? addDays(time, days).toISOString() : moment && addDaysToKey(moment, days);
  };
  return { ...event, start: moved(event.start), end: moved(event.end), updatedAt: now.toISOString() };
}

/** Assigns overlapping entries to separate lanes. */
export function weekSegments(entries: readonly CalendarEntry[], weekStart: string): WeekSegment[] {
  const lastDay = addDaysToKey(weekStart, 6);
  const lanes: number[] = [];
  return entries
    .filter(({ first, last }) => first <= lastDay && last >= weekStart)
    .map((entry) => {
      const column = Math.max(0, daysBetween(weekStart, entry.first));
      const end = Math.min(6, daysBetween(weekStart, entry.last));
      const free = lanes.findIndex((taken) => taken < column);
      const lane = free < 0 ? lanes.length : free;
      lanes[lane] = end;
      const startsHere = entry.first >= weekStart;
      return { entry, column, span: end - column + 1, lane, startsHere, endsHere: entry.last <= lastDay };
    });
}

function compare(first: string, second: string): number {
  return Number(first > second) - Number(first < second);
}

/** Formats the dates of a schedule. */
import type { PlanningCalendarEvent } from '../../../shared/pages/planning/calendarEvent.ts';

/** Formats a period: "5월 3–7일", "5/30–6/2", "May 3 – 7". */
export function formatDayRange(first: string, last: string, language: string): string {
  if (first === last) return formatDay(first, language);
  if (language.startsWith('ko')) {
    const [from, to] = [partsOf(first), partsOf(last)];
    if (from.year !== to.year) return `${from.year}/${from.month}/${from.day}–${to.year}/${to.month}/${to.day}`;
    if (from.month === to.month) return `${from.month}월 ${from.day}–${to.day}일`;
    return `${from.month}/${from.day}–${to.month}/${to.day}`;
  }
  const format = new Intl.DateTimeFormat(language, { month: 'long', day: 'numeric', timeZone: 'UTC' });
  const [from, to] = [new Date(first), new Date(last)];
  try {
    return format.formatRange(from, to);
  } catch {
    return `${format.format(from)} – ${format.format(to)}`;
  }
}

/** Formats a date: "5월 3일 (일)" */
export function formatDay(day: string, language: string): string {
  const options = { month: 'long', day: 'numeric', weekday: 'short', timeZone: 'UTC' } as const;
  return new Intl.DateTimeFormat(language, options).format(new Date(day));
}

/** Returns a text such as "09:00–10:30", or an empty one for all-day events. */
export function formatEventTimes({ allDay, start, end }: PlanningCalendarEvent, language: string): string {
  if (allDay) return '';
  const clock = new Intl.DateTimeFormat(language, { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' });
  return [start, end]
    .filter(Boolean)
    .map((moment) => clock.format(new Date(moment)))
    .join('–');
}

function partsOf(day: string) {
  const [year = 0, month = 0, date = 0] = day.split('-').map(Number);
  return { year, month, day: date };
}

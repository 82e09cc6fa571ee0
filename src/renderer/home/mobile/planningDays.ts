/** Calculates the days in the calendars of the phone layout. */
import { dateKeyOf } from '../../../shared/records/dateKeys.ts';

export interface CalendarCell {
  /** A date key. Keys can be sorted as texts. */
  key: string;
  day: number;
  /** 0 is Sunday. */
  weekday: number;
  today: boolean;
  past: boolean;
}

export interface PlanningGrid {
  cells: (CalendarCell & { inMonth: true })[];
  range: { from: string; to: string };
}

export interface WeekCell extends CalendarCell {
  weekend: boolean;
  count: number;
}

const DEFAULT_DAYS = 14;
const MOST_DAYS = 24;
const WEEK = 7;

/** Returns the days from this week's Monday until the given number of days from today, which counts as the first. */
export function planningGrid(today: Date = new Date(), days: number = DEFAULT_DAYS): PlanningGrid {
  const ahead = Math.min(Math.max(Math.floor(days) || DEFAULT_DAYS, 1), MOST_DAYS);
  const cells = cellsFrom(today, sinceMonday(today) + ahead).map((cell) => ({ ...cell, inMonth: true as const }));
  return { cells, range: { from: cells[0]?.key ?? '', to: cells.at(-1)?.key ?? '' } };
}

export function weekStrip(counts: ReadonlyMap<string, number>, today: Date = new Date()): WeekCell[] {
  return cellsFrom(today, WEEK).map((cell) => ({
    ...cell,
    weekend: cell.weekday === 0 || cell.weekday === 6,
    count: counts.get(cell.key) ?? 0,
  }));
}

function cellsFrom(today: Date, length: number): CalendarCell[] {
  const todayKey = dateKeyOf(today);
  const monday = today.getDate() - sinceMonday(today);
  return Array.from({ length }, (_, offset) => {
    // Use the calendar instead of adding 24 hours, because days can be longer or shorter.
    const date = new Date(today.getFullYear(), today.getMonth(), monday + offset);
    const key = dateKeyOf(date);
    return { key, day: date.getDate(), weekday: date.getDay(), today: key === todayKey, past: key < todayKey };
  });
}

function sinceMonday(day: Date): number {
  return (day.getDay() + 6) % WEEK;
}

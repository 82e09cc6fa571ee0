/** Which days the phone's plan of the coming weeks shows. */
import { dateKeyOf } from '../../../shared/records/dateKeys.ts';

export interface CalendarCell {
  /** Keys compare as texts in the order of their days. */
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

/** From this week's Monday to the last of so many days, today among them. */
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
    // A day is not always 24 hours long; the calendar itself counts on.
    const date = new Date(today.getFullYear(), today.getMonth(), monday + offset);
    const key = dateKeyOf(date);
    return { key, day: date.getDate(), weekday: date.getDay(), today: key === todayKey, past: key < todayKey };
  });
}

function sinceMonday(day: Date): number {
  return (day.getDay() + 6) % WEEK;
}

/** The days that the calendar and the chart show. */
import { dateKeyOf } from '../../records/dateKeys.ts';
import { addDays, timeOf } from './planningDates.ts';
import type { PlanningTask } from './planningTask.ts';

export interface MonthGridCell {
  key: string;
  day: number;
  /** 0 is Sunday. */
  weekday: number;
  inMonth: boolean;
  today: boolean;
}

const DAYS_BEFORE = 7;
const DAYS_AFTER = 14;
const DAYS_WITHOUT_TASKS = 30;

/** Returns whole weeks that start on Sunday. January is month 0. */
export function buildMonthGrid(year: number, month: number, { today = new Date() } = {}): MonthGridCell[] {
  const first = new Date(year, month, 1);
  const days = new Date(year, month + 1, 0).getDate();
  const weeks = Math.ceil((first.getDay() + days) / 7);
  const todayKey = dateKeyOf(today);
  return Array.from({ length: weeks * 7 }, (_, index) => {
    const date = addDays(first, index - first.getDay());
    const key = dateKeyOf(date);
    return {
      key,
      day: date.getDate(),
      weekday: index % 7,
      inMonth: date.getMonth() === month,
      today: key === todayKey,
    };
  });
}

/** Returns a range with some space on both sides of the tasks. */
export function chartDateRange(
  tasks: readonly Pick<PlanningTask, 'start' | 'end'>[],
  today = new Date(),
): { start: Date; end: Date } {
  const times = tasks.flatMap(({ start, end }) => [timeOf(start), timeOf(end)]).filter((time) => time !== null);
  const sorted = times.toSorted((first, second) => first.getTime() - second.getTime());
  const first = sorted[0] ?? today;
  const last = sorted.at(-1) ?? addDays(today, DAYS_WITHOUT_TASKS);
  return { start: addDays(first, -DAYS_BEFORE), end: addDays(last, DAYS_AFTER) };
}

/** Calculates the positions in a Gantt chart, for the screen and for printing. X and widths are in pixels. */
import {
  addDaysToKey,
  dayOf,
  daysBetween,
  isWeekend,
  weekdayOf,
} from '../../../../shared/pages/planning/planningDates.ts';
import { chartDateRange } from '../../../../shared/pages/planning/planningRanges.ts';
import type { PlanningTask } from '../../../../shared/pages/planning/planningTask.ts';
import { groupIdsOf, taskDays } from '../../../../shared/pages/planning/taskSchedule.ts';
import { dateKeyOf, isDateKey } from '../../../../shared/records/dateKeys.ts';

export interface ChartRow {
  task: PlanningTask;
  level: number;
  isGroup: boolean;
  /** From 0 to 100. For a group, it is the average of its tasks. */
  progress: number;
}

/** Two date keys. The end is the day after the last one. */
export interface ChartRange {
  start: string;
  end: string;
}

export interface ScaleCell {
  x: number;
  width: number;
  label: string;
  nonWorking?: boolean;
}

export interface ChartScale {
  top: ScaleCell[];
  bottom: ScaleCell[];
  /** Weekends. */
  shading: { x: number; width: number }[];
  width: number;
}

type DayText = (day: string) => string;

export interface ChartBar {
  x: number;
  width: number;
}

/** If a day is narrower than this, the lower row of the scale shows weeks; below the next limit, months. */
const DAYS_FROM = 22;
const WEEKS_FROM = 7;
/** Korean letters are wider than Latin ones. */
const LETTERS = { wide: 11, narrow: 6.5 };
const SHORTEST_MONTH_DAYS = 28;
/** The labels of the upper row begin at the start of their cell, the others are centered. */
const TOP_PADDING = 12;
/** About 27 years. Longer charts would freeze the window. */
const MAX_CHART_DAYS = 10_000;
/** The year 10000 has no date key. The space after a task at the end of 9999 would reach it. */
const LAST_DATE_KEY = '9999-12-31';
const ROOT = '0';

interface PlacedTask extends ChartRow {
  parent: PlacedTask | null;
  isShown: boolean;
  /** The days of the task, or of all tasks below a group, and the sum of their progress. */
  days: number;
  progressSum: number;
}

/** Returns the visible tasks. Each follows its group. */
export function chartRows(tasks: readonly PlanningTask[]): ChartRow[] {
  const groups = groupIdsOf(tasks);
  const children = Map.groupBy(tasks, ({ parent }) => (groups.has(String(parent)) ? String(parent) : ROOT));
  const placed = new Map<string, PlacedTask>();
  const place = (task: PlanningTask, parent: PlacedTask | null): PlacedTask => {
    const isGroup = groups.has(task.id);
    const days = isGroup || task.type === 'milestone' ? 0 : taskDays(task).days;
    const [level, isShown] = parent ? [parent.level + 1, parent.isShown && parent.task.open] : [0, true];
    return { task, level, isGroup, progress: task.progress, parent, isShown, days, progressSum: days * task.progress };
  };
  // Tasks that are each other's parent are not below any root, so add them at the end. Tasks can be nested thousands of
  // levels deep, which is too deep for a recursive function.
  const waiting = [...(children.get(ROOT) ?? []), ...tasks].map((task) => place(task, null)).toReversed();
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const { id } = next.task;
    if (placed.has(id)) continue;
    placed.set(id, next);
    for (const child of (children.get(id) ?? []).toReversed()) waiting.push(place(child, next));
  }
  const rows = [...placed.values()];
  for (const row of rows.toReversed()) {
    if (row.isGroup && row.days) row.progress = Math.round(row.progressSum / row.days);
    if (!row.parent) continue;
    row.parent.days += row.days;
    row.parent.progressSum += row.progressSum;
  }
  return rows.filter(({ isShown }) => isShown);
}

/** Returns the range of the tasks, extended to at least the given number of days. */
export function chartRange(tasks: readonly PlanningTask[], leastDays: number, today = new Date()): ChartRange {
  const spans = tasks.map((task) => {
    const { start, end } = taskDays(task);
    return { start, end: addDaysToKey(end, -1) };
  });
  const range = chartDateRange(spans, today);
  const lastDay = dateKeyOf(range.end);
  const days = { start: dateKeyOf(range.start), end: isDateKey(lastDay) ? addDaysToKey(lastDay, 1) : LAST_DATE_KEY };
  const { start, end } = withoutMistypedYears(days, today);
  return { start, end: addDaysToKey(end, Math.max(0, leastDays - daysBetween(start, end))) };
}

/** If a task is in the year 0026, shows only the years around today. */
export function withoutMistypedYears({ start, end }: ChartRange, today = new Date()): ChartRange {
  if (daysBetween(start, end) <= MAX_CHART_DAYS) return { start, end };
  const earliest = addDaysToKey(dayOf(today), -MAX_CHART_DAYS / 2);
  const latest = addDaysToKey(dayOf(today), MAX_CHART_DAYS / 2);
  return { start: start > earliest ? start : earliest, end: end < latest ? end : latest };
}

export function barOf(task: PlanningTask, range: ChartRange, dayWidth: number): ChartBar {
  const { start, days } = taskDays(task);
  return { x: daysBetween(range.start, start) * dayWidth, width: days * dayWidth };
}

export function chartScale({ start, end }: ChartRange, dayWidth: number, language: string): ChartScale {
  const days = Array.from({ length: daysBetween(start, end) }, (_, index) => addDaysToKey(start, index));
  /** Uses the first label that fits. If the chart begins at the end of a month, the others would be cut. */
  const cells = (keyOf: DayText, labelsOf: readonly DayText[], padding = 0): ScaleCell[] =>
    [...Map.groupBy(days, keyOf).values()].map((group) => {
      const [first = start] = group;
      const width = group.length * dayWidth;
      const labels = labelsOf.map((labelOf) => labelOf(first));
      const label = labels.find((text) => textWidth(text) + padding <= width) ?? '';
      return { x: daysBetween(start, first) * dayWidth, width, label };
    });
  const formatted = (options: Intl.DateTimeFormatOptions) => {
    const format = new Intl.DateTimeFormat(language, { ...options, timeZone: 'UTC' });
    return (day: string) => format.format(new Date(day));
  };
  const month = (day: string) => day.slice(0, 7);
  const shortMonth = formatted({ month: 'short' });
  const byMonth = () => cells(month, [formatted({ year: 'numeric', month: 'short' }), shortMonth], TOP_PADDING);
  const width = days.length * dayWidth;
  const shading = dayWidth < WEEKS_FROM ? [] : weekendRanges(days, dayWidth);
  if (dayWidth >= DAYS_FROM) {
    const bottom = days.map(
      (day, index): ScaleCell => ({
        x: index * dayWidth,
        width: dayWidth,
        label: String(Number(day.slice(8))),
        ...(isWeekend(day) && { nonWorking: true }),
      }),
    );
    return { top: byMonth(), bottom, shading, width };
  }
  if (dayWidth >= WEEKS_FROM) {
    const monday = (day: string) => addDaysToKey(day, -((weekdayOf(day) + 6) % 7));
    const bottom = cells(monday, [(day) => `${Number(day.slice(5, 7))}/${Number(day.slice(8))}`]);
    return { top: byMonth(), bottom, shading, width };
  }
  const year = cells((day) => day.slice(0, 4), [formatted({ year: 'numeric' })], TOP_PADDING);
  const monthNumber = (day: string) => String(Number(day.slice(5, 7)));
  // All months use the same kind of label. Otherwise, only the wide ones, October to December, would have none.
  const monthLabel = [shortMonth, monthNumber].find(
    (labelOf) => textWidth(labelOf('2000-12-01')) <= SHORTEST_MONTH_DAYS * dayWidth,
  );
  return { top: year, bottom: cells(month, monthLabel ? [monthLabel] : []), shading, width };
}

/** Estimates the width of a text in the chart. */
export function textWidth(text: string): number {
  return [...text].reduce((sum, letter) => sum + (letter > '\u2e7f' ? LETTERS.wide : LETTERS.narrow), 0);
}

/** Returns the position of today, or null if it is outside the chart. */
export function todayX({ start, end }: ChartRange, dayWidth: number, today: string): number | null {
  return today >= start && today < end ? daysBetween(start, today) * dayWidth : null;
}

function weekendRanges(days: readonly string[], dayWidth: number): ChartScale['shading'] {
  const ranges: ChartScale['shading'] = [];
  for (const [index, day] of days.entries()) {
    if (!isWeekend(day)) continue;
    const last = ranges.at(-1);
    if (last && last.x + last.width === index * dayWidth) last.width += dayWidth;
    else ranges.push({ x: index * dayWidth, width: dayWidth });
  }
  return ranges;
}

/** A task, milestone or summary in the Gantt chart of a board. */

import { isSameValue } from '../../board/content/plainValues.ts';
import { dateKeyOf, isDateKey } from '../../records/dateKeys.ts';
import { finiteNumberOf, type LooseRecord, recordOf, textOf } from '../../records/looseValues.ts';
import { clampNumber } from '../../records/numbers.ts';
import { addDays, addDaysToKey, dayOf, timeOf } from './planningDates.ts';
import { createPlanningId, normalizePlanningColor, planningIdOf, planningText } from './planningValues.ts';

export interface PlanningTask {
  id: string;
  text: string;
  /**
   * A date key, so that a task is on the same days in every time zone. Planning from other programs can contain times.
   */
  start: string;
  /** The day after the last one. */
  end: string;
  /** In days. A milestone has one day. */
  duration: number;
  /** From 0 to 100. */
  progress: number;
  type: PlanningTaskType;
  /** The number 0 is the root. */
  parent: string | 0;
  /** Whether the tasks below it are shown. */
  open: boolean;
  status: string;
  assignee: string;
  description: string;
  color: string;
  createdAt: string;
  updatedAt: string;
  trade?: string;
}

export type PlanningTaskType = 'task' | 'milestone' | 'summary';

export interface PlanningTaskForm {
  id: string;
  text: string;
  milestone: boolean;
  startKey: string;
  duration: number;
  assignee: string;
  /** "0" is the root. */
  parent: string;
  description: string;
}

const DAY = 86_400_000;
/** 100 years, so that every end date can be shown in the calendar. */
const MAX_DURATION = 36_525;
const TYPES = ['task', 'milestone', 'summary'] as const;

/** Marks the task as changed. Use `readPlanningTask` for stored tasks, otherwise all of them would look changed. */
export function normalizePlanningTask(partial: unknown, now = new Date()): PlanningTask {
  return { ...readPlanningTask(partial, now), updatedAt: now.toISOString() };
}

export function readPlanningTask(stored: unknown, now = new Date()): PlanningTask {
  const given = recordOf(stored);
  const type = TYPES.find((known) => known === given.type) ?? 'task';
  const start = timeOf(given.start) ?? now;
  const duration = type === 'milestone' ? 1 : durationOf(given, start);
  const trade = textOf(given.trade);
  return {
    id: planningIdOf(given.id) || createPlanningId('task'),
    text: planningText(given.text),
    start: momentText(given.start, start),
    end: endOf(given, start) ?? endAfter(given.start, start, duration),
    duration,
    progress: clampNumber(finiteNumberOf(given.progress) ?? 0, 0, 100),
    type,
    parent: planningIdOf(given.parent) || 0,
    open: given.open !== false,
    status: textOf(given.status) || 'planned',
    assignee: planningText(given.assignee),
    description: planningText(given.description),
    color: normalizePlanningColor(given.color),
    createdAt: (timeOf(given.createdAt) ?? now).toISOString(),
    updatedAt: (timeOf(given.updatedAt) ?? now).toISOString(),
    ...(trade && { trade }),
  };
}

export function createQuickTask({
  text,
  start,
  days,
  milestone = false,
  trade,
  color,
  now = new Date(),
}: {
  text: string;
  start: Date;
  days: number;
  milestone?: boolean;
  trade?: string;
  color?: string;
  now?: Date;
}): PlanningTask {
  const duration = milestone ? 1 : days;
  const type = milestone ? 'milestone' : 'task';
  const first = dateKeyOf(start);
  const span = { start: first, end: addDaysToKey(first, duration), duration };
  return normalizePlanningTask({ text, ...span, type, trade, color, createdAt: now.toISOString() }, now);
}

/** Combines the task from the chart component with the stored one. */
export function storedTaskFromChart(chartTask: unknown, stored: unknown, now = new Date()): PlanningTask {
  const chart = recordOf(chartTask);
  const before = recordOf(stored);
  const taken = Object.fromEntries(
    CHART_FIELDS.flatMap((key) => (chart[key] === undefined ? [] : [[key, chart[key]]])),
  );
  // The component turns every task with children into a summary.
  const keepsType = chart.type === 'summary' && before.type;
  const type = keepsType || chart.type || before.type;
  // If the user has deleted the description, it stays empty.
  const description = (chart.description || chart.details) ?? chart.description ?? before.description;
  return normalizePlanningTask({ ...before, ...taken, type, description }, now);
}

export function planningTaskForm(task: unknown, now = new Date()): PlanningTaskForm {
  const { id, text, type, start, duration, assignee, parent, description } = readPlanningTask(task, now);
  return {
    id,
    text,
    milestone: type === 'milestone',
    startKey: dayOf(start),
    duration,
    assignee,
    parent: String(parent),
    description,
  };
}

/** Ignores the time of the last change. */
export function isSameTask(first: PlanningTask, second: PlanningTask): boolean {
  return isSameValue({ ...first, updatedAt: null }, { ...second, updatedAt: null });
}

export function hasSameSchedule(first: PlanningTask, second: PlanningTask): boolean {
  const isSameTime = (one: string, other: string) => timeOf(one)?.getTime() === timeOf(other)?.getTime();
  return (
    isSameTime(first.start, second.start) && isSameTime(first.end, second.end) && first.duration === second.duration
  );
}

const CHART_FIELDS = [
  'id',
  'text',
  'start',
  'end',
  'duration',
  'progress',
  'parent',
  'open',
  'status',
  'assignee',
  'color',
  'createdAt',
  'updatedAt',
];

/** Returns the given duration or calculates it from the start and end. */
function durationOf(given: LooseRecord, start: Date): number {
  const end = timeOf(given.end);
  const days = finiteNumberOf(given.duration) || (end ? Math.round((end.getTime() - start.getTime()) / DAY) : 1);
  return Math.min(MAX_DURATION, days > 0 ? days : 1);
}

/** Returns null if the end is before the start. */
function endOf(given: LooseRecord, start: Date): string | null {
  const end = timeOf(given.end);
  return end && end >= start ? momentText(given.end, end) : null;
}

function endAfter(givenStart: unknown, start: Date, duration: number): string {
  if (isDateKey(givenStart)) return addDaysToKey(givenStart, Math.ceil(duration));
  return addDays(start, duration).toISOString();
}

function momentText(given: unknown, time: Date): string {
  return isDateKey(given) ? given : time.toISOString();
}

/** Merges the upcoming events and tasks of several projects. */

import type { UpcomingPlanning } from '../../../shared/channels/home.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { normalizeCalendarEvent } from '../../../shared/pages/planning/calendarEvent.ts';
import { readPlanningTask } from '../../../shared/pages/planning/planningTask.ts';
import { lastDayOf, taskDays } from '../../../shared/pages/planning/taskSchedule.ts';
import { eventDays } from '../../documents/planning/calendar/monthEntries.ts';
import { formatEventTimes } from '../../documents/planning/dayLabels.ts';
import { type ItemState, type ItemSummary, summaryOfItem } from '../../documents/planning/planningItems.ts';
import { i18n } from '../../locales/index.ts';

export interface UpcomingItem extends ItemSummary {
  kind: 'event' | 'task';
  id: string;
  boardId: ProjectId;
  title: string;
  color: string;
  isMilestone: boolean;
  /** When it starts, such as "09:00". Empty for tasks and all-day events. */
  time: string;
  state: ItemState;
}

/** Leaves out past items. Overdue tasks come first, then the others by date. */
export function upcomingItems(boards: readonly UpcomingPlanning[], today: string): UpcomingItem[] {
  return boards
    .flatMap(({ boardId, calendarEvents, ganttTasks }) => [
      ...calendarEvents.map((row) => {
        const event = normalizeCalendarEvent(row);
        const { first, last } = eventDays(event);
        const { id, title, color, status } = row;
        // On phones, there is no space for the end.
        const time = formatEventTimes({ ...event, end: '' }, i18n.language);
        const entry = { kind: 'event', id, boardId, title, color, isMilestone: false, time } as const;
        return itemOf(entry, first, last, status, today);
      }),
      ...ganttTasks.map((row) => {
        const { id, text: title, color, type, status, progress } = row;
        const task = readPlanningTask(row);
        const isMilestone = type === 'milestone';
        const entry = { kind: 'task', id, boardId, title, color, isMilestone, time: '' } as const;
        return itemOf(entry, taskDays(task).start, lastDayOf(task), progress === 100 ? 'done' : status, today);
      }),
    ])
    .filter(({ state }) => state !== 'over')
    .toSorted(
      (a, b) =>
        compare(b.late, a.late) ||
        compare(a.startKey, b.startKey) ||
        compare(a.time, b.time) ||
        compare(a.title, b.title),
    );
}

/** Returns the number of items on each day. */
export function countByDay(items: readonly UpcomingItem[], days: readonly string[]): Map<string, number> {
  return new Map(
    days.map((day) => [day, items.filter(({ startKey, lastKey }) => startKey <= day && day <= lastKey).length]),
  );
}

function itemOf(
  entry: Omit<UpcomingItem, keyof ItemSummary | 'state'>,
  startKey: string,
  lastKey: string,
  status: string,
  today: string,
): UpcomingItem {
  return { ...entry, ...summaryOfItem(startKey, lastKey, { kind: entry.kind, isDone: status === 'done', today }) };
}

function compare<Value extends string | number>(first: Value, second: Value): number {
  return Number(first > second) - Number(first < second);
}

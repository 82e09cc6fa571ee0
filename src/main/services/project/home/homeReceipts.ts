/** Converts the rows of the home figures to the records that the screens show. */

import { z } from 'zod';
import type { ReviewOpenCount, UpcomingPlanning } from '../../../../shared/channels/home.ts';
import type { BoardListSummary } from '../../../../shared/channels/project.ts';
import { isDateKey } from '../../../../shared/records/dateKeys.ts';
import { listOfValid } from '../../../../shared/records/validEntries.ts';

/**
 * Applies to the calendar events and tasks of one board together, not to each list.
 */
const MAX_ITEMS = 50;

/** Counts characters as a reader does, not UTF-16 code units. */
const textUpTo = (longest: number) => z.string().refine((text) => [...text].length <= longest);
const labelUpTo = (longest: number) =>
  textUpTo(longest)
    .nullable()
    .transform((text) => text ?? '');
/**
 * Does not refuse anything: other types become empty text and long text is cut, here by UTF-16
 * code units. A bad colour or status therefore does not cost the item its place.
 */
const cutTo = (longest: number) =>
  z.preprocess((value) => (typeof value === 'string' ? value.slice(0, longest) : ''), z.string());
/**
 * Accepts numbers and numeric text, such as '3'. The pattern needs a visible character, because
 * `Number('')` and `Number(' ')` are 0 and a blank would pass as a real count. Text such as 'x'
 * becomes NaN and fails the check below.
 */
const count = z
  .union([z.number(), z.string().regex(/\S/).transform(Number)])
  .refine((value) => Number.isSafeInteger(value) && value >= 0);
const day = z.string().refine(isDateKey);
const isTime = (text: string) => !Number.isNaN(Date.parse(text));
/** A date, or a date with a time. It is shown exactly as it was planned. */
const planned = z
  .string()
  .max(40)
  .regex(/^\d{4}-\d{2}-\d{2}(T|$)/)
  .refine(isTime);

const item = {
  id: textUpTo(200).min(1),
  start: planned,
  end: z.union([planned, z.literal('').transform(() => null), z.null()]),
  status: cutTo(40),
  color: cutTo(80),
};
const event = z.object({
  ...item,
  title: labelUpTo(200),
  allDay: z.preprocess((value) => value === true, z.boolean()),
});
const task = z.object({
  ...item,
  text: labelUpTo(200),
  type: z.enum(['task', 'summary', 'milestone']),
  progress: z.number().min(0).max(100).nullable(),
});

/**
 * A count of 0 fails here, so that row is dropped. The time is converted to UTC in one fixed
 * format, which lets the reader sort by comparing text.
 */
export const reviewCountRow = z
  .object({
    board_id: z.string(),
    scope: z.enum(['shared', 'team']),
    open_count: count.refine((value) => value >= 1),
    latest_open_at: z.string().refine(isTime),
    read_only: z.boolean(),
  })
  .transform(
    (row): ReviewOpenCount => ({
      boardId: row.board_id,
      scope: row.scope,
      openCount: row.open_count,
      latestOpenAt: new Date(row.latest_open_at).toISOString(),
      readOnly: row.read_only,
    }),
  );

/**
 * Invalid items are dropped before the sum is checked, so 50 valid events and one invalid one
 * pass, while 51 valid ones fail the whole board.
 */
export const upcomingPlanningRow = z
  .object({
    board_id: z.string(),
    calendar_events: listOfValid(event),
    gantt_tasks: listOfValid(task),
    truncated: z.boolean(),
    read_only: z.boolean(),
  })
  .refine((row) => row.calendar_events.length + row.gantt_tasks.length <= MAX_ITEMS)
  .transform(
    (row): UpcomingPlanning => ({
      boardId: row.board_id,
      calendarEvents: row.calendar_events,
      ganttTasks: row.gantt_tasks,
      truncated: row.truncated,
      readOnly: row.read_only,
    }),
  );

/**
 * Null stays null and is not turned into 0, so the caller can tell a withheld figure from an empty
 * one.
 */
const counts = {
  board_id: z.string(),
  calendar_count: count,
  gantt_count: count,
  page_count: count.nullable(),
  sheet_count: count.nullable(),
  slide_count: count.nullable(),
  // Older servers do not have these two columns.
  canvas_count: count.nullable().default(null),
  doc_count: count.nullable().default(null),
};
/**
 * `next_kind` and `next_start` are either both null or both set; a row with just one of them fits
 * neither form.
 */
const nothingNext = { next_kind: z.null(), next_start: z.null() };
const next = { next_kind: z.enum(['event', 'task']), next_start: day, next_title: labelUpTo(80) };

export const listSummaryRow = z
  .union([z.object({ ...counts, ...nothingNext }), z.object({ ...counts, ...next })])
  .transform(
    (row): BoardListSummary => ({
      boardId: row.board_id,
      calendar: row.calendar_count,
      gantt: row.gantt_count,
      docs: row.page_count,
      sheets: row.sheet_count,
      slides: row.slide_count,
      boards: row.canvas_count,
      officeDocs: row.doc_count,
      next: row.next_kind && { kind: row.next_kind, title: row.next_title, start: row.next_start },
    }),
  );

/** Reads the tasks in typed or pasted text: a table with columns, or a list with dates and durations in its lines. */
import { textToLines } from '../../../../shared/board/table/tableTransfer.ts';
import { isDayOff } from '../../../../shared/pages/planning/holidays.ts';
import {
  addDaysToKey,
  daysBetween,
  FOUR_MONTHS_DAYS,
  searchStart,
} from '../../../../shared/pages/planning/planningDates.ts';
import type { PlanningTask } from '../../../../shared/pages/planning/planningTask.ts';
import { lastDayOf, taskDays } from '../../../../shared/pages/planning/taskSchedule.ts';
import { dateKeyOf, isDateKey, readDateKey } from '../../../../shared/records/dateKeys.ts';
import { withNumericDates } from '../../dateText.ts';
import { hasUnit, readDuration } from './readDuration.ts';
import { readPeriod } from './readPeriod.ts';

export interface QuickTask {
  name: string;
  /** A date key. Without it, the task begins after the others. */
  start?: string;
  days?: number;
  assignee?: string;
}

export const MAX_NAME_LENGTH = 200;

/** Returns where to look for the first date without a year, so that it suits the tasks of the project. */
export function searchStartFor(tasks: readonly PlanningTask[]): string {
  const recent = searchStart([today()], FOUR_MONTHS_DAYS);
  const first = tasks.map((task) => taskDays(task).start).toSorted()[0];
  const last = tasks.map(lastDayOf).toSorted().at(-1);
  // Somebody who reuses last year's schedule types the days of this one.
  if (!first || !last || last < searchStart([today()])) return recent;
  // New tasks can be up to a month before the first one and after the last one.
  const [start = recent] = [recent, addDaysToKey(first, -30)].toSorted();
  return [start, addDaysToKey(last, -335)].toSorted().at(-1) ?? start;
}

/**
 * Without headings, only columns with a known assignee contain persons. All other texts become part of the names. Without a
 * year, the first date is the next such day after `from`.
 */
export function readTasks(text: string, known: ReadonlySet<string>, from = searchStartFor([])): QuickTask[] {
  // Documents from other programs contain other characters for "~".
  const table = textToLines(text.replace(/[～〜∼]/g, '~'));
  // A copied cell can contain a whole list.
  const filled = table.flat().filter((cell) => cell.trim());
  const hasLists = filled.length === 1 || (filled.some((cell) => cell.includes('\n')) && filled.every(isDatedList));
  const lines = hasLists ? filled.flatMap((cell) => cell.split('\n').map((line) => [line])) : table;
  // Names have a single line, but cells can contain more.
  const cells = lines.map((line) => line.map((cell) => cell.trim().replace(/\n\s*/g, ' ')));
  const headings = cells.find(isHeadingRow) ?? [];
  // "마감" can also be the finish of the walls.
  const hasStart = headings.some((heading) => /^(시작|착수|착공)/.test(heading));
  const dateTexts = headings.map((heading, column) => {
    if (!isDateHeading(heading) || (heading === '마감' && !hasStart)) return null;
    const dates = cells.map((row) => row[column] ?? '');
    if (headings.filter(isDateHeading).length > 1 || !hasDayRanges(dates)) return '$1/$2';
    // Without the month, the user must add it.
    return dates.some((date) => /\d[/월]/.test(date)) ? '$1일~$2일' : null;
  });
  const rows = cells.map((row) => row.map((cell, column) => cell.replace(MONTH_AND_DAY, dateTexts[column] ?? '$&')));
  const assignees = headings.findIndex(isAssigneeHeading);
  // A name in the first cell is that of the task.
  const findKnown = (row: readonly string[]) => row.findIndex((cell, column) => column > 0 && known.has(cell));
  const likelyAssignees = headings.length > 0 ? -1 : Math.max(...rows.map(findKnown));
  const findPerson = (row: readonly string[]) => {
    const person = assignees < 0 ? findKnown(row) : assignees;
    // Rows without a person can have a date in this column.
    return person < 0 && /^\D*\p{L}/u.test(withNumericDates(row[likelyAssignees] ?? '')) ? likelyAssignees : person;
  };
  const isLength = (cell: string, column: number) =>
    isLengthHeading(headings[column] ?? '') && readDuration(cell) !== null;
  const isLengthWithUnit = (cell: string, column: number) =>
    column > 0 && !isHeading(headings[column] ?? '') && hasUnit(cell);
  /** The last date. The following ones can leave out its year and month. */
  let previous = '';
  let first = '';
  /** The numbers in texts such as "14일", which can be durations or days of the month. */
  const unclearDays = new Map<QuickTask, string>();
  // Long tables repeat their headings on each page.
  const tasks = rows.flatMap((row) => {
    if (isHeadingRow(row) || TOTAL.test(row.find(Boolean) ?? '')) return [];
    const person = findPerson(row);
    const length = row.some(isLength) ? row.findIndex(isLength) : row.findIndex(isLengthWithUnit);
    const isText = (cell: string, column: number) =>
      column !== person &&
      column !== length &&
      !isLength(cell, column) &&
      !PREDECESSOR_HEADING.test(headings[column] ?? '');
    const texts = row.filter(isText);
    const isLine = texts.filter(Boolean).length === 1;
    const start = previous ? searchStart([first, previous], FOUR_MONTHS_DAYS) : from;
    const task = (isLine ? readDatedLine(texts.join(''), start, previous) : readDatedRow(texts, start, previous)) ?? {
      name: texts.join(' '),
    };
    previous = task.start ?? previous;
    first ||= previous;
    const line = isLine ? (splitLength(task.name) ?? findLength(task.name)) : null;
    const name = (line?.text ?? task.name).trim().slice(0, MAX_NAME_LENGTH);
    const lengthText = line?.length ?? row[length] ?? '';
    const days = readDuration(lengthText);
    const assignee = row[person];
    // A task with a single date takes place on that day.
    const usualDays = task.start && { days: 1 };
    if (!name) return [];
    const read = { ...usualDays, ...(days && { days }), ...task, name, ...(assignee && { assignee }) };
    const [, unclearDay] = /^(\d{1,2})일$/.exec(lengthText) ?? [];
    if (unclearDay && !read.start && !isLengthHeading(headings[length] ?? '') && !name.includes(lengthText))
      unclearDays.set(read, unclearDay);
    return read;
  });
  // Only beside days without a month, such as "15일~22일", "14일" can be a date. The 20 days of "가구 제작 20일" can overlap
  // other tasks.
  const omitsMonths = rows.flat().some((cell) => DAY_OF_MONTH.test(cell.replace(/\d{1,2}월 ?\d{1,2}일/g, '')));
  return omitsMonths ? withSingleDays(tasks, unclearDays) : tasks;
}

/**
 * In "철거 1월 11일~13일, 설비 14일, 목공 15일~22일", the single day is a date. Returns the same tasks if one of the numbers doesn't
 * fit between the dates around it, because all of them are durations then.
 */
function withSingleDays(tasks: QuickTask[], unclearDays: ReadonlyMap<QuickTask, string>): QuickTask[] {
  const dated: QuickTask[] = [];
  let end = '';
  let isAfterSingle = false;
  let isBetween = false;
  /** The day after the tasks so far if the numbers were durations. */
  let free = '';
  for (const task of tasks) {
    const day = unclearDays.get(task);
    const start = day ? dayNear(day, end) : task.start;
    if (!day && !start) {
      dated.push(task);
      continue;
    }
    const isUnclear = day !== undefined || isAfterSingle;
    if (!start || (isUnclear && (!end || start < end))) return tasks;
    dated.push(day ? { ...task, start, days: 1 } : task);
    isBetween ||= isAfterSingle && !day && start < free;
    isAfterSingle = day !== undefined;
    end = addDaysToKey(start, day ? 0 : (task.days ?? 1) - 1);
    free = day ? addDaysToKey(free, Number(day)) : addDaysToKey(end, 1);
  }
  return isBetween ? dated : tasks;
}

/** Returns the tasks whose dates the user may expect: beside dated tasks, or with something like a date in their names. */
export function namesWithoutDate(tasks: readonly QuickTask[]): string[] {
  const isDated = tasks.some(({ start }) => start);
  return tasks.flatMap(({ name, start, days }) =>
    !start && (isDated || (!days && MAYBE_DATE.test(withNumericDates(name)))) ? [name] : [],
  );
}

/** Whether each line has a date and a name. */
const isDatedList = (cell: string) =>
  cell
    .trim()
    .split('\n')
    .every((line) => MAYBE_DATE.test(withNumericDates(line)) && /\p{L}{2}/u.test(line));

/** Whether a column with "1-3" and "4-6" contains periods without their month. As dates, these would be months apart. */
function hasDayRanges(column: readonly string[]): boolean {
  const pairs = column.flatMap((cell) => {
    const [, first, last] = MONTH_AND_DAY.exec(cell) ?? [];
    return first && last ? [[Number(first), Number(last)] as const] : [];
  });
  return (
    pairs.length > 1 && pairs.every(([first, last], index) => first <= last && first > (pairs[index - 1]?.[1] ?? 0))
  );
}

const MAYBE_DATE = /\d\/\d|\d[월일]/;

/** Separates the name from the duration at the end, as in "Tiles 3 days" or "Paint (2일)". Returns null for other lines. */
function splitLength(line: string): { text: string; length: string } | null {
  if (line.length > MAX_NAME_LENGTH) return null;
  const [, text = '', marks = '', length = ''] = /^(.+?)([\s:,(–-]*[\s:,(])(\d+ ?\p{L}+)\)?$/u.exec(line) ?? [];
  // In unreadable dates such as "2월 30일" and "3/9(화) - 5일", the last number is a day of the month.
  const isDate = /[월~]\s*$|\d일?( ?\(.\))?\s*[–-]\s*$/.test(text + marks);
  if (!hasUnit(length) || isDate) return null;
  // In "Tiles (bathroom, 3 days)", the duration ends a longer remark.
  return { text: /\([^)]*$/.test(text) ? `${text})` : text, length };
}

/** Finds the duration in "목공 5일 김반장". It stays in the name, because it can also mean something else. */
function findLength(line: string): { text: string; length: string } | null {
  if (line.length > MAX_NAME_LENGTH) return null;
  const starts = [...line.matchAll(/\s(?!(?:뒤|후|전)(?:에|까지|\s|$))/g)].map(({ index }) => line.slice(0, index));
  const length = starts.map((start) => splitLength(start)?.length).find(Boolean);
  return length ? { text: line, length } : null;
}

const TOTAL = /^((총 ?합|총|합|소)? ?계|총 ?(공사 ?)?(일수|기간)|((sub|grand) ?)?total)$/i;

/** Words such as "착공" and "Start" are also common names of tasks, so one of them beside another text isn't enough. */
function isHeadingRow(row: readonly string[]): boolean {
  if (row.filter(Boolean).length < 2 || row.some((cell) => /^\d/.test(cell))) return false;
  return row.some(isAssigneeHeading) || row.filter(isHeading).length > 1;
}

const isHeading = (cell: string) => HEADING.test(cell.replace(REMARK, ''));
const isAssigneeHeading = (cell: string) => ASSIGNEE_HEADING.test(cell.replace(REMARK, ''));
const ASSIGNEE_HEADING =
  /^(담당자?|작업자|시공자|담당 ?업체|업체명?|자원 ?이름|assignee|assigned to|owner|contractor|resource names?)$/i;
const isLengthHeading = (cell: string) => LENGTH_HEADING.test(cell.replace(REMARK, ''));
const LENGTH_HEADING = /^(기간|공기|일수|(공사|작업|소요) ?(일수|기간)|duration|period|days)$/i;
const isDateHeading = (cell: string) => DATE_HEADING.test(cell.replace(REMARK, ''));
// "착공" can be a task, and "완료" its status.
const DATE_HEADING =
  /^((시작|착수|착공|종료|준공|마감)( ?(일자?|날짜))?|완료 ?(일자?|날짜)|날짜|일자|(start|end|finish|due)( date)?|date)$/i;
/** Its cells contain the row numbers of other tasks. */
const PREDECESSOR_HEADING = /^(선행 ?작업|predecessors?)$/i;
const HEADING = new RegExp(
  `^(${[
    'no\\.?|번호|순번|구분|(세부 ?)?(공종|공정|공사|작업|내용)( ?(명|이름|내용))?|항목|위치|비고|상태|진행률|공정률|일정',
    '(task|item|activity|trade)( name)?|name|description|notes?|remarks?|status|progress',
    DATE_HEADING.source.slice(1, -1),
    PREDECESSOR_HEADING.source.slice(1, -1),
    LENGTH_HEADING.source.slice(1, -1),
  ].join('|')})$`,
  'i',
);

/** Reads a line such as "3/2~3/5 Tiles". Returns null for lines without a date. */
function readDatedLine(line: string, from: string, previous: string): QuickTask | null {
  const read = (text: string) => readDatedCells(splitLine(text, from));
  return read(line) ?? (previous ? read(completeDay(line, previous)) : null);
}

/** Adds the year and the month to a text such as "3일(수) 조명". After "2/26", that day is in March. */
function completeDay(line: string, previous: string): string {
  return line.replace(DAY_OF_MONTH, (day) => dayNear(day, previous) ?? day);
}

function dayNear(day: string, previous: string): string | null {
  const [key, later] = [0, HALF_MONTH_DAYS].map((days) =>
    readDateKey(`${addDaysToKey(previous, days).slice(0, 7)}-${day}`),
  );
  return (key && daysBetween(key, previous) > HALF_MONTH_DAYS ? later : key) ?? null;
}

function readDatedRow(row: readonly string[], from: string, previous: string): QuickTask | null {
  let start = from;
  const remarks: string[] = [];
  const cells = row.flatMap((cell) => {
    const period = readPeriod(cell, start) ?? (previous ? readPeriod(completeDay(cell, previous), start) : null);
    if (!period) return cell;
    if (period[0]) start = searchStart([period[0]]);
    const isTime = (text: string) => isDateKey(text) || hasUnit(withoutParentheses(text));
    remarks.push(...period.filter((text) => !isTime(text)));
    return period.filter(isTime);
  });
  return readDatedCells([...cells, ...remarks]);
}

const today = () => dateKeyOf(new Date());

/**
 * Reads the first day, perhaps followed by the last day and the number of days. The other cells are the name. Returns null
 * without a date, and with further dates, such as the planned and the actual days.
 */
function readDatedCells(row: readonly string[]): QuickTask | null {
  // Some tables have a column with "~" between the days.
  const cells = row.filter((cell) => /[^~–-]/.test(cell));
  const first = cells.findIndex(isDateKey);
  const [start, next = '', afterNext = ''] = first < 0 ? [] : cells.slice(first);
  if (!start) return null;
  const end = isDateKey(next) ? next : null;
  const length = withoutParentheses(end ? afterNext : next);
  const hasLength = !AMOUNT.test(length) && (end ? isLengthOf(length, start, end) : readDuration(length) !== null);
  const texts = cells.toSpliced(first, [start, end, hasLength].filter(Boolean).length);
  if (texts.length > 1 && ROW_NUMBER.test(texts[0] ?? '')) texts.shift();
  const isUnclear = texts.some((cell) => isDateKey(cell) || HALF_PERIOD.test(cell)) || (end && end < start);
  if (texts.length === 0 || isUnclear) return null;
  const days = end ? daysBetween(start, end) + 1 : readDuration(hasLength ? length : '');
  return { name: texts.join(' '), start, ...(days && { days }) };
}

/** Separates the name from the days, as in "Tiles 1/11~1/13". */
function splitLine(line: string, from: string): string[] {
  // Somebody may paste a whole article, where the search would take long.
  if (line.length > MAX_NAME_LENGTH) return [line];
  const text = withoutMarks(line);
  // In "3/2, 8", the second number is a day, too.
  const gaps = [...text.matchAll(/^|\s+(?<![\d일)],\s+(?=\d))|(?=\(\d)/g)].map(({ index }) => index);
  const starts = gaps.filter(
    (gap) => DATE_START.test(withNumericDates(text.slice(gap))) && !NUMBERED.test(text.slice(0, gap)),
  );
  // Dates can contain spaces, so the longest text comes first.
  for (const end of [text.length, ...gaps.toReversed()]) {
    for (const start of starts.filter((each) => each < end)) {
      const days = readPeriod(withoutParentheses(withoutMarks(text.slice(start, end))), from);
      if (days) return [...splitLine(text.slice(0, start), from), ...days, ...splitLine(text.slice(end), from)];
    }
  }
  return [text];
}

/** Removes bullets, and marks between the name and the days. */
const withoutMarks = (text: string) => text.replace(/^[\s:,•·*–-]+|[\s:,•·*–-]+$/g, '');

const withoutParentheses = (text: string) => text.replace(/^\((.*)\)$/, '$1');

/** Some lists count only the working days. Any other number without a unit is something else, such as the workers. */
function isLengthOf(cell: string, start: string, end: string): boolean {
  if (hasUnit(cell)) return true;
  const length = readDuration(cell);
  const days = daysBetween(start, end) + 1;
  if (length === null || length > days) return false;
  let working = 0;
  // Stop early, because the end can be far away, such as 9999-12-31 for an open end.
  for (let day = 0; day < days && working <= length; day += 1) {
    if (!isDayOff(addDaysToKey(start, day))) working += 1;
  }
  return length >= working;
}

/** Beside a date, numbers such as "2000" and "2.4" are prices or measurements, not days. */
const AMOUNT = /^(\d{4,}|\d+\.\d+)$/;
/** The first cell of many lists. */
const ROW_NUMBER = /^\d+\.?$/;

const DATE_START = /^[\s:,•·*–-]*\(?(?:(?:from|on) )?\d+[-/.년월]/i;
/** These names need the numbers that follow, as in "Phase 1/2" and "거실 층고 2.3~2.7". "By Mar 2" is a deadline. */
const NUMBERED = /^(?:phase|part|step)\s*$|(?:^|\s)(?:by|until)\s*$|(?:층고|천[장정]고|높이|두께)\s*$/i;
/** What remains of "3월 2일 ~ 미정" and "3월 2일 까지" without the day. */
const HALF_PERIOD = /^(~|까지)|~$/;
/** A day without a month at the start of a line, with its weekday, or before the last day. "3일 뒤 검수" is something else. */
const DAY_OF_MONTH =
  /^\d{1,2}(?=(?:, ?\d{1,2})*일(?:[(~,–-]| (?!동안|(?:뒤|후|전)(?:에|까지|\s|$))))|(?<=\s)\d{1,2}(?=일 ?(?:\([월화수목금토일]\)|[~–-] ?\d{1,2}일))/;
const HALF_MONTH_DAYS = 15;
/** Sheets show "1월 4일" as "1-4". Without a heading for dates, such numbers can be anything. */
const MONTH_AND_DAY = /^(\d{1,2})[-.] ?(\d{1,2})(?=\.?\s*(?:$|[(~–-]))(?![-.] ?\d)/;
/** Such as the unit in "공기(일)". */
const REMARK = / ?\([^)]*\)$/;

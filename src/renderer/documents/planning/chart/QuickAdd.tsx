import { CircleArrowRight } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { isDayOff } from '../../../../shared/pages/planning/holidays.ts';
import { addDaysToKey, daysBetween, nearestDay } from '../../../../shared/pages/planning/planningDates.ts';
import { PLANNING_TRADES } from '../../../../shared/pages/planning/planningValues.ts';
import { dateKeyOf, readDateKey } from '../../../../shared/records/dateKeys.ts';
import { ActionMenu, Button } from '../../../ui/index.ts';
import styles from './GanttPage.module.css';
import { readDuration } from './readDuration.ts';

export type Trade = (typeof PLANNING_TRADES)[number];

export interface QuickTask {
  name: string;
  /** A date key. Without it, the task begins after the others. */
  start?: string;
  days?: number;
  assignee?: string;
}

interface QuickAddProps {
  text: string;
  onType: (text: string) => void;
  onAdd: (tasks: readonly QuickTask[], trade?: Trade) => void;
  /** The persons and companies that already have tasks. Pasted rows can name them without a heading. */
  assignees: ReadonlySet<string>;
  hint: string | undefined;
  /** Whether the field has the focus when it appears. */
  hasFocus: boolean;
  onFocus: (hasFocus: boolean) => void;
}

const MAX_NAME_LENGTH = 200;

/** Adds a task with only a name, or one of the common trades. */
export function QuickAdd({ text, onType, onAdd, assignees, hint, hasFocus, onFocus }: QuickAddProps) {
  const { t } = useTranslation('canvas');
  return (
    <div className={styles.quickAdd}>
      <input
        aria-label={t('planning.quickAdd')}
        placeholder={t('planning.quickAdd')}
        data-unchanged={text === '' || undefined}
        value={text}
        maxLength={MAX_NAME_LENGTH}
        // biome-ignore lint/a11y/noAutofocus: the user is adding tasks
        autoFocus={hasFocus}
        onFocus={() => onFocus(true)}
        onBlur={() => onFocus(false)}
        onChange={({ currentTarget }) => onType(currentTarget.value)}
        onPaste={(event) => {
          const { selectionStart, selectionEnd } = event.currentTarget;
          const pasted = event.clipboardData.getData('text/plain');
          const joined = text.slice(0, selectionStart ?? 0) + pasted + text.slice(selectionEnd ?? 0);
          const tasks = readTasks(joined, assignees);
          // The browser would join the lines of a list, or a name and its dates, to a single name.
          const isList =
            pasted.trim().includes('\n') || tasks.some(({ start, days, assignee }) => start || days || assignee);
          if (tasks.length === 0 || !isList) return;
          event.preventDefault();
          onAdd(tasks);
          onType('');
        }}
        onKeyDown={(event) => {
          event.stopPropagation();
          if (event.key !== 'Enter' || event.nativeEvent.isComposing || !text.trim()) return;
          const tasks = readTasks(text, assignees);
          // A name such as "Total" would be left out of a pasted list.
          onAdd(tasks.length > 0 ? tasks : [{ name: text.trim() }]);
          onType('');
        }}
      />
      <ActionMenu
        align="start"
        groups={() => [
          {
            entries: PLANNING_TRADES.map((trade) => ({
              label: t(`planning.trades.${trade}`),
              run: () => onAdd([{ name: t(`planning.trades.${trade}`) }], trade),
            })),
          },
        ]}
      >
        <Button size="sm" icon={CircleArrowRight}>
          {t('planning.addTrade')}
        </Button>
      </ActionMenu>
      {hint && <p>{hint}</p>}
    </div>
  );
}

/** Without headings, only columns with a known assignee contain persons. All other texts become part of the names. */
function readTasks(text: string, known: ReadonlySet<string>): QuickTask[] {
  // Documents from other programs contain other characters for "~".
  const lines = text.replace(/[～〜∼]/g, '~').split(/\r?\n/);
  const rows = lines.map((line) => line.split('\t').map((cell) => cell.trim()));
  const headings = rows.find(isHeadingRow) ?? [];
  const assignees = headings.findIndex(isAssigneeHeading);
  // A name in the first cell is that of the task.
  const findKnown = (row: readonly string[]) => row.findIndex((cell, column) => column > 0 && known.has(cell));
  const likelyAssignees = headings.length > 0 ? -1 : Math.max(...rows.map(findKnown));
  const findPerson = (row: readonly string[]) => {
    const person = assignees < 0 ? findKnown(row) : assignees;
    // Rows without a person can have a date in this column.
    return person < 0 && /^\D*\p{L}/u.test(row[likelyAssignees] ?? '') ? likelyAssignees : person;
  };
  const isLength = (cell: string, column: number) =>
    isLengthHeading(headings[column] ?? '') && readDuration(cell) !== null;
  const isLengthWithUnit = (cell: string, column: number) =>
    column > 0 && !isHeading(headings[column] ?? '') && hasUnit(cell);
  // Long tables repeat their headings on each page.
  return rows.flatMap((row) => {
    if (isHeadingRow(row) || TOTAL.test(row.find(Boolean) ?? '')) return [];
    const person = findPerson(row);
    const length = row.some(isLength) ? row.findIndex(isLength) : row.findIndex(isLengthWithUnit);
    const texts = row.filter((cell, column) => column !== person && column !== length && !isLength(cell, column));
    const line = texts.filter(Boolean).length === 1 ? splitLength(texts.join('')) : null;
    const cells = line ? [line.text] : texts;
    const days = readDuration(line?.length ?? row[length] ?? '');
    const name = cells.join(' ').trim().slice(0, MAX_NAME_LENGTH);
    const assignee = row[person];
    const task = readDatedTask(cells) ?? { name };
    // A task with a single date takes place on that day.
    const usualDays = task.start && { days: 1 };
    return name ? { ...usualDays, ...(days && { days }), ...task, ...(assignee && { assignee }) } : [];
  });
}

/** A number without a unit can be anything, and "3D" isn't a duration. */
const hasUnit = (text: string) => /[가-힣]|[a-z]{2}/i.test(text) && readDuration(text) !== null;

/** Separates the name from the duration at the end, as in "Tiles 3 days" or "Paint (2일)". Returns null for other lines. */
function splitLength(line: string): { text: string; length: string } | null {
  if (line.length > MAX_NAME_LENGTH) return null;
  const [, text = '', marks = '', length = ''] = /^(.+?)([\s:,(–-]*[\s:,(])(\d+ ?\p{L}+)\)?$/u.exec(line) ?? [];
  // In "3월 2일" and "3/2(화) - 5일", the last number is a day of the month.
  const isDate = /[월~]\s*$|\d일|\d( ?\(.\))?\s*[–-]\s*$/.test(text + marks);
  return hasUnit(length) && !isDate ? { text, length } : null;
}

const TOTAL = /^((총 ?합|총|합|소)? ?계|총 ?(공사 ?)?(일수|기간)|((sub|grand) ?)?total)$/i;

/** Words such as "착공" and "Start" are also common names of tasks, so one of them beside another text isn't enough. */
function isHeadingRow(row: readonly string[]): boolean {
  if (row.filter(Boolean).length < 2 || row.some((cell) => /^\d/.test(cell))) return false;
  return row.some(isAssigneeHeading) || row.filter(isHeading).length > 1;
}

const isHeading = (cell: string) => HEADING.test(cell.replace(REMARK, ''));
const isAssigneeHeading = (cell: string) => ASSIGNEE_HEADING.test(cell.replace(REMARK, ''));
const ASSIGNEE_HEADING = /^(담당자?|작업자|시공자|담당 ?업체|업체명?|assignee|assigned to|owner|contractor)$/i;
const isLengthHeading = (cell: string) => LENGTH_HEADING.test(cell.replace(REMARK, ''));
const LENGTH_HEADING = /^(기간|공기|일수|(공사|작업|소요) ?(일수|기간)|duration|period|days)$/i;
const HEADING = new RegExp(
  `^(${[
    'no\\.?|번호|순번|구분|(세부 ?)?(공종|공정|공사|작업|내용)( ?(명|내용))?|항목|위치|비고|상태|진행률|공정률',
    // "착공" can be a task, and "완료" its status.
    '(시작|착수|착공|종료|준공|마감)일?|완료일|일정',
    '(task|item|activity|trade)( name)?|name|description|notes?|remarks?|status|progress',
    '(start|end|finish|due)( date)?',
    LENGTH_HEADING.source.slice(1, -1),
  ].join('|')})$`,
  'i',
);

/**
 * Reads a copied row with the first day, perhaps followed by the last day and the number of days. The other cells are the name.
 * Returns null for rows without a date, and for those with further dates, such as the planned and the actual days.
 */
function readDatedTask(row: readonly string[]): QuickTask | null {
  const isLine = row.filter(Boolean).length === 1;
  const cells = row
    .flatMap((cell) => (isLine ? splitLine(cell) : splitPeriod(cell)))
    // Some tables have a column with "~" between the days.
    .filter((cell) => /[^~–-]/.test(cell));
  const first = cells.findIndex((cell) => readDay(cell));
  const start = readDay(cells[first] ?? '');
  if (!start) return null;
  const end = readDay(cells[first + 1] ?? '', start);
  const length = cells[first + (end ? 2 : 1)] ?? '';
  const hasLength = !AMOUNT.test(length) && (end ? isLengthOf(length, start, end) : readDuration(length) !== null);
  const texts = cells.toSpliced(first, [start, end, hasLength].filter(Boolean).length);
  if (texts.length > 1 && ROW_NUMBER.test(texts[0] ?? '')) texts.shift();
  if (texts.length === 0 || texts.some((cell) => readDay(cell) || HALF_PERIOD.test(cell)) || (end && end < start))
    return null;
  const days = end ? daysBetween(start, end) + 1 : readDuration(hasLength ? length : '');
  const isPartOfName = isLine && !end && FRACTION.test(cells[first] ?? '');
  const name = (isPartOfName ? row : texts).join(' ').trim().slice(0, MAX_NAME_LENGTH);
  return { name, start, ...(days && { days }) };
}

/**
 * Separates the name from the days at the start or the end of a line, such as "Tiles 1/11~1/13". Numbers inside the name stay
 * there.
 */
function splitLine(line: string): string[] {
  // Somebody may paste a whole article, where the search would take long.
  if (line.length > MAX_NAME_LENGTH) return [line];
  const text = withoutMarks(line);
  const gaps = [...text.matchAll(/^|\s+|(?=\()/g)].map(({ index }) => index);
  // Dates can contain spaces, so the longest text comes first.
  for (const gap of gaps) {
    const days = splitDays(text.slice(gap));
    if (days) return [...splitLine(text.slice(0, gap)), ...days];
  }
  for (const gap of gaps.toReversed()) {
    const days = splitDays(text.slice(0, gap));
    if (days) return [...days, ...splitLine(text.slice(gap))];
  }
  return [text];
}

/** Returns the days, and the remarks of a text such as "1/11~1/13 (3일)". Returns null for other texts. */
function splitDays(text: string): string[] | null {
  const period = withoutMarks(text).replace(/^\((.*)\)$/, '$1');
  const days = splitPeriod(period);
  if (!days.every((day) => readDay(day))) return null;
  const remarks = (period.match(/\([^)]*\)/g) ?? []).filter((remark) => !WEEKDAY.test(remark));
  return [...days, ...remarks.map((remark) => remark.slice(1, -1))];
}

/** Removes bullets, and marks between the name and the days. */
const withoutMarks = (text: string) => text.replace(/^[\s:,•·*–-]+|[\s:,•·*–-]+$/g, '');

/** Returns the first and the last day of a cell such as "1/11~1/13" or "1/11 - 13". Returns other cells unchanged. */
function splitPeriod(cell: string): string[] {
  for (const { index } of cell.matchAll(/[~–-]/g)) {
    const first = cell.slice(0, index).trim();
    // In "1.11~1.13", the days have no final dots, but "5.5-8" is a size.
    const start = readDay(first) ?? (cell[index] === '~' ? readDay(`${first}.`) : null);
    const end = start && readLastDay(cell.slice(index + 1).trim(), start);
    if (end) return [start, end];
  }
  return [cell.trim()];
}

/** The last day can leave out the month and the year of the first one. */
function readLastDay(text: string, start: string): string | null {
  const [, month = start.slice(5, 7), day] = LAST_DAY.exec(text.replace(REMARK, '')) ?? [];
  return day ? nearestDay([month, day], start) : readDay(text, start);
}

/** Some lists count only the working days. Any other number without a unit is something else, such as the workers. */
function isLengthOf(cell: string, start: string, end: string): boolean {
  if (hasUnit(cell)) return true;
  const length = readDuration(cell);
  const days = Array.from({ length: Math.max(0, daysBetween(start, end) + 1) }, (_, day) => addDaysToKey(start, day));
  return length !== null && length <= days.length && length >= days.filter((day) => !isDayOff(day)).length;
}

/** Beside a date, numbers such as "2000" and "2.4" are prices or measurements, not days. */
const AMOUNT = /^(\d{4,}|\d+\.\d+)$/;
/** The first cell of many lists. */
const ROW_NUMBER = /^\d+\.?$/;

/** Such as "2027-03-02", "27.3.2" and "2027년 3월 2일". */
const DAY = /^(\d{4}|\d\d)(?:년|[-/.]) ?(\d{1,2})(?:월|[-/.]) ?(\d{1,2})[일.]?$/;
/** Such as "3월 2일", "3/2" and "3. 2.", but not the number "3.2" or the unit "3-2". */
const DAY_WITHOUT_YEAR = /^(\d{1,2})(?:월 ?|\/|\. ?(?=\d+\.$))(\d{1,2})[일.]?$/;
/** "1/2 벽돌" can mean half bricks, or bricks on January 2. */
const FRACTION = /^(1\/[234]|2\/3|3\/4)$/;
/** Such as "3월 8일", "3/8", "3.8" and "8". */
const LAST_DAY = /^(?:(\d{1,2})(?:월|[-/.]) ?)?(\d{1,2})[일.]?$/;
/** What remains of "3월 2일 ~ 미정" without the first day. */
const HALF_PERIOD = /^~|~$/;
/** Such as the weekday after a date, or the unit in "공기(일)". */
const REMARK = / ?\([^)]*\)$/;
const WEEKDAY = / ?\(([월화수목금토일](요일)?|(mon|tue|wed|thu|fri|sat|sun)[a-z]*)\)$/i;

/** Returns the date key, or null for other texts. Without a year, the day is in the half year before `near` or after it. */
function readDay(text: string, near = dateKeyOf(new Date())): string | null {
  // "1.11(월)" is a date, too, but "9.5 (mm)" isn't.
  const date = WEEKDAY.test(text) ? text.replace(WEEKDAY, '').replace(/\d$/, '$&.') : text.replace(REMARK, '');
  const [, year, month = '', day = ''] = DAY.exec(date) ?? [];
  if (year) return readDateKey([year.padStart(4, '20'), month, day].join('-'));
  const [, ...monthAndDay] = DAY_WITHOUT_YEAR.exec(date) ?? [];
  return nearestDay(monthAndDay, near);
}

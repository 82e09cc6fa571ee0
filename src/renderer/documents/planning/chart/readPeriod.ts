import { addDaysToKey, daysBetween, nextDay, searchStart } from '../../../../shared/pages/planning/planningDates.ts';
import { readDateKey } from '../../../../shared/records/dateKeys.ts';
import { ENGLISH_WEEKDAY, withNumericDates } from '../../dateText.ts';
import { hasUnit } from './readDuration.ts';

const WEEKDAY_NAME = `(?:[월화수목금토일](?:요일)?|${ENGLISH_WEEKDAY})`;
const WEEKDAY = new RegExp(
  `(?<=\\d[일.]?)(?: ?\\(${WEEKDAY_NAME}\\)|(?: |(?<=/\\d+))${WEEKDAY_NAME}(?![\\p{L}\\d]))`,
  'giu',
);
/** As in "from Mar 2 to Mar 5". */
const FIRST_WORD = /^(?:from|on) /i;
const WORD_BETWEEN = /(?<=\/\d+) (?:to|until|through) (?=\d)/gi;
/** Parentheses before the first day belong to the name. */
const REMARK = /(?!^) ?\([^)]*\)/g;
/** In "3월 2일부터 4일", the last number is a duration, but in "3월 2일부터 4일까지", it is a day. */
const WITH_DURATION = /^(.*\d[일.]*)( ?부터 ?| for |,? )(\d+ ?\p{L}+)$/u;
/** Without a first day, as in "3/2까지", the day is a deadline. */
const WORD_AT_END = / ?부터$|(?<=(?:부터|~).*) ?까지$/;
/** "3.2" and "3-2" can be anything, but "3. 2." and "3.2~3.5" are dates. */
const CLEAR_DATE = /^(?:\d+(?:년|월|\/)|\d{4}[-.]|\d\d([-.])\d+\1\d|\d+\. ?\d+(?:\.| ?~))/;
/** One day of a period. All but the first can leave out the year and the month. */
const DAY =
  /(?:^| ?(부터|[~–,·-]) ?)(?:(?:(\d{4}|\d\d)(년|[-/.]) ?(?=\d+(?:월|\3)))?(\d{1,2})(?:월|[-/.]) ?)?(\d{1,2})[일.]*/gy;

/** Without a year, a longer period is a typing error, as in "3/8~3/2". */
const LONGEST_DAYS = 300;

/**
 * Reads a text such as "3/2", "Mar 2", "3월 2일(화)~5일", "2/10,11" or "3/2부터 4일간". Returns the first day, perhaps the last
 * day or the duration, and the remarks in parentheses. Returns null for other texts. Without a year, the first day
 * is the next such day after `from`.
 */
export function readPeriod(text: string, from: string): string[] | null {
  const numeric = withNumericDates(text).replace(FIRST_WORD, '').replace(WORD_BETWEEN, '~');
  const withoutWeekdays = numeric.replace(WEEKDAY, '.');
  const remarks = [...withoutWeekdays.matchAll(REMARK)].map(([remark]) => remark.trim());
  const period = withoutWeekdays.replace(REMARK, '').trim();
  const [, first = '', separator = '', duration = ''] = WITH_DURATION.exec(period) ?? [];
  const start = hasUnit(duration) ? readDays(first, from) : null;
  // "3/2, 5일" can be two days, but in "3/2~3/4, 3일" and "3/2, 3 days", the last number is the duration.
  const isClear = start?.length === 2 || !separator.startsWith(',') || !duration.endsWith('일');
  const withDuration = start && isClear ? [...start, duration] : null;
  const onlyDays = readDays(period.replace(WORD_AT_END, ''), from);
  const days = separator.includes('부터') ? (withDuration ?? onlyDays) : (onlyDays ?? withDuration);
  return days && [...days, ...remarks];
}

function readDays(text: string, from: string): string[] | null {
  const parts = [...text.matchAll(DAY)];
  if (!CLEAR_DATE.test(text) || parts.map(([part]) => part).join('') !== text) return null;
  const [, , lastYear, , ...lastDay] = parts.at(-1) ?? [];
  // In "Mar 8 – Mar 12, 2028", the year belongs to both days.
  const dated = lastYear && readDateKey([lastYear.padStart(4, '20'), ...lastDay].join('-'));
  const fromFirst = dated ? addDaysToKey(dated, -LONGEST_DAYS) : from;
  const days: string[] = [];
  for (const [, , year, , month, day = ''] of parts) {
    const previous = days.at(-1);
    const monthAndDay = [month ?? previous?.slice(5, 7) ?? '', day];
    const key = year
      ? readDateKey([year.padStart(4, '20'), ...monthAndDay].join('-'))
      : nextDay(monthAndDay, previous ? searchStart([previous]) : fromFirst);
    if (!key) return null;
    days.push(key);
  }
  const [start = '', end = ''] = [days[0], days.at(-1)];
  // A task can't have a gap, as in "3/2, 3/8".
  const isList = parts.some(([, separator = '']) => /[,·]/.test(separator));
  const isPeriod = isList ? daysBetween(start, end) === days.length - 1 : days.length <= 2;
  return isPeriod ? [...new Set([start, end])] : null;
}

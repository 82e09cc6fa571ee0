/** How date fields show a day, and what users can type into them. */
import { formatEstimateDate } from '../../shared/pages/estimateTexts.ts';
import { addDaysToKey } from '../../shared/pages/planning/planningDates.ts';
import { dateKeyOf, isDateKey } from '../../shared/records/dateKeys.ts';
import { i18n } from '../locales/index.ts';

/** Other years are typing errors. A schedule with one of them would be too long to draw. */
export const FIRST_DAY = '1970-01-01';
export const LAST_DAY = '2199-12-31';

export function showDate(iso: string): string {
  return formatEstimateDate(iso, i18n.language === 'en' ? 'iso' : 'dot');
}

const COMPACT_DATE = /^(?<year>\d{4}|\d{2})(?<month>\d{2})(?<day>\d{2})$/;
const YEAR_FIRST = /^(?<year>\d{4}|\d{2})\D+(?<month>\d{1,2})\D+(?<day>\d{1,2})\D*$/;
const MONTH_FIRST = /^(?<month>\d{1,2})[-/.](?<day>\d{1,2})[-/.](?<year>\d{4}|\d{2})$/;
/** For example "1/31", "1. 31.(일)" and "1월 31일까지". */
const WITHOUT_YEAR = /^(?<month>\d{1,2}) ?[-/.월] ?(?<day>\d{1,2})(?:[일.( ]\D*)?$/;
const COMPACT_WITHOUT_YEAR = /^(?<month>\d{2})(?<day>\d{2})$/;
/** A date without a year can also be some months ago, for example that of a task that has begun. */
const DAYS_BEFORE = 120;

/**
 * Accepts common date formats: 2026-1-5, 2026. 1. 5., 26.1.5, 20260105, 260105, 1/5, 1월 5일 and 0105. A date without a year is
 * one around the day `near`, at most `daysBefore` it. Returns null for other texts.
 */
export function readDate(text: string, near = dateKeyOf(new Date()), daysBefore = DAYS_BEFORE): string | null {
  const typed = text.trim();
  const monthFirst = i18n.language === 'en' ? MONTH_FIRST.exec(typed) : null;
  const yearFirst = COMPACT_DATE.exec(typed) ?? YEAR_FIRST.exec(typed);
  const withoutYear = (WITHOUT_YEAR.exec(typed) ?? COMPACT_WITHOUT_YEAR.exec(typed))?.groups;
  const from = addDaysToKey(near, -daysBefore);
  const [year, nextYear] = [0, 1].map((years) =>
    dateOf({ ...withoutYear, year: String(Number(from.slice(0, 4)) + years) }),
  );
  const next = year && year >= from ? year : (nextYear ?? null);
  return dateOf(monthFirst?.groups) ?? dateOf(yearFirst?.groups) ?? next;
}

function dateOf({ year = '', month = '', day = '' }: Record<string, string> = {}): string | null {
  const date = `${year.padStart(4, '20')}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
  return isDateKey(date) && date >= FIRST_DAY && date <= LAST_DAY ? date : null;
}

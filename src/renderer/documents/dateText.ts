/** How date fields show a day, and what users can type into them. */
import { formatEstimateDate } from '../../shared/pages/estimateTexts.ts';
import { nearestDay } from '../../shared/pages/planning/planningDates.ts';
import { isDateKey } from '../../shared/records/dateKeys.ts';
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
const WITHOUT_YEAR = /^(\d{1,2}) ?[-/.월] ?(\d{1,2})(?:[일.( ]\D*)?$/;
const COMPACT_WITHOUT_YEAR = /^(\d{2})(\d{2})$/;

/**
 * Accepts common date formats: 2026-1-5, 2026. 1. 5., 26.1.5, 20260105, 260105, 1/5, 1월 5일 or 0105. As in sheets, 1/5/26 begins
 * with the month in English. `addYear` chooses the year of a date without one, by the day `near`. Returns null for other texts.
 */
export function readDate(text: string, near: string, addYear = nearestDay): string | null {
  const typed = text.trim();
  const monthFirst = i18n.language === 'en' ? MONTH_FIRST.exec(typed) : null;
  const yearFirst = COMPACT_DATE.exec(typed) ?? YEAR_FIRST.exec(typed);
  const [, ...monthAndDay] = WITHOUT_YEAR.exec(typed) ?? COMPACT_WITHOUT_YEAR.exec(typed) ?? [];
  return dateOf(monthFirst?.groups) ?? dateOf(yearFirst?.groups) ?? addYear(monthAndDay, near);
}

function dateOf({ year = '', month = '', day = '' }: Record<string, string> = {}): string | null {
  const date = `${year.padStart(4, '20')}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
  return isDateKey(date) && date >= FIRST_DAY && date <= LAST_DAY ? date : null;
}

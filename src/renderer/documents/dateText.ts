/** How date fields show a day, and what users can type into them. */
import { formatEstimateDate } from '../../shared/pages/estimateTexts.ts';
import type { nextDay } from '../../shared/pages/planning/planningDates.ts';
import { isDateKey } from '../../shared/records/dateKeys.ts';
import { i18n } from '../locales/index.ts';

/** Other years are typing errors. A schedule with one of them would be too long to draw. */
export const FIRST_DAY = '1970-01-01';
export const LAST_DAY = '2199-12-31';

export function showDate(iso: string): string {
  return formatEstimateDate(iso, i18n.language === 'en' ? 'iso' : 'dot');
}

const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec'];
const MONTH =
  '(jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sept?(?:ember)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?)(?![a-z])';
export const ENGLISH_WEEKDAY = '(?:mon|tues?|wed(?:nes)?|thu(?:rs)?|fri|sat(?:ur)?|sun)(?:day)?';
/** The day can be the first of a period, as in "Mar 8–12, 2027". */
const DAYS = '(\\d{1,2})(?:st|nd|rd|th)?((?: ?[~–-] ?| to )\\d{1,2}(?![\\d/]))?(?:st|nd|rd|th)?';
/** In "28 Feb-12 Mar", 12 is no year. */
const DAY_THEN_MONTH = `(?<![\\d./])${DAYS}[ -]${MONTH}\\.?(?:(?:,? |-)(\\d{4})(?!\\d)|-(\\d\\d)(?!\\d| ?(?:${MONTHS.join('|')})))?`;
/** "Jun 3 days" is a name and a duration. */
const MONTH_THEN_DAY = `(?<![a-z])${MONTH}[. -]{0,2}${DAYS}(?!\\d|[./]\\d| ?(?:days?|weeks?)(?![a-z]))(?:,? (\\d{4})(?!\\d))?`;
const WITH_MONTH_NAME = new RegExp(`${DAY_THEN_MONTH}|${MONTH_THEN_DAY}`, 'gi');
/** Lists also contain numbers such as "1.2.10", so short years need slashes. */
const YEAR_LAST = /(?<![\d/.])(0?[1-9]|1[0-2])([-/.])(0?[1-9]|[12]\d|3[01])\2(\d{4}|(?<=\/)\d\d)(?!\d|\2\d)/g;
const WEEKDAY_BEFORE = new RegExp(`(?<![a-z])${ENGLISH_WEEKDAY}\\.?,? (?=\\d+/\\d)`, 'gi');

/**
 * Writes the dates in a text with numbers, and the year first: "Mar 8, 2027", "8-Mar-27" and "3/8/2027" become "2027/3/8", and
 * "Monday, March 8" becomes "3/8". As in sheets, 3/8/27 begins with the month in English.
 */
export function withNumericDates(text: string): string {
  return text
    .replace(WITH_MONTH_NAME, (_, ...groups: (string | undefined)[]) => {
      const [day, last = '', month = '', year, shortYear] = groups[0]
        ? groups
        : [groups[6], groups[7], groups[5], groups[8]];
      const monthNumber = MONTHS.indexOf(month.slice(0, 3).toLowerCase()) + 1;
      return [(year ?? shortYear)?.padStart(4, '20'), monthNumber, `${day}${last}`].filter(Boolean).join('/');
    })
    .replace(YEAR_LAST, (date, month, _, day, year) =>
      year.length === 4 || i18n.language === 'en' ? `${year.padStart(4, '20')}/${month}/${day}` : date,
    )
    .replace(WEEKDAY_BEFORE, '');
}

const COMPACT_DATE = /^(?<year>\d{4}|\d{2})(?<month>\d{2})(?<day>\d{2})$/;
const YEAR_FIRST = /^(?<year>\d{4}|\d{2})\D+(?<month>\d{1,2})\D+(?<day>\d{1,2})\D*$/;
const MONTH_FIRST = /^(?<month>\d{1,2})[-.](?<day>\d{1,2})[-.](?<year>\d{2})$/;
/** For example "1/31", "1. 31.(일)" and "1월 31일까지". */
const WITHOUT_YEAR = /^(\d{1,2}) ?[-/.월] ?(\d{1,2})(?:[일.( ]\D*)?$/;
const COMPACT_WITHOUT_YEAR = /^(\d{2})(\d{2})$/;

/**
 * Accepts common date formats: 2026-1-5, 2026. 1. 5., 26.1.5, 20260105, 260105, 1/5, 1월 5일, 0105 or Jan 5. `addYear` chooses the
 * year of a date without one, by the day `near`. Returns null for other texts.
 */
export function readDate(text: string, near: string, addYear: typeof nextDay): string | null {
  const typed = withNumericDates(text.trim());
  const monthFirst = i18n.language === 'en' ? MONTH_FIRST.exec(typed) : null;
  const yearFirst = COMPACT_DATE.exec(typed) ?? YEAR_FIRST.exec(typed);
  const [, ...monthAndDay] = WITHOUT_YEAR.exec(typed) ?? COMPACT_WITHOUT_YEAR.exec(typed) ?? [];
  return dateOf(monthFirst?.groups) ?? dateOf(yearFirst?.groups) ?? addYear(monthAndDay, near);
}

function dateOf({ year = '', month = '', day = '' }: Record<string, string> = {}): string | null {
  const date = `${year.padStart(4, '20')}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
  return isDateKey(date) && date >= FIRST_DAY && date <= LAST_DAY ? date : null;
}

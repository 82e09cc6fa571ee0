/**
 * Public holidays in South Korea. Lunar holidays are calculated with the platform's Korean calendar, so this works for
 * every year.
 */
import { dateKeyOf } from '../../records/dateKeys.ts';
import { addDaysToKey, weekdayOf } from './planningDates.ts';

export type HolidayName =
  | 'newYear'
  | 'lunarNewYear'
  | 'independenceMovement'
  | 'labor'
  | 'children'
  | 'buddha'
  | 'memorial'
  | 'constitution'
  | 'liberation'
  | 'harvest'
  | 'foundation'
  | 'hangul'
  | 'christmas'
  | 'substitute';

/** If a holiday is on one of these weekdays, another day is off instead. */
type Substitute = 'weekend' | 'sunday' | 'none';

interface Rule {
  name: HolidayName;
  /** Month and day. */
  date: string;
  substitute: Substitute;
  since?: number;
}

const SOLAR: readonly Rule[] = [
  { name: 'newYear', date: '01-01', substitute: 'none' },
  { name: 'independenceMovement', date: '03-01', substitute: 'weekend' },
  { name: 'labor', date: '05-01', substitute: 'none' },
  { name: 'children', date: '05-05', substitute: 'weekend' },
  { name: 'memorial', date: '06-06', substitute: 'none' },
  { name: 'constitution', date: '07-17', substitute: 'weekend', since: 2026 },
  { name: 'liberation', date: '08-15', substitute: 'weekend' },
  { name: 'foundation', date: '10-03', substitute: 'weekend' },
  { name: 'hangul', date: '10-09', substitute: 'weekend' },
  { name: 'christmas', date: '12-25', substitute: 'weekend' },
];

/** Keyed by the lunar date. Two of the festivals include the day before and after. */
const LUNAR: Readonly<Record<string, { name: HolidayName; days: readonly number[]; substitute: Substitute }>> = {
  '1/1': { name: 'lunarNewYear', days: [-1, 0, 1], substitute: 'sunday' },
  '4/8': { name: 'buddha', days: [0], substitute: 'weekend' },
  '8/15': { name: 'harvest', days: [-1, 0, 1], substitute: 'sunday' },
};

const years = new Map<number, ReadonlyMap<string, HolidayName>>();

export function holidayOf(key: string): HolidayName | null {
  const year = Number(key.slice(0, 4));
  const known = years.get(year) ?? holidaysOfYear(year);
  years.set(year, known);
  return known.get(key) ?? null;
}

/** Returns true for Saturdays, Sundays and public holidays. */
export function isDayOff(key: string): boolean {
  return [0, 6].includes(weekdayOf(key)) || holidayOf(key) !== null;
}

/** Returns the day itself if it is a working day. */
export function nextWorkingDay(key: string): string {
  let day = key;
  while (isDayOff(day) && addDaysToKey(day, 1) !== day) day = addDaysToKey(day, 1);
  return day;
}

function holidaysOfYear(year: number): ReadonlyMap<string, HolidayName> {
  const days = [...solarDays(year), ...lunarDays(year)].toSorted((a, b) => (a.key < b.key ? -1 : 1));
  const holidays = new Map<string, HolidayName>();
  const missed: string[] = [];
  for (const { key, name, substitute } of days) {
    const isSunday = weekdayOf(key) === 0;
    const isLost = isSunday || (substitute === 'weekend' && weekdayOf(key) === 6) || holidays.has(key);
    if (substitute !== 'none' && isLost) missed.push(key);
    if (!holidays.has(key)) holidays.set(key, name);
  }
  for (const key of missed) {
    let next = addDaysToKey(key, 1);
    while ([0, 6].includes(weekdayOf(next)) || holidays.has(next)) next = addDaysToKey(next, 1);
    holidays.set(next, 'substitute');
  }
  return holidays;
}

function solarDays(year: number) {
  return SOLAR.filter(({ since = 0 }) => year >= since).map(({ name, date, substitute }) => ({
    key: `${String(year).padStart(4, '0')}-${date}`,
    name,
    substitute,
  }));
}

function lunarDays(year: number) {
  const lunar = new Intl.DateTimeFormat('en-u-ca-dangi', { month: 'numeric', day: 'numeric' });
  // All lunar holidays are between January and October. Noon exists on every day in every time zone.
  return Array.from({ length: 300 }, (_, day) => new Date(year, 0, 1 + day, 12)).flatMap((time) => {
    const festival = LUNAR[lunar.format(time)];
    if (!festival) return [];
    const { name, days, substitute } = festival;
    return days.map((offset) => ({ key: addDaysToKey(dateKeyOf(time), offset), name, substitute }));
  });
}

/**
 * Continues monthly dates, as in a payment plan, and the Korean names of days, months and quarters. The editor would only
 * add days: after 25 March and 25 April, it writes 26 May.
 */
import {
  AUTO_FILL_APPLY_TYPE,
  AutoFillTools,
  type IAutoFillCopyDataInType,
  IAutoFillService,
} from '@univerjs/preset-sheets-core';
import { Direction, type ICellData, type Injector, type Nullable } from '@univerjs/presets';
import { dateFromSheetValue, sheetValueOfDate } from '../export/snapshotRanges.ts';

interface Names {
  /** Returns -1 for other texts. */
  placeOf: (text: string) => number;
  nameAt: (place: number) => string | undefined;
  /** The number of names, if the first one follows the last one. */
  cycle?: number;
}

const DAYS = ['월', '화', '수', '목', '금', '토', '일'];
const SHORT_DAYS = namesIn(DAYS);
const SERIES: readonly Names[] = [
  SHORT_DAYS,
  namesIn(DAYS.map((day) => `${day}요일`)),
  namesIn(Array.from({ length: 12 }, (_, index) => `${index + 1}월`)),
  namesIn(Array.from({ length: 4 }, (_, index) => `${index + 1}분기`)),
  monthsOfYears('년 '),
  monthsOfYears('년'),
];

function namesIn(names: readonly string[]): Names {
  return { placeOf: (text) => names.indexOf(text), nameAt: (place) => names[place], cycle: names.length };
}

function monthsOfYears(separator: string): Names {
  const format = new RegExp(`^(\\d{4})${separator}([1-9]|1[0-2])월$`);
  return {
    placeOf(text) {
      const [, year, month] = format.exec(text) ?? [];
      return month ? Number(year) * 12 + Number(month) - 1 : -1;
    },
    nameAt: (place) => `${Math.floor(place / 12)}${separator}${(place % 12) + 1}월`,
  };
}

/** Above the editor's rule for texts with numbers, which would continue "12월" with "13월". */
const PRIORITY = 950;

export function continueKoreanNames(injector: Injector): void {
  const type = 'koreanNames';
  const placeIn = (names: Names, cell: Nullable<ICellData>) => names.placeOf(String(cell?.v));
  const namesWith = (cell: Nullable<ICellData>) => SERIES.find((names) => placeIn(names, cell) >= 0);
  injector.get(IAutoFillService).registerRule({
    type,
    priority: PRIORITY,
    match: (cell) => namesWith(cell) !== undefined,
    isContinue: (previous, cell) => previous.type === type && namesWith(previous.cellData) === namesWith(cell),
    applyFunctions: {
      [AUTO_FILL_APPLY_TYPE.SERIES]: ({ data }, length, direction) => {
        const copies = AutoFillTools.fillCopy(data, length);
        const names = namesWith(data[0]);
        // A single "일" or "월" is often the unit of an item.
        if (!names || (names === SHORT_DAYS && data.length === 1)) return copies;
        const places = data.map((cell) => placeIn(names, cell));
        const next = continueNumbers(places, length, direction, names.cycle);
        return next ? copies.map((cell, index) => ({ ...cell, v: names.nameAt(next[index] ?? 0) ?? null })) : copies;
      },
    },
  });
}

/** Returns null if the cells aren't the same day of several months. */
export function fillMonthlyDates(
  { data }: IAutoFillCopyDataInType,
  length: number,
  direction: Direction,
): Nullable<ICellData>[] | null {
  const dates = data.map((cell) => dateFromSheetValue(cell?.v) ?? new Date(0));
  const months = dates.map((date) => date.getUTCFullYear() * 12 + date.getUTCMonth());
  const days = dates.map((date) => date.getUTCDate());
  const areLastDays = days.every((day, index) => day === daysIn(months[index] ?? 0));
  // After 30 January and 28 February comes 30 March.
  const day = areLastDays ? 31 : Math.max(...days);
  const valueIn = (month: number) =>
    sheetValueOfDate(new Date(Date.UTC(Math.floor(month / 12), month % 12, Math.min(day, daysIn(month)))));
  const isMonthly = months[0] !== months[1] && data.every((cell, index) => cell?.v === valueIn(months[index] ?? 0));
  const next = isMonthly && continueNumbers(months, length, direction);
  if (!next) return null;
  return AutoFillTools.fillCopy(data, length).map((cell, index) => ({ ...cell, v: valueIn(next[index] ?? 0) }));
}

function daysIn(month: number): number {
  return new Date(Date.UTC(Math.floor(month / 12), (month % 12) + 1, 0)).getUTCDate();
}

/** Returns the next numbers from the top or left, or null if the steps differ. In a cycle of 7, 0 follows 6. */
function continueNumbers(
  numbers: readonly number[],
  length: number,
  direction: Direction,
  cycle?: number,
): number[] | null {
  const wrap = (number: number) => (cycle ? ((number % cycle) + cycle) % cycle : number);
  const steps = numbers.slice(1).map((number, index) => wrap(number - (numbers[index] ?? 0)));
  const [step = 1] = steps;
  if (steps.some((other) => other !== step)) return null;
  const isBackward = direction === Direction.UP || direction === Direction.LEFT;
  const start = isBackward ? (numbers[0] ?? 0) - step * length : (numbers.at(-1) ?? 0) + step;
  return Array.from({ length }, (_, index) => wrap(start + step * index));
}

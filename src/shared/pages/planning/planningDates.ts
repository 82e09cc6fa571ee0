/**
 * Days and instants of a plan. Whole days are kept as local date keys ("2026-03-05"), so that they stay the same day
 * everywhere; everything with a time of day is an instant in UTC.
 */
import { dateKeyOf, isDateKey } from '../../records/dateKeys.ts';

/** A date key begins at local midnight. Null for what cannot be read, and for years that no calendar shows. */
export function timeOf(value: unknown): Date | null {
  const isReadable = value instanceof Date || (typeof value === 'string' && value !== '') || typeof value === 'number';
  if (!isReadable) return null;
  const time = new Date(isDateKey(value) ? `${value}T00:00` : value);
  return !Number.isNaN(time.getTime()) && /^\d{4}-/.test(time.toISOString()) ? time : null;
}

/** Calendar days: where clocks change, some are not 24 hours long. */
export function addDays(time: Date, days: number): Date {
  const moved = new Date(time);
  moved.setDate(moved.getDate() + days);
  return moved;
}

export function addDaysToKey(key: string, days: number): string {
  const time = timeOf(key);
  return time ? dateKeyOf(addDays(time, days)) : key;
}

/**
 * Days and times in the planning. Whole days are stored as date keys ("2026-03-05"), so that they are the same in every
 * time zone. Everything with a time of day is stored in UTC.
 */
import { dateKeyOf, isDateKey } from '../../records/dateKeys.ts';

const DAY_MS = 86_400_000;

/**
 * Returns the local midnight for a date key. Returns null for invalid values and for years that have no four digits.
 */
export function timeOf(value: unknown): Date | null {
  const isReadable = value instanceof Date || (typeof value === 'string' && value !== '') || typeof value === 'number';
  if (!isReadable) return null;
  const time = new Date(isDateKey(value) ? `${value}T00:00` : value);
  return !Number.isNaN(time.getTime()) && /^\d{4}-/.test(time.toISOString()) ? time : null;
}

/**
 * Returns the date key of a stored value. A time is converted to the local day. Returns an empty string for invalid
 * values.
 */
export function dayOf(value: unknown): string {
  if (isDateKey(value)) return value;
  const time = timeOf(value);
  return time ? dateKeyOf(time) : '';
}

/** Adds calendar days, because days with a clock change don't have 24 hours. */
export function addDays(time: Date, days: number): Date {
  const moved = new Date(time);
  moved.setDate(moved.getDate() + days);
  return moved;
}

/** Calculates in UTC, where every day has 24 hours. Returns the same day if the result would be out of range. */
export function addDaysToKey(key: string, days: number): string {
  if (!isDateKey(key)) return key;
  const moved = new Date(Date.parse(key) + days * DAY_MS);
  const next = Number.isNaN(moved.getTime()) ? '' : moved.toISOString().slice(0, 10);
  return isDateKey(next) ? next : key;
}

export function daysBetween(first: string, last: string): number {
  return Math.round((Date.parse(last) - Date.parse(first)) / DAY_MS);
}

/** 0 is Sunday. */
export function weekdayOf(key: string): number {
  return new Date(key).getUTCDay();
}

export function isWeekend(key: string): boolean {
  return weekdayOf(key) % 6 === 0;
}

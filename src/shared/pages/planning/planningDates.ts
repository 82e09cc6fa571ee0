/**
 * Days and instants of a plan. Whole days are stored as date keys ("2026-03-05"), so that they are the same day in every
 * time zone; everything with a time of day is an instant in UTC.
 */
import { dateKeyOf, isDateKey } from '../../records/dateKeys.ts';

const DAY_MS = 86_400_000;

/** A date key begins at local midnight. Null for what cannot be read, and for years that no calendar shows. */
export function timeOf(value: unknown): Date | null {
  const isReadable = value instanceof Date || (typeof value === 'string' && value !== '') || typeof value === 'number';
  if (!isReadable) return null;
  const time = new Date(isDateKey(value) ? `${value}T00:00` : value);
  return !Number.isNaN(time.getTime()) && /^\d{4}-/.test(time.toISOString()) ? time : null;
}

/** The day of a stored moment: a date key as it is, an instant as the day where the user is. Empty if unreadable. */
export function dayOf(value: unknown): string {
  if (isDateKey(value)) return value;
  const time = timeOf(value);
  return time ? dateKeyOf(time) : '';
}

/** Calendar days: where clocks change, some are not 24 hours long. */
export function addDays(time: Date, days: number): Date {
  const moved = new Date(time);
  moved.setDate(moved.getDate() + days);
  return moved;
}

/** Counts in UTC, where every day has 24 hours. Days beyond the calendar stay where they are. */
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

/** Rules for how long a tour stays published and whether a slug can be used. */

import { codedError } from '../../errors/codedError.ts';
import type { TourId } from '../../ids.ts';
import { finiteNumberOf, isRecord, type LooseRecord } from '../../records/looseValues.ts';
import { textOrNumber } from '../../records/texts.ts';

export const VR_PUBLISH_ALLOWED_MONTHS = Object.freeze([1, 2, 3] as const);
export const VR_PUBLISH_MODE_NEW = 'new';
export const VR_PUBLISH_MODE_REPUBLISH = 'republish';
export const VR_PUBLISH_BLOCKED_OWNER = 'slug_taken';
export const VR_PUBLISH_BLOCKED_PROJECT = 'project_mismatch';
export const VR_PUBLISH_BLOCKED_GC_DELETED = 'publish_gc_deleted';
export const VR_PUBLISH_BLOCKED_INACTIVE = 'publish_inactive';
export const VR_PUBLISH_BLOCKED_EXPIRED = 'publish_expired';
export const VR_PUBLISH_STATUS_ACTIVE = 'active';
export const VR_PUBLISH_STATUS_EXPIRED = 'expired';

export type VrPublishMonths = (typeof VR_PUBLISH_ALLOWED_MONTHS)[number];
export type VrPublishBlock =
  | typeof VR_PUBLISH_BLOCKED_OWNER
  | typeof VR_PUBLISH_BLOCKED_PROJECT
  | typeof VR_PUBLISH_BLOCKED_GC_DELETED
  | typeof VR_PUBLISH_BLOCKED_INACTIVE
  | typeof VR_PUBLISH_BLOCKED_EXPIRED;

export type VrPublishClass =
  | { mode: typeof VR_PUBLISH_MODE_NEW | typeof VR_PUBLISH_MODE_REPUBLISH; code: null }
  | { mode: VrPublishBlock; code: VrPublishBlock };

export function normalizePublishMonths(value: unknown): VrPublishMonths {
  const number = finiteNumberOf(value);
  const months = VR_PUBLISH_ALLOWED_MONTHS.find((allowed) => allowed === number);
  if (!months) throw codedError('vr_publish_months_invalid');
  return months;
}

export function calculatePublishExpiresAt(publishedAt: Date | string | number, months: unknown): string {
  return addMonthsUtc(publishedAt, months).toISOString();
}

const DAY_MS = 24 * 60 * 60 * 1000;

/** Returns the shortest period that doesn't shorten the time for which the page is already online. */
export function monthsToKeepPage(expiresAt: string, now = Date.now()): VrPublishMonths {
  // Allow a day of difference, because the clocks of the server and this computer may differ.
  const needed = Date.parse(expiresAt) - DAY_MS;
  return VR_PUBLISH_ALLOWED_MONTHS.find((months) => addMonthsUtc(now, months).getTime() >= needed) ?? 3;
}

/** Returns the same day and time in a later month, or the last day of that month. */
export function addMonthsUtc(time: Date | string | number, months: unknown): Date {
  const count = normalizePublishMonths(months);
  const later = new Date(time);
  if (Number.isNaN(later.getTime())) throw codedError('vr_publish_date_invalid');
  const day = later.getUTCDate();
  later.setUTCDate(1);
  later.setUTCMonth(later.getUTCMonth() + count);
  const lastDay = new Date(later);
  lastDay.setUTCMonth(later.getUTCMonth() + 1, 0);
  later.setUTCDate(Math.min(day, lastDay.getUTCDate()));
  return later;
}

/** Returns whether the server has deleted the page's content. */
export function isGcDeletedPublishRow(row: unknown): boolean {
  return fieldOf(row, 'gc_at', 'gcAt').trim() !== '';
}

export function isActivePublishRow(row: unknown, now = Date.now()): boolean {
  const isActive = !isGcDeletedPublishRow(row) && fieldOf(row, 'status') === VR_PUBLISH_STATUS_ACTIVE;
  // If the expiry time is invalid, the comparison returns false.
  return isActive && Date.parse(fieldOf(row, 'expires_at', 'expiresAt')) > now;
}

/** Returns whether the slug of this row is free, already used by the same tour, or blocked. */
export function classifyPublishRow(
  row: unknown,
  { userId, projectId, now = Date.now() }: { userId: unknown; projectId: unknown; now?: number },
): VrPublishClass {
  if (!fieldOf(row, 'id')) return { mode: VR_PUBLISH_MODE_NEW, code: null };
  const block = blockOf(row, textOrNumber(userId), textOrNumber(projectId), now);
  return block ? { mode: block, code: block } : { mode: VR_PUBLISH_MODE_REPUBLISH, code: null };
}

function blockOf(row: unknown, userId: string, tourId: TourId, now: number): VrPublishBlock | null {
  if (fieldOf(row, 'user_id', 'userId') !== userId) return VR_PUBLISH_BLOCKED_OWNER;
  if (fieldOf(row, 'project_id', 'projectId') !== tourId) return VR_PUBLISH_BLOCKED_PROJECT;
  if (isGcDeletedPublishRow(row)) return VR_PUBLISH_BLOCKED_GC_DELETED;
  if (fieldOf(row, 'status') !== VR_PUBLISH_STATUS_ACTIVE) return VR_PUBLISH_BLOCKED_INACTIVE;
  return isActivePublishRow(row, now) ? null : VR_PUBLISH_BLOCKED_EXPIRED;
}

/** Fields can be in snake_case or camelCase. Returns the first one that has a value. */
function fieldOf(row: unknown, ...names: readonly string[]): string {
  const record: LooseRecord = isRecord(row) ? row : {};
  return names.map((name) => textOrNumber(record[name])).find(Boolean) ?? '';
}

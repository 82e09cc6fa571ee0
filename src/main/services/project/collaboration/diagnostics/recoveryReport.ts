/** The report about one lost connection: timing and reasons, no content. */
import { z } from 'zod';
import { recordOf } from '../../../../../shared/records/looseValues.ts';
import { uuid } from '../../../../../shared/records/shapes.ts';
import type { CloseFacts } from '../connectionParts.ts';
import { closeCodeOf } from '../transport/closeReasons.ts';

export const OUTBOX_VERSION = 2;
export const MOST_ENTRIES = 50;
export const OLDEST_REPORT_MS = 7 * 24 * 60 * 60_000;
const LONGEST_SPAN_MS = 24 * 60 * 60_000;
const MOST_ATTEMPTS = 10_000;
const [FIRST_RETRY_MS, LONGEST_RETRY_MS] = [5 * 60_000, 6 * 60 * 60_000];
const OUTCOMES = ['recovered', 'gave_up', 'closed', 'abandoned'] as const;

export type RecoveryOutcome = (typeof OUTCOMES)[number];

export interface RecoveryIncident {
  id: string;
  startedAtMs: number;
  outcome: RecoveryOutcome;
  durationMs: number;
  /** Time until the server could be reached again. */
  reachableMs: number | null;
  transportBackMs: number | null;
  closeCode: number | null;
  closeReason: string | null;
  closeFrameReceived: boolean | null;
  receiveIdleMs: number | null;
  attempts: number;
  ownershipPending: boolean;
  tokenRotation: boolean;
  powerEvent: boolean;
  endReason: string | null;
  previousServerSocket: string | null;
  nextServerSocket: string | null;
  appVersion: string | null;
  platform: string | null;
}

export interface RecoveryOutboxEntry {
  /** The report is only sent while this account is signed in. */
  userId: string;
  open: boolean;
  lastSeenAtMs: number;
  reachableAtMs: number | null;
  transportBackAtMs: number | null;
  sendAttempts: number;
  nextAttemptAtMs: number | null;
  incident: RecoveryIncident;
}

export const isAccountId = (value: unknown): value is string => uuid.safeParse(value).success;

export function reasonCode(value: unknown): string | null {
  if (value === undefined || value === null || value === '') return null;
  return textLike(value, /^[a-z0-9_-]{1,64}$/) ?? 'unknown';
}

export const serverSocketId = (value: unknown) => textLike(value, /^[A-Za-z0-9-]{1,64}$/);
export const appVersionText = (value: unknown) => textLike(value, /^[0-9A-Za-z.+_-]{1,64}$/);
export const platformText = (value: unknown) => textLike(value, /^[a-z0-9]{1,16}( [0-9A-Za-z._-]{1,32})?$/);

export function timeSpan(ms: unknown, longest = LONGEST_SPAN_MS): number | null {
  return typeof ms === 'number' && Number.isFinite(ms) ? Math.min(Math.max(Math.round(ms), 0), longest) : null;
}

export const countAttempts = (count: number) => Math.min(count, MOST_ATTEMPTS);

export function closeFields({ code, reason, receivedCloseFrame, receiveIdleMs }: CloseFacts) {
  return {
    closeCode: closeCodeOf(code),
    closeReason: reasonCode(reason),
    closeFrameReceived: typeof receivedCloseFrame === 'boolean' ? receivedCloseFrame : null,
    receiveIdleMs: timeSpan(receiveIdleMs),
  };
}

export function closeEntry(
  entry: RecoveryOutboxEntry,
  end: { outcome: RecoveryOutcome; reason: unknown; atMs: number; nextServerSocket?: string | null },
): void {
  const { incident, reachableAtMs, transportBackAtMs } = entry;
  const durationMs = timeSpan(end.atMs - incident.startedAtMs) ?? 0;
  const since = (atMs: number | null) => (atMs === null ? null : timeSpan(atMs - incident.startedAtMs, durationMs));
  Object.assign(entry, { open: false, lastSeenAtMs: end.atMs });
  Object.assign(incident, {
    outcome: end.outcome,
    durationMs,
    reachableMs: since(reachableAtMs),
    transportBackMs: since(transportBackAtMs),
    endReason: reasonCode(end.reason),
    nextServerSocket: end.nextServerSocket ?? null,
  });
}

/** Sends an age instead of a date, because the clock of this computer may be wrong. */
export function reportOf({ startedAtMs, ...incident }: RecoveryIncident, now: number) {
  const { id, outcome, durationMs, ...rest } = incident;
  const startedAgoMs = Math.min(Math.max(Math.round(now - startedAtMs), durationMs), OLDEST_REPORT_MS);
  return { id, startedAgoMs, outcome, durationMs, ...rest };
}

export function retryDelay(failedSends: number): number {
  const doublings = Math.min(Math.max(failedSends - 1, 0), 10);
  return Math.min(FIRST_RETRY_MS * 2 ** doublings, LONGEST_RETRY_MS);
}

const moment = z.number().nullable().catch(null);
const flag = z.boolean().catch(false);
const storedEntry = z.object({
  userId: uuid,
  open: z.boolean(),
  lastSeenAtMs: moment,
  reachableAtMs: moment,
  transportBackAtMs: moment,
  sendAttempts: z.int().min(0).catch(0),
  nextAttemptAtMs: moment,
  incident: z.looseObject({
    id: uuid,
    startedAtMs: z.number(),
    outcome: z.enum(OUTCOMES),
    attempts: z.int().min(0).catch(0),
    ownershipPending: flag,
    tokenRotation: flag,
    powerEvent: flag,
  }),
});

/** Reads the reports of an earlier run. If a connection was still lost when that run ended, it counts as abandoned. */
export function restoreEntries(value: unknown, now: number): RecoveryOutboxEntry[] {
  const { version, entries } = recordOf(value);
  if (version !== OUTBOX_VERSION || !Array.isArray(entries)) return [];
  return entries.slice(-MOST_ENTRIES).flatMap((stored) => {
    const parsed = storedEntry.safeParse(stored);
    if (!parsed.success || now - parsed.data.incident.startedAtMs > OLDEST_REPORT_MS) return [];
    const { incident, ...held } = parsed.data;
    const entry = {
      ...held,
      lastSeenAtMs: held.lastSeenAtMs ?? incident.startedAtMs,
      incident: readIncident(incident),
    };
    if (entry.open) closeEntry(entry, { outcome: 'abandoned', reason: 'app_closed', atMs: entry.lastSeenAtMs });
    return [entry];
  });
}

function readIncident(stored: z.output<typeof storedEntry>['incident']): RecoveryIncident {
  const { id, startedAtMs, outcome, ownershipPending, tokenRotation, powerEvent } = stored;
  const durationMs = timeSpan(stored.durationMs) ?? 0;
  const {
    closeCode: code,
    closeReason: reason,
    closeFrameReceived,
    receiveIdleMs,
  } = stored as Partial<RecoveryIncident>;
  return {
    id,
    startedAtMs,
    outcome,
    durationMs,
    reachableMs: timeSpan(stored.reachableMs, durationMs),
    transportBackMs: timeSpan(stored.transportBackMs, durationMs),
    ...closeFields({
      code: code ?? null,
      reason: reason ?? null,
      receivedCloseFrame: closeFrameReceived ?? null,
      receiveIdleMs: receiveIdleMs ?? null,
    }),
    attempts: countAttempts(stored.attempts),
    ownershipPending,
    tokenRotation,
    powerEvent,
    endReason: reasonCode(stored.endReason),
    previousServerSocket: serverSocketId(stored.previousServerSocket),
    nextServerSocket: serverSocketId(stored.nextServerSocket),
    appVersion: appVersionText(stored.appVersion),
    platform: platformText(stored.platform),
  };
}

function textLike(value: unknown, pattern: RegExp): string | null {
  return typeof value === 'string' && pattern.test(value) ? value : null;
}

/**
 * Stores the errors of the main process and the pages. It is safe to call in any error handler: it never throws and
 * never blocks.
 */
import { randomUUID } from 'node:crypto';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { getDb, type LocalDatabase } from '../../db/index.ts';
import { createErrorLogRepository, type ErrorLogRow } from './errorLogRepository.ts';
import type { ErrorLogServerClient } from './errorLogServerClient.ts';
import { contextText, storedText } from './errorText.ts';

const MAX_MESSAGE_LEN = 2000;
const MAX_STACK_LEN = 5000;
const MAX_CONTEXT_LEN = 2000;
/** A repeated error within this time only increases the count of the last one. */
const DEDUP_WINDOW_MS = 1000;
const DEDUP_CACHE_LIMIT = 500;
const DEDUP_CACHE_EVICT = 100;
const MAX_AGE_DAYS = 30;
const MAX_ROWS = 10_000;

export interface ErrorLogEntry {
  /** The default is "main". Pages use "renderer", and other services their own name. */
  source?: string;
  level?: 'error' | 'warn';
  message?: unknown;
  stack?: string | null;
  context?: unknown;
}

/** Services that the log needs but that may report errors themselves. They are passed in at startup. */
export interface ErrorLogPorts {
  currentUserId(): string | null;
  appVersion: string;
  server: ErrorLogServerClient | null;
}

const UNCONNECTED: ErrorLogPorts = { currentUserId: () => null, appVersion: 'unknown', server: null };

export type ErrorLogService = ReturnType<typeof createErrorLogService>;

export function createErrorLogService({
  database = getDb,
  now = Date.now,
}: {
  database?: () => LocalDatabase;
  now?: () => number;
} = {}) {
  let ports = UNCONNECTED;
  const repository = createErrorLogRepository({ database, server: () => ports.server });
  /** Rows whose count a repeated error may still increase, ordered by last occurrence, oldest first. */
  const recent = new Map<string, { id: string; seenAt: number }>();

  function persist(entry: ErrorLogEntry): void {
    guarded(() => {
      const row = rowOf(entry);
      if (!row.message) return;
      // A row that is written inside another service's transaction would be lost if that is rolled back. Transactions
      // are synchronous, so this one has ended when the microtask runs.
      if (database().inTransaction) queueMicrotask(() => guarded(() => record(row)));
      else record(row);
    });
  }

  function rowOf({ source, level, message, stack, context }: ErrorLogEntry): ErrorLogRow {
    return {
      id: randomUUID(),
      occurredAt: new Date(now()).toISOString(),
      source: source || 'main',
      level: level || 'error',
      message: storedText(String(message ?? ''), MAX_MESSAGE_LEN),
      stack: stack ? storedText(stack, MAX_STACK_LEN) : null,
      context: context === undefined || context === null ? null : storedText(contextText(context), MAX_CONTEXT_LEN),
      userId: ports.currentUserId(),
      appVersion: ports.appVersion,
    };
  }

  function record(row: ErrorLogRow): void {
    const key = `${row.source}:${row.level}:${row.message}`;
    const seenAt = now();
    const known = recent.get(key);
    recent.delete(key);
    if (known && seenAt - known.seenAt < DEDUP_WINDOW_MS) {
      recent.set(key, { id: known.id, seenAt });
      guarded(() => repository.bumpLocalCount(known.id));
      void repository.bumpRemoteCount(known.id);
    } else {
      repository.insertLocal(row);
      recent.set(key, { id: row.id, seenAt });
      void repository.insertRemote(row);
      if (recent.size > DEDUP_CACHE_LIMIT) {
        for (const oldest of [...recent.keys()].slice(0, DEDUP_CACHE_EVICT)) recent.delete(oldest);
      }
    }
    repository.save().catch(reportFailure);
  }

  function pruneOld() {
    const cutoff = new Date(now() - MAX_AGE_DAYS * 24 * 60 * 60 * 1000).toISOString();
    try {
      // The next save includes it. Saving here would delay the first screen.
      repository.pruneLocal(cutoff, MAX_ROWS);
      return { ok: true as const, days: MAX_AGE_DAYS, cutoff, source: 'local' as const };
    } catch (error) {
      console.warn('[errorLogService.pruneOld] failed:', messageOf(error));
      return { ok: false as const, error: messageOf(error) };
    }
  }

  return Object.freeze({
    persist,
    /** Alias of `persist`, which most services use. */
    logError: persist,
    /** Deletes rows that are too old or too many. */
    pruneOld,
    /** Resolves when everything that was recorded until now is on disk. */
    saved: () => repository.save(),
    connect(next: ErrorLogPorts): void {
      ports = next;
    },
  });
}

export const errorLogService = createErrorLogService();

function guarded(work: () => void): void {
  try {
    work();
  } catch (error) {
    reportFailure(error);
  }
}

function reportFailure(error: unknown): void {
  console.warn('[errorLogService.persist] failed:', messageOf(error));
}

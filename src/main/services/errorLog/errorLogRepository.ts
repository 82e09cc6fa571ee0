/** Stores errors in the local table and sends a copy to the server in the background. */
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { LocalDatabase } from '../../db/index.ts';
import type { ErrorLogServerClient } from './errorLogServerClient.ts';

export interface ErrorLogRow {
  id: string;
  occurredAt: string;
  source: string;
  level: string;
  message: string;
  stack: string | null;
  /** JSON text, possibly truncated. */
  context: string | null;
  userId: string | null;
  appVersion: string;
}

export function createErrorLogRepository({
  database,
  server,
}: {
  database: () => LocalDatabase;
  server: () => ErrorLogServerClient | null;
}) {
  /** Logs a failed upload here, because callers are error handlers and can't handle another error. */
  async function report(label: string, sent: Promise<unknown> | undefined): Promise<void> {
    try {
      await sent;
    } catch (error) {
      // Errors that occur while nobody is signed in stay on this computer.
      if (codeOf(error) === 'not_authenticated') return;
      console.warn(`[errorLogService.${label}] remote ingest failed:`, messageOf(error), codeOf(error));
    }
  }

  return Object.freeze({
    insertLocal(row: ErrorLogRow): void {
      database().run(
        `INSERT INTO error_logs
          (id, occurred_at, source, level, message, stack, context, user_id, app_version, count, created_at)
          VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, 1, ?)`,
        [
          row.id,
          row.occurredAt,
          row.source,
          row.level,
          row.message,
          row.stack,
          row.context,
          row.userId,
          row.appVersion,
          row.occurredAt,
        ],
      );
    },
    bumpLocalCount(id: string): void {
      database().run('UPDATE error_logs SET count = count + 1 WHERE id = ?', [id]);
    },
    /** Deletes rows before the cutoff, and the oldest ones above the maximum number. */
    pruneLocal(cutoff: string, maxRows: number): void {
      database().run('DELETE FROM error_logs WHERE occurred_at < ?', [cutoff]);
      database().run(
        'DELETE FROM error_logs WHERE id IN (SELECT id FROM error_logs ORDER BY occurred_at DESC LIMIT -1 OFFSET ?)',
        [maxRows],
      );
    },
    save: () => database().save(),

    insertRemote({ userId: _userId, context, ...row }: ErrorLogRow): Promise<void> {
      return report('insertRemote', server()?.insert({ ...row, context: context && parsedOr(context) }));
    },
    bumpRemoteCount(id: string): Promise<void> {
      return report('bumpRemoteCount', server()?.increment(id));
    },
  });
}

function parsedOr(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

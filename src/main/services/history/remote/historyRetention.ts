/**
 * The server deletes entries after a retention period. The local copy deletes them too, but only after the server has
 * confirmed for each entry that it is gone. Only the server's clock and settings are used.
 */

import { createSingleFlight } from '../../../../shared/async/singleFlight.ts';
import { isRecord } from '../../../../shared/records/looseValues.ts';
import { getDb, type LocalDatabase } from '../../../db/index.ts';
import { authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import { type RequestJson, requestJson } from '../../ai/server/paidAiServerClient.ts';
import { type HistoryUser, type RemoteHistoryReads, remoteHistoryReads } from './remoteHistoryReads.ts';

export const HISTORY_RETENTION_ROUTE = '/api/history/retention';

export interface HistoryRetentionWindow {
  enabled?: unknown;
  /** False if the server can't determine the account's retention period. */
  known?: unknown;
  /** The server rejects new entries that are older than this time. */
  insertCutoff?: unknown;
  cutoff?: unknown;
  now?: unknown;
}

export interface HistoryRetentionOptions {
  openDb?: () => LocalDatabase;
  request?: RequestJson;
  reads?: Pick<RemoteHistoryReads, 'findExistingIds'>;
  accounts?: Pick<typeof authSessionProvider, 'isAccountScopeCurrent'>;
}

const ENDED = ['success', 'failed', 'error', 'completed', 'cancelled', 'canceled'];

export function createHistoryRetention({
  openDb = getDb,
  request = requestJson,
  reads = remoteHistoryReads,
  accounts = authSessionProvider,
}: HistoryRetentionOptions = {}) {
  const running = createSingleFlight<HistoryRetentionWindow | null>();

  async function sync(user: HistoryUser): Promise<HistoryRetentionWindow | null> {
    try {
      const window = await request(HISTORY_RETENTION_ROUTE, { expectedAccountScope: user.expectedAccountScope });
      if (!isRecord(window)) return null;
      const expired = listExpiredLocalHistory(openDb(), user.userId, window);
      if (expired.length > 0) {
        const existing = await reads.findExistingIds(user, expired);
        if (!accounts.isAccountScopeCurrent(user.expectedAccountScope)) return null;
        const gone = expired.filter((id) => !existing.has(id));
        // Every list calls this, and every save writes the whole database file.
        if (gone.length === 0) return window;
        openDb().run('DELETE FROM history WHERE id IN (SELECT value FROM json_each(?))', [JSON.stringify(gone)]);
        await openDb().save();
      }
      return window;
    } catch {
      return null; // The program is offline or the server is older. The retention period is unknown then, so nothing is deleted.
    }
  }

  return {
    /**
     * Returns null if the retention period is unknown. Every list calls this, so simultaneous calls share one request.
     */
    syncHistoryRetention: (user: HistoryUser) =>
      running.run(`${user.userId}:${user.expectedAccountScope.generation}`, () => sync(user)),
  };
}

/**
 * Returns the time of the oldest entry that the server keeps, null if it keeps everything, or undefined if that is
 * unknown.
 */
export function retentionStartOf(window: HistoryRetentionWindow | null): string | null | undefined {
  if (!window) return undefined;
  if (window.enabled !== true) return null;
  const time = Date.parse(String(window.insertCutoff ?? window.cutoff));
  return window.known === true && !Number.isNaN(time) ? new Date(time).toISOString() : undefined;
}

/** Entries of running jobs never expire. */
export function listExpiredLocalHistory(db: LocalDatabase, userId: string, window: HistoryRetentionWindow): string[] {
  const cutoff = Date.parse(String(window.insertCutoff));
  const isKnown = window.enabled === true && window.known === true && cutoff <= Date.parse(String(window.now));
  if (!isKnown) return [];
  const rows = db.query<{ id: string }>(
    `SELECT id FROM history WHERE user_id = ? AND julianday(created_at) < julianday(?)
     AND status IN (${ENDED.map(() => '?')})`,
    [userId, new Date(cutoff).toISOString(), ...ENDED],
  );
  return rows.map(({ id }) => id);
}

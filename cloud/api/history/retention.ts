/** Deletes old generations. Without a limit in the settings, they are kept forever. */
import type { Cloud, CloudUser } from '../../contract.ts';

const DAY_MS = 24 * 60 * 60 * 1000;
/** Entries with another status are still running and are not deleted. */
const ENDED = ['success', 'failed', 'error', 'completed', 'cancelled', 'canceled'];

/**
 * Both cutoffs hold the same time, and `enabled` is true exactly when they are not null.
 */
export interface RetentionWindow {
  enabled: boolean;
  known: true;
  insertCutoff: string | null;
  cutoff: string | null;
  now: string;
}

/**
 * An unset, non-numeric, zero or negative setting gives no cutoff. With 30 days and a clock at
 * 2030-02-01, the cutoff is 2030-01-02.
 */
export function readWindow(cloud: Cloud): RetentionWindow {
  const now = cloud.now();
  const days = Number(cloud.settings.TARVEXBRD_HISTORY_RETENTION_DAYS) || 0;
  const cutoff = days > 0 ? new Date(now - days * DAY_MS).toISOString() : null;
  return { enabled: cutoff !== null, known: true, insertCutoff: cutoff, cutoff, now: new Date(now).toISOString() };
}

export async function removeExpired(cloud: Cloud, user: CloudUser): Promise<void> {
  const { cutoff } = readWindow(cloud);
  if (!cutoff) return;
  // One statement deletes the entries and passes their ids on to the deletion of the references.
  // The backslash makes the underscore literal, as LIKE would otherwise accept any character
  // there.
  await cloud.database.sql(
    `with expired as (delete from public.history where user_id = $1 and created_at < $2 and status = any ($3) returning id)
       delete from api.asset_references using expired
       where ref_type like 'history\\_%' and starts_with(ref_id, 'history:' || expired.id || ':')`,
    [user.id, new Date(cutoff), ENDED],
  );
}

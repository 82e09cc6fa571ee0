import type { HistoryStats } from '../../../shared/channels/history.ts';
import type { LooseRecord } from '../../../shared/records/looseValues.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';

/** Rows may be grouped; `count` then contains the size of the group. */
export function buildHistoryStats(rows: readonly object[], source: string, reason: string | null): HistoryStats {
  const stats = { totalRenders: 0, successCount: 0, failedCount: 0 };
  const byEngine: Record<string, number> = {};
  const byMonth: Record<string, number> = {};
  for (const row of rows as readonly LooseRecord[]) {
    const count = typeof row.count === 'number' ? row.count : 1;
    stats.totalRenders += count;
    if (row.status === 'success') stats.successCount += count;
    if (row.status === 'failed') stats.failedCount += count;
    add(byEngine, textOf(row.engine_name), count);
    add(byMonth, monthOf(row.created_at), count);
  }
  return { ...stats, successRenders: stats.successCount, byEngine, byMonth, source, reason };
}

/**
 * Returns the months of these times, newest first. Uses local time, because the history filters by local months: one of
 * them could be missing or empty otherwise.
 */
export function localMonthsOf(times: readonly unknown[]): string[] {
  const months = times.flatMap((time) => {
    const date = new Date(textOf(time));
    if (Number.isNaN(date.getTime())) return [];
    return [`${date.getFullYear()}-${String(date.getMonth() + 1).padStart(2, '0')}`];
  });
  return [...new Set(months)].sort().reverse();
}

/** Returns the month in the form "2025-01". */
function monthOf(time: unknown): string {
  return textOf(time).slice(0, 7);
}

function add(counts: Record<string, number>, key: string, count: number): void {
  if (key) counts[key] = (memberOf(counts, key) ?? 0) + count;
}

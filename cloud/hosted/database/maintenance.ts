/**
 * Regular maintenance that a Postgres server does in background processes, which the embedded Postgres doesn't have.
 * Without it, every save of a board would enlarge the data folder until the disk is full.
 */
import type { Queries } from './database.ts';

const INTERVAL_MS = 60_000;
/** After a crash, Postgres replays the log since the last checkpoint, which delays the start. */
const MAX_LOG_BYTES = 64 * 1024 * 1024;

/** Returns a function that stops the maintenance and waits for its current run. */
export function startMaintenance(database: Queries): () => Promise<void> {
  let running: Promise<void> | null = null;
  const timer = setInterval(() => {
    running ??= maintain(database)
      .catch((error) => console.error('[cloud] The database could not be cleaned up:', error))
      .finally(() => {
        running = null;
      });
  }, INTERVAL_MS).unref();
  return async () => {
    clearInterval(timer);
    await running;
  };
}

async function maintain({ sql }: Queries): Promise<void> {
  // The default thresholds of autovacuum. Vacuum one table at a time, so that other queries can run in between.
  const outdated = await sql<{ name: string }>(
    'select relid::regclass::text as name from pg_stat_all_tables where n_dead_tup > 50 + 0.2 * n_live_tup',
  );
  for (const { name } of outdated) await sql(`vacuum ${name}`);
  const [longLog] = await sql(
    'select from pg_control_checkpoint() where pg_wal_lsn_diff(pg_current_wal_lsn(), redo_lsn) > $1',
    [MAX_LOG_BYTES],
  );
  if (longLog) await sql('checkpoint');
}

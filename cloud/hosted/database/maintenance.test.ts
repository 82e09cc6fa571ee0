import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { openEmbeddedPostgres } from './embeddedPostgres.ts';

afterEach(() => vi.useRealTimers());

test('reuses the space of replaced rows, and keeps the log short', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const folder = await mkdtemp(join(tmpdir(), 'maintenance-'));
  const database = await openEmbeddedPostgres(join(folder, 'data'));
  const read = async (value: string) =>
    Number((await database.sql<{ value: string }>(`select ${value} as value`))[0]?.value);
  const logBytes = () => read('(select pg_wal_lsn_diff(pg_current_wal_lsn(), redo_lsn) from pg_control_checkpoint())');
  await database.sql("create table drafts as select 'empty' as body");

  for (let minute = 0; minute < 8; minute += 1) {
    for (let save = 0; save < 5; save += 1) {
      await database.sql(
        "update drafts set body = (select string_agg(md5(random()::text), '') from generate_series(1, 9000))",
      );
    }
    // Starts a new log file, which counts as 16 MB.
    await database.sql('select pg_switch_wal(), pg_stat_force_next_flush()');
    vi.advanceTimersByTime(60_000);
    await expect.poll(logBytes).toBeLessThan(64 * 1024 * 1024);
  }
  // Each save needs 0.3 MB.
  expect(await read("pg_total_relation_size('drafts')")).toBeLessThan(6_000_000);
  await database.close();
  await rm(folder, { recursive: true });
});

/*
 * Checks that the embedded Postgres flushes commits before confirming them, and that a failing
 * flush ends the process. Both tests replace `fs.fdatasyncSync` and then call
 * `syncBuiltinESMExports`, because named imports of a built-in module don't see the replacement
 * before that call.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import fs from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { openEmbeddedPostgres } from './embeddedPostgres.ts';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'durable-'));
});
afterAll(async () => {
  vi.restoreAllMocks();
  syncBuiltinESMExports();
  await rm(folder, { recursive: true });
});

test('keeps confirmed writes after a power failure', async () => {
  const [data, onDisk] = [join(folder, 'data'), join(folder, 'on-disk')];
  const database = await openEmbeddedPostgres(data);
  await database.sql('create table notes (number integer primary key, text text)');
  // Writes the new table to the data files, so the copy below is a complete starting point.
  await database.sql('checkpoint');
  fs.cpSync(data, onDisk, { recursive: true });

  // Simulates a disk that loses everything that was not flushed.
  const flush = fs.fdatasyncSync;
  // After each real flush, only the write-ahead log is copied. The data files in `onDisk` stay as
  // they were, so reopening must recover both rows from the log.
  const flushes = vi.spyOn(fs, 'fdatasyncSync').mockImplementation((file) => {
    flush(file);
    fs.cpSync(join(data, 'pg_wal'), join(onDisk, 'pg_wal'), { recursive: true });
  });
  syncBuiltinESMExports();
  await database.sql("insert into notes values (1, 'one')");
  await database.transaction(({ sql }) => sql("insert into notes values (2, 'two')"));
  expect(flushes).toHaveBeenCalledTimes(2);
  await database.sql('select * from notes');
  expect(flushes, 'reading costs nothing').toHaveBeenCalledTimes(2);
  // Must come before closing, otherwise flushes during shutdown could update the copy and hide a
  // lost commit.
  flushes.mockRestore();
  syncBuiltinESMExports();
  await database.close();

  const afterwards = await openEmbeddedPostgres(onDisk);
  expect(await afterwards.sql('select text from notes order by number')).toEqual([{ text: 'one' }, { text: 'two' }]);
  await afterwards.close();
});

test('exits when the disk accepts no more data, so that a new process can take over', async () => {
  // Runs in a child process, because the expected exit would otherwise end the test runner.
  const program = `
    import fs from 'node:fs';
    import { syncBuiltinESMExports } from 'node:module';
    import { openEmbeddedPostgres } from ${JSON.stringify(join(import.meta.dirname, 'embeddedPostgres.ts'))};
    const database = await openEmbeddedPostgres(process.argv[1]);
    fs.fdatasyncSync = () => { throw Object.assign(new Error('full'), { code: 'ENOSPC' }); };
    syncBuiltinESMExports();
    await database.sql('create table notes (number integer)').catch(() => {});
    await database.sql('select 1');
  `;
  const child = spawn(process.execPath, ['--input-type=module', '-e', program, join(folder, 'full')], {
    stdio: 'ignore',
    timeout: 60_000,
  });
  // Exit code 1 without a signal: a hanging child would be killed by the timeout and give `[null,
  // 'SIGTERM']`.
  expect(await once(child, 'exit')).toEqual([1, null]);
});

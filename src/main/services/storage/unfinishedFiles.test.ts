/*
 * Runs the temporary-file bookkeeping in a real folder that is created before and deleted after
 * each test. Every instance shares the notes path but has its own run id, so a later one treats
 * the notes of an earlier one as leftovers.
 */
import { mkdtemp, readdir, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createUnfinishedFiles } from './unfinishedFiles.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'unfinished-'));
});
afterEach(() => rm(folder, { recursive: true }));

/** Each instance simulates another run of the program. */
const start = () => createUnfinishedFiles(() => join(folder, 'notes'));

test('deletes only the unfinished files of a killed program at the next start', async () => {
  const killed = start();
  const temp = killed.nameFor(join(folder, 'plan.pdf'));
  await writeFile(join(folder, 'plan.pdf'), 'finished');
  const written = Promise.withResolvers<void>();
  void killed.withTemporaryFile(temp, async () => {
    await writeFile(temp, 'half of it');
    written.resolve();
    // Never settles, so the cleanup in `finally` isn't reached, and the half-written file and its
    // note stay behind.
    await new Promise(() => {});
  });
  await written.promise;

  const next = start();
  const running = next.nameFor(join(folder, 'tour.mp4'));
  await next.withTemporaryFile(running, async () => {
    await writeFile(running, 'just begun');
    // The note of the running write exists here too, and is skipped because it starts with this
    // instance's run id. The notes folder, plan.pdf and the new temporary file remain.
    await next.removeLeftovers();
    expect((await readdir(folder)).length).toBe(3);
  });
  expect((await readdir(folder)).sort()).toEqual(['notes', 'plan.pdf']);
  expect(await readdir(join(folder, 'notes'))).toEqual([]);
});

test('writes a file even if it cannot be recorded, for example on a full system disk', async () => {
  // A plain file where the notes folder belongs makes the recording fail.
  await writeFile(join(folder, 'notes'), 'not a folder');
  const unfinished = start();
  const temp = unfinished.nameFor(join(folder, 'plan.pdf'));
  await unfinished.withTemporaryFile(temp, async () => {
    await writeFile(temp, 'plan');
    await rename(temp, join(folder, 'plan.pdf'));
  });
  expect((await readdir(folder)).sort()).toEqual(['notes', 'plan.pdf']);
});

test('writes files whose names are almost as long as the file system allows', async () => {
  const unfinished = start();
  // The name has 80 × 3 + 4 = 244 bytes. With dots, UUID and suffix it would reach 287, over the
  // limit of 255; cut to 50 characters, it gives 193.
  const name = `${'도'.repeat(80)}.pdf`;
  const temp = unfinished.nameFor(join(folder, name));
  await unfinished.withTemporaryFile(temp, async () => {
    await writeFile(temp, 'plan');
    await rename(temp, join(folder, name));
  });
  expect(await readdir(folder)).toContain(name);
});

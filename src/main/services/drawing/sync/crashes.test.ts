/**
 * Kills the program at the file steps of a sync. The next start must open the document and complete the work exactly
 * once.
 */
import { cpSync } from 'node:fs';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { makeTestFolder } from '../../../../desktop/testFolders.ts';
import { createCrashingFiles, seededRandom } from '../testCrashes.ts';
import { openComputer, type TestComputer } from './testComputer.ts';
import { createTestServer, type TestServer } from './testServer.ts';

const COPY = 'Plan (충돌 사본)';

let server: TestServer;
let first: TestComputer;
let second: TestComputer;
let id: string;

// Leaves both computers in step with the server, so that each test starts from a common version.
// Only the listed timers are faked; `setImmediate` stays real, and file work can continue without
// advancing the clock.
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
  server = createTestServer();
  first = openComputer(server);
  second = openComputer(server);
  id = await first.create();
  await first.addPage(id, 'second page');
  await first.push(id);
  await second.open(id);
  await second.push(id);
});
afterEach(() => vi.useRealTimers());

/** Repeats the work, killed at one file step after another, and each time starts in the same folder. */
async function killAtSteps(
  template: string,
  work: (computer: TestComputer) => Promise<unknown>,
  check: (restarted: TestComputer, step: number) => Promise<void>,
  stride = 1,
): Promise<void> {
  // Created once with a fixed seed, so that a failing step can be reproduced in the next run.
  const random = seededRandom(7);
  // Has no upper limit: the loop ends with the first round in which the work finishes before its
  // kill step.
  for (let step = 1; ; step += stride) {
    const rootDir = makeTestFolder('drawing-sync');
    cpSync(template, rootDir, { recursive: true });
    const { files, crashed } = createCrashingFiles(random, step);
    const working = work(openComputer(server, { rootDir, files }));
    const isDone = await Promise.race([working.then(() => true), crashed.then(() => false)]);
    // Opens the same folder again with normal files, as the next start of the program would. The
    // check also runs after the last round, in which nothing was killed.
    await check(openComputer(server, { rootDir }), step);
    // Guards against a test that hardly kills anything. With a stride of 4 the steps are 1, 5, 9,
    // so the work must survive until step 9 at the earliest.
    if (isDone) return void expect(step).toBeGreaterThan(5);
  }
}

test('makes a conflict copy once, however often the program is killed meanwhile', async () => {
  await first.write(id, 'newer');
  await first.push(id);
  await second.write(id, 'mine');
  // Taken before the first round, so that whatever is added later must be a copy made by the
  // computer under test.
  const known = new Set(server.documents.keys());
  const open = (computer: TestComputer) => computer.open(id);

  const check = async (restarted: TestComputer, step: number) => {
    expect(await restarted.open(id), `step ${step}`).not.toHaveProperty('offline');
    expect(await restarted.documents(), `step ${step}`).toEqual({ Plan: 'newer', [COPY]: 'mine' });
    const rows = await restarted.repository.list();
    for (const row of rows) expect(await restarted.push(row.id)).toMatchObject({ ok: true });
    const added = [...server.documents].filter(([key]) => !known.has(key));
    expect(added.map(([, { manifest }]) => manifest.title)).toEqual([COPY]);
    // The folder is new in each round but the server is shared. Without this, the next round would
    // count the copy of this one as well.
    for (const [key] of added) server.documents.delete(key);
  };
  // Copying takes most of the steps.
  await killAtSteps(second.rootDir, open, check, 4);
});

test('does not treat partly written server content as a local edit', async () => {
  await first.write(id, 'newer');
  const [, page] = (await first.repository.load(id)).pages;
  // Two pages differ from the second computer's version, so a kill can fall between writing one
  // and the other.
  await first.write(id, 'newer as well', page?.id);
  await first.push(id);
  const open = (computer: TestComputer) => computer.open(id);
  await killAtSteps(second.rootDir, open, async (restarted, step) => {
    await restarted.open(id);
    expect(await restarted.documents(), `step ${step}`).toEqual({ Plan: 'newer' });
    expect(await restarted.textOf(id, page?.id)).toBe('newer as well');
  });
});

test('sends an edit to the server once', async () => {
  await second.write(id, 'mine');
  const revision = server.documents.get(id)?.revision ?? 0;
  // Cloned, because the server's own object changes with the push. Every round is reset to this
  // state, to match the folder that is copied anew.
  const stored = structuredClone(server.documents.get(id));
  const push = (computer: TestComputer) => computer.push(id);
  await killAtSteps(second.rootDir, push, async (restarted, step) => {
    // The lease of the killed program has expired.
    Object.assign(server.documents.get(id) ?? {}, { lease: null });
    await restarted.open(id);
    expect(await restarted.push(id), `step ${step}`).toMatchObject({ ok: true });
    expect(await restarted.documents(), `step ${step}`).toEqual({ Plan: 'mine' });
    // Exactly one more, even if the program was killed after the server had saved the edit but
    // before the answer was recorded.
    expect(server.documents.get(id)?.revision).toBe(revision + 1);
    if (stored) server.documents.set(id, structuredClone(stored));
  });
});

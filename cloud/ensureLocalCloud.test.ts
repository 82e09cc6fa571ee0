/*
 * Runs `ensureLocalCloud` mostly in separate processes, so that programs and clouds can really be
 * killed. Each test has its own folder, whose address file and lock show which cloud runs there
 * and whether it has ended. The programs hold the connections that keep a cloud alive; the tests
 * reach it through `connectCloud`, which doesn't count as use.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtemp, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { connectCloud } from './control.ts';
import { ensureLocalCloud } from './ensureLocalCloud.ts';
import { isFolderUnlocked, readAddress, writeAddress } from './folder.ts';

/**
 * With `-e` there is no script path, so `argv[1]` is the folder. The interval keeps the program
 * alive, since its connection to the cloud doesn't.
 */
const program = `
  import { ensureLocalCloud } from ${JSON.stringify(join(import.meta.dirname, 'ensureLocalCloud.ts'))};
  const environment = await ensureLocalCloud({ folder: process.argv[1] });
  console.log(environment.SUPABASE_URL);
  setInterval(() => {}, 1000);
`;

let folder: string;
let programs: ChildProcess[];

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'life-'));
  programs = [];
});
afterEach(async () => {
  for (const running of programs) running.kill('SIGKILL');
  // Without programs the cloud stops by itself. Its folder is removed only after the lock is free.
  await cloudEnded();
  await rm(folder, { recursive: true });
});

const cloudEnded = () => expect.poll(() => isFolderUnlocked(folder)).toBe(true);

/** Starts a separate program that uses the cloud. Returns the address that the program got. */
async function startProgram(): Promise<string> {
  const running = spawn(process.execPath, ['--input-type=module', '-e', program, folder], {
    env: { ...process.env, TARVEXBRD_CLOUD_UNUSED_AFTER_MS: '300' },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  programs.push(running);
  for await (const address of createInterface(running.stdout)) return address;
  throw new Error('The program ended before it had an address.');
}

test('shares one cloud between programs that start together, and stops it after the last one was killed', async () => {
  const addresses = await Promise.all(Array.from({ length: 5 }, startProgram));
  expect(new Set(addresses).size).toBe(1);
  // One program is left, and its connection alone must keep the cloud up for 600 ms, twice the
  // limit set in `startProgram`.
  for (const running of programs.slice(1)) running.kill('SIGKILL');
  const cloud = await connectCloud(folder);
  await new Promise((later) => setTimeout(later, 600));
  expect(await cloud.sql('select 1 as alive')).toEqual([{ alive: 1 }]);
  programs[0]?.kill('SIGKILL');
  await cloudEnded();
});

test('starts a new log when the old one is large', async () => {
  await writeFile(join(folder, 'cloud.log'), Buffer.alloc(11 * 1024 * 1024));
  await startProgram();
  expect((await stat(join(folder, 'cloud.log'))).size).toBeLessThan(1024 * 1024);
});

test('restarts a killed cloud at the same address, with all confirmed rows', async () => {
  const address = await startProgram();
  const first = await connectCloud(folder);
  await first.sql('create table public.counted (number integer primary key)');
  const confirmed: number[] = [];
  const writers = Array.from({ length: 4 }, async (_, writer) => {
    // Writer 1 inserts 1, 5, 9 and so on, so the writers never collide on the primary key. The
    // loop ends when an insert fails because the cloud was killed.
    for (let number = writer; ; number += 4) {
      await first.sql('insert into public.counted values ($1)', [number]);
      confirmed.push(number);
    }
  });
  const broken = Promise.allSettled(writers);
  await expect.poll(() => confirmed.length).toBeGreaterThan(200);
  const pid = async () => (await readAddress(folder))?.pid ?? 0;
  const killed = await pid();
  process.kill(killed, 'SIGKILL');
  await broken;

  await expect.poll(pid).not.toBe(killed);
  const second = await connectCloud(folder);
  expect(second.environment.SUPABASE_URL).toBe(address);
  const rows = await second.sql<{ number: number }>('select number from public.counted');
  const kept = new Set(rows.map((row) => row.number));
  // Extra rows are fine: the cloud may have stored a row whose answer was lost in the kill.
  expect(confirmed.filter((number) => !kept.has(number))).toEqual([]);
});

test('replaces the cloud of a previous version that is still running', async () => {
  const address = await startProgram();
  const previous = await readAddress(folder);
  // A different `sources` value makes the running cloud look outdated, so the next program asks it
  // to stop and starts another.
  if (previous) await writeAddress(folder, { ...previous, sources: 'previous version' });
  expect(await startProgram()).toBe(address);
  const pid = async () => (await readAddress(folder))?.pid;
  const current = await pid();
  expect(current).not.toBe(previous?.pid);
  expect(await startProgram()).toBe(address);
  expect(await pid()).toBe(current);
});

test("reports why a cloud can't start", async () => {
  // A file where the cloud needs a folder makes its process exit with an error. The message then
  // includes the end of the log, hence the `s` flag to match across lines.
  await writeFile(join(folder, 'hosted'), 'not a folder');
  await expect(ensureLocalCloud({ folder })).rejects.toThrow(/could not start.*EEXIST/s);
});

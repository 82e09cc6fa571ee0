import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { chmod, mkdir, mkdtemp, readdir, rm, symlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type CommandLine, takeInstanceLock } from './instanceLock.ts';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'lock-'));
});
afterAll(() => rm(folder, { recursive: true }));

async function startTogether(userData: string, count: number, options?: Parameters<typeof takeInstanceLock>[3]) {
  const handedOver: CommandLine[] = [];
  const accept = (second: CommandLine) => handedOver.push(second) > 0;
  const starts = Array.from({ length: count }, (_, index) =>
    takeInstanceLock(userData, { argv: ['program', `start-${index}`], workingFolder: '/' }, accept, options),
  );
  return { winners: (await Promise.all(starts)).filter(Boolean).length, handedOver };
}

test('lets one of many simultaneous starts win and hands it the command lines of the others', async () => {
  const { winners, handedOver } = await startTogether(join(folder, 'a'), 24);
  expect(winners).toBe(1);
  await vi.waitFor(() => expect(handedOver).toHaveLength(23));
  expect(new Set(handedOver.map(({ argv }) => argv[1])).size).toBe(23);
});

test('starts although another user has created the usual folder of the lock', async () => {
  const taken = join(folder, `tarvexbrd-${process.getuid?.()}`);
  await mkdir(taken);
  await chmod(taken, 0o777);
  const { winners, handedOver } = await startTogether(join(folder, 'c'), 2, { tempFolder: folder });
  expect(winners).toBe(1);
  await vi.waitFor(() => expect(handedOver).toHaveLength(1));
});

test.runIf(process.platform === 'linux')('starts although the temporary folder is full', async () => {
  const tempFolder = join(folder, 'full');
  const locks = join(tempFolder, `tarvexbrd-${process.getuid?.()}`);
  await mkdir(tempFolder);
  const userData = join(folder, 'e');
  await startTogether(userData, 1, { tempFolder });
  const names = await readdir(locks);
  await rm(locks, { recursive: true });
  await mkdir(locks, { mode: 0o700 });
  for (const name of names.filter((one) => one.endsWith('.pid'))) await symlink('/dev/full', join(locks, name));
  expect((await startTogether(userData, 1, { tempFolder })).winners).toBe(1);
});

/** Starts a process that holds the lock and answers every second start with `answer`. */
async function holdLock(userData: string, answer: boolean, more = ''): Promise<ChildProcess> {
  const script = `
    import { takeInstanceLock } from ${JSON.stringify(join(import.meta.dirname, 'instanceLock.ts'))};
    await takeInstanceLock(${JSON.stringify(userData)}, { argv: [], workingFolder: '/' }, () => ${answer});
    ${more}
    process.stdout.write('ready');
    setInterval(() => {}, 1_000);`;
  const holder = spawn(process.execPath, ['--input-type=module', '-e', script], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  await once(holder.stdout, 'data');
  return holder;
}

test('leaves no lock behind when the program is killed', async () => {
  const userData = join(folder, 'b');
  const killed = await holdLock(userData, true);
  killed.kill('SIGKILL');
  await once(killed, 'exit');
  expect((await startTogether(userData, 8)).winners).toBe(1);
});

test('starts again as soon as a program that is quitting has ended', async () => {
  const userData = join(folder, 'd');
  const quitting = await holdLock(userData, false);
  const ended = once(quitting, 'exit');
  const late = startTogether(userData, 2);
  const isEarly = await Promise.race([late.then(() => true), wait(300, false)]);
  expect(isEarly).toBe(false);
  quitting.kill('SIGKILL');
  await ended;
  expect(await late).toMatchObject({ winners: 1, handedOver: [{}] });
});

test('waits until a program that is ending has saved its data', async () => {
  const userData = join(folder, 'f');
  const saved = join(folder, 'saved');
  const save = `
    const { writeFileSync } = await import('node:fs');
    process.on('exit', () => {
      writeFileSync(1, 'ending');
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 500);
      writeFileSync(${JSON.stringify(saved)}, '');
    });
    process.on('SIGTERM', () => process.exit());`;
  const ending = await holdLock(userData, false, save);
  ending.kill('SIGTERM');
  await once(ending.stdout as Readable, 'data');
  expect((await startTogether(userData, 1)).winners).toBe(1);
  expect(existsSync(saved)).toBe(true);
});

test.each([
  ['a program that never finishes quitting', 'program_still_quitting', 'SIGCONT', { quitTimeoutMs: 0 }],
  ['a frozen program', 'program_not_responding', 'SIGSTOP', { answerTimeoutMs: 200 }],
] as const)('does not wait forever for %s', async (_case, code, signal, options) => {
  const userData = join(folder, code);
  const holder = await holdLock(userData, false);
  holder.kill(signal);
  await expect(startTogether(userData, 1, options)).rejects.toMatchObject({ code });
  if (signal === 'SIGSTOP')
    await expect(startTogether(userData, 1, options)).rejects.toMatchObject({ pid: holder.pid });
  holder.kill('SIGKILL');
});

import { spawnSync } from 'node:child_process';
import { chmod, mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type CommandLine, takeInstanceLock } from './instanceLock.ts';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'lock-'));
});
afterAll(() => rm(folder, { recursive: true }));

async function startTogether(userData: string, count: number) {
  const handedOver: CommandLine[] = [];
  const starts = Array.from({ length: count }, (_, index) =>
    takeInstanceLock(userData, { argv: ['program', `start-${index}`], workingFolder: '/' }, (second) => {
      handedOver.push(second);
    }),
  );
  return { winners: (await Promise.all(starts)).filter(Boolean).length, handedOver };
}

test('lets one of many simultaneous starts win and hands it the command lines of the others', async () => {
  const { winners, handedOver } = await startTogether(join(folder, 'a'), 24);
  expect(winners).toBe(1);
  await vi.waitFor(() => expect(handedOver).toHaveLength(23), { timeout: 60_000 });
  expect(new Set(handedOver.map(({ argv }) => argv[1])).size).toBe(23);
});

test('starts although another user has created the usual folder of the lock', async () => {
  const taken = join(folder, `tarvexbrd-${process.getuid?.()}`);
  await mkdir(taken);
  await chmod(taken, 0o777);
  vi.stubEnv('TMPDIR', folder);
  const { winners, handedOver } = await startTogether(join(folder, 'c'), 2);
  vi.unstubAllEnvs();
  expect(winners).toBe(1);
  await vi.waitFor(() => expect(handedOver).toHaveLength(1));
});

test('leaves no lock behind when the program is killed', async () => {
  const userData = join(folder, 'b');
  const killed = `
    import { takeInstanceLock } from ${JSON.stringify(join(import.meta.dirname, 'instanceLock.ts'))};
    const won = await takeInstanceLock(${JSON.stringify(userData)}, { argv: [], workingFolder: '/' }, () => {});
    process.kill(process.pid, won ? 'SIGKILL' : 'SIGTERM');`;
  expect(spawnSync(process.execPath, ['--input-type=module', '-e', killed]).signal).toBe('SIGKILL');
  expect((await startTogether(userData, 8)).winners).toBe(1);
});

/** Compares a second start of the program with a plain browser that opens an empty local page. */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { locateBrowserProfile, prepareBrowserProfile } from '../src/desktop/browser/browserProfile.ts';
import { locateBrowser } from '../src/desktop/browser/locateBrowser.ts';
import type { ControlledWindow, ControlMessage } from '../src/desktop/testControl.ts';
import { discardAfterRun, makeTestFolder } from '../src/desktop/testFolders.ts';
import { launchProgram, startLocalCloud, startProgram } from '../tests/support/program.ts';
import { type Measured, median } from './table.ts';

const ROUNDS = 5;
const LOOK_AGAIN_MS = 5;

export async function measureStart(): Promise<Measured[]> {
  const cloud = await startLocalCloud();
  const first = await startProgram({ cloud });
  await first.page('main');
  await first.quit();
  const bareProfile = makeTestFolder('tarvexbrd-bare-browser');
  discardAfterRun(locateBrowserProfile(bareProfile).folder);
  await showEmptyPage(bareProfile);

  const rounds: { splash: number; usable: number; bare: number }[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    rounds.push({ bare: await showEmptyPage(bareProfile), ...(await showProgram(first.profile, cloud)) });
  }
  const bare = median(rounds.map((round) => round.bare));
  return [
    { what: 'splash is there', ours: median(rounds.map(({ splash }) => splash)), bare, unit: 'ms', goal: 1.5 },
    { what: 'first screen can be used', ours: median(rounds.map(({ usable }) => usable)), bare, unit: 'ms', goal: 2 },
  ];
}

async function showProgram(profile: string, cloud: Awaited<ReturnType<typeof startLocalCloud>>) {
  const start = performance.now();
  const { child, exited } = await launchProgram({ profile, cloud });
  const seen = async (isWanted: (url: string) => boolean): Promise<number> => {
    for (;;) {
      const windows = await askForWindows(child);
      if (windows.some(({ url, visible }) => visible && isWanted(url))) return performance.now() - start;
    }
  };
  await once(child, 'message');
  const splash = await seen((url) => url.includes('/splash.html'));
  const usable = await seen((url) => url.includes('/index.html'));
  child.send({ id: 0, kind: 'quit' });
  await exited;
  return { splash, usable };
}

async function askForWindows(child: ChildProcess): Promise<ControlledWindow[]> {
  await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
  child.send({ id: 1, kind: 'windows' });
  const [message] = (await once(child, 'message')) as [ControlMessage];
  return 'answer' in message && Array.isArray(message.answer) ? (message.answer as ControlledWindow[]) : [];
}

/** Returns the time from starting the process to the first frame. */
async function showEmptyPage(profileFolder: string): Promise<number> {
  const profile = prepareBrowserProfile(profileFolder);
  const drawn = Promise.withResolvers<void>();
  const server = createServer((request, response) => {
    if (request.url === '/drawn') drawn.resolve();
    response.setHeader('Content-Type', 'text/html');
    response.end(
      '<!doctype html><script>requestAnimationFrame(() => requestAnimationFrame(() => fetch("/drawn")))</script>',
    );
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  const start = performance.now();
  const browser = spawn(
    locateBrowser(),
    ['--headless=new', '--no-first-run', `--user-data-dir=${profile.folder}`, `http://127.0.0.1:${port}/`],
    { ...profile.user, env: { ...process.env, HOME: profile.folder }, stdio: 'ignore' },
  );
  await drawn.promise;
  const time = performance.now() - start;
  browser.kill('SIGKILL');
  await once(browser, 'exit');
  server.close();
  return time;
}

/**
 * One of the computers of the soak run. It runs the program of one account, which can be killed at any moment and
 * restarted.
 */
import { execFile } from 'node:child_process';
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { promisify } from 'node:util';
import type { Locator, Page } from 'playwright-core';
import { makeTestFolder } from '../../../src/desktop/testFolders.ts';
import { canMountDisk, mountBrowserDisk } from '../browserDisk.ts';
import { type Program, startProgram } from '../program.ts';
import type { SoakCloud } from './soakCloud.ts';

export const ACCOUNT_PASSWORD = 'correct horse 1';
const WINDOW = { width: 1400, height: 900 };
/** The time after which a user would press "Try again". */
const RETRY_AFTER_MS = 40_000;

export type SoakComputer = Awaited<ReturnType<typeof startComputer>>;

export async function startComputer(cloud: SoakCloud, account: string) {
  const profile = makeTestFolder('tarvexbrd-home');
  // This file doesn't exist at first. Its mere existence makes the writes of the main process
  // fail, so fillDisk and emptyDisk switch the fault without restarting the program.
  const fullDisk = join(profile, 'full-disk');
  const env = {
    NODE_OPTIONS: `--import=${join(import.meta.dirname, 'fullDisk.ts')}`,
    TARVEXBRD_TEST_FULL_DISK: fullDisk,
  };
  const browserDisk = canMountDisk ? mountBrowserDisk(profile) : null;
  const unmount = () => browserDisk?.unmount();
  // Unmounts the disk even if the run ends before discard is called. Handlers of 'exit' can't wait
  // for asynchronous work.
  process.once('exit', unmount);
  let program = await start();

  // Runs for the first start and for each restart. Profile and environment stay the same, so a
  // restarted program finds the files that the killed one left behind.
  async function start(): Promise<Program> {
    const started = await startProgram({ cloud, profile, env });
    const page = await started.page('main');
    await page.setViewportSize(WINDOW);
    await page.emulateMedia({ reducedMotion: 'reduce' });
    return started;
  }

  return {
    account,
    // A getter, because restart replaces the program. Code that copies this property into a
    // variable keeps the old program after a restart.
    get program() {
      return program;
    },
    page: () => program.page('main'),
    async signIn(): Promise<void> {
      const answer = await program.invoke('auth:signin', {
        email: `${account}@example.com`,
        password: ACCOUNT_PASSWORD,
      });
      if (!answer.ok) throw new Error(`${account} could not sign in: ${answer.error}`);
    },
    kill: () => program.kill(),
    quit: () => program.quit(),
    /** The computer can't be used after this. */
    async discard(): Promise<void> {
      // The program ends before its disk is unmounted. After that the exit handler is removed, so
      // that it doesn't unmount a second time.
      await program.kill();
      process.off('exit', unmount);
      unmount();
    },
    killBrowser: () => killBrowserOf(program),
    /** The program and its browser can write no files until the disk is emptied. */
    async fillDisk(): Promise<void> {
      await writeFile(fullDisk, '');
      browserDisk?.fill();
    },
    async emptyDisk(): Promise<void> {
      browserDisk?.empty();
      await rm(fullDisk, { force: true });
    },
    // Node sets exitCode after a normal end and signalCode after a kill. Both are null while the
    // process runs, so both have to be checked.
    isDead: () => program.process.exitCode !== null || program.process.signalCode !== null,
    async restart(): Promise<void> {
      await program.kill();
      program = await start();
    },
  };
}

/**
 * Lists only the direct children of the program and picks the one started with the debugging pipe.
 * From a line like "  4321 chrome --remote-debugging-pipe", parseInt skips the spaces and stops
 * after 4321. The parameter binds only `pid`, so `process.kill` is still that of Node.
 */
async function killBrowserOf({ process: { pid } }: Program): Promise<void> {
  const { stdout } = await promisify(execFile)('ps', ['-o', 'pid=,args=', '--ppid', String(pid)]);
  const browser = stdout.split('\n').find((line) => line.includes('--remote-debugging-pipe'));
  if (browser) process.kill(Number.parseInt(browser, 10), 'SIGKILL');
}

/** Opens an address of the program, and retries until the page is ready. */
export async function openAddress(page: Page, address: string, ready: Locator): Promise<void> {
  // There is no limit here: the loop only ends when `ready` is visible or a call on the page
  // throws, for example because the window was killed. Callers need their own time limit.
  for (;;) {
    await page.evaluate((hash) => {
      if (location.hash !== hash) location.hash = hash;
    }, address);
    const isReady = await ready.waitFor({ timeout: RETRY_AFTER_MS }).then(
      () => true,
      () => false,
    );
    if (isReady) return;
    const retry = page.getByRole('button', { name: '다시 시도' }).first();
    if (await retry.isVisible()) await retry.click();
    else await page.reload();
    await wait(500);
  }
}

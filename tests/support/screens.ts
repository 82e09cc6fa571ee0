/**
 * Setup and actions that most end-to-end tests share. Everything that is opened here is closed after the tests of the
 * file.
 */
import { chmod, mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, afterEach } from 'vitest';
import {
  type LocalCloud,
  type Program,
  type ProgramOptions,
  signUp,
  startLocalCloud,
  startProgram,
} from './program.ts';

export * from './pageActions.ts';

/** Screenshots of the windows of failed tests. The temporary folder is deleted after the tests. */
const FAILURES = join(import.meta.dirname, '..', '..', 'out', 'failed-tests');

const opened: { program: Program; page: Page; errors: string[] }[] = [];
const cleanups: (() => Promise<unknown>)[] = [];
afterEach(async ({ task }) => {
  if (task.result?.state !== 'fail') return;
  await mkdir(FAILURES, { recursive: true });
  for (const { program, page, errors } of opened.filter((one) => !one.page.isClosed())) {
    const path = join(FAILURES, `${Date.now()}.png`);
    await page.screenshot({ path, timeout: 10_000 }).catch(() => undefined);
    console.error([`Failed: ${task.name}`, page.url(), path, ...errors, program.log().slice(-2_000)].join('\n'));
  }
});
afterAll(async () => {
  // In reverse order: programs are closed before their cloud, and files are deleted last.
  for (const cleanUp of cleanups.splice(0).reverse()) await cleanUp();
});

export async function openCloud(settings?: Record<string, string>): Promise<LocalCloud> {
  const cloud = await startLocalCloud(settings);
  cleanups.push(() => cloud.stop());
  return cloud;
}

/** Starts the program and returns it with its main window. To restart a program, pass its `profile`. */
export async function openProgram(options: ProgramOptions): Promise<[Program, Page]> {
  const program = await startProgram(options);
  cleanups.push(() => program.kill());
  const page = await program.page('main');
  const errors: string[] = [];
  // React also writes the errors of failed screens to the console.
  page.on('console', (message) => message.type() === 'error' && errors.push(message.text()));
  opened.push({ program, page, errors });
  await page.setViewportSize({ width: 1400, height: 900 });
  // Clicks and drags miss elements that are still moving, and on a busy computer animations take long.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  return [program, page];
}

/** Starts the program and signs in with a new account. */
export async function openProgramFor(
  cloud: LocalCloud,
  { account, displayName }: { account: string; displayName: string },
): Promise<[Program, Page]> {
  const [program, page] = await openProgram({ cloud });
  await signUp(program, { email: `${account}@example.com`, password: 'correct horse 1' });
  await program.invoke('auth:update-display-name', { displayName });
  return [program, page];
}

/**
 * Creates a folder for files that a window opens. If the tests run as root, the browser runs as another user, who must
 * be able to read them.
 */
export async function makeSharedFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'tarvexbrd-files-'));
  cleanups.push(() => rm(folder, { recursive: true }));
  await chmod(folder, 0o755);
  return folder;
}

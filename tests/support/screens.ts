/** Set-up and steps that most end-to-end tests share. Whatever is opened here is closed after the tests of the file. */
import { chmod, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll } from 'vitest';
import {
  type LocalCloud,
  type Program,
  type ProgramOptions,
  signUp,
  startLocalCloud,
  startProgram,
} from './program.ts';

export * from './pageActions.ts';

const cleanups: (() => Promise<unknown>)[] = [];
afterAll(async () => {
  // Programs before their cloud, and both before the files that they use.
  for (const cleanUp of cleanups.splice(0).reverse()) await cleanUp();
});

export async function openCloud(settings?: Record<string, string>): Promise<LocalCloud> {
  const cloud = await startLocalCloud(settings);
  cleanups.push(() => cloud.stop());
  return cloud;
}

/** Starts the program and returns it with its main window. Pass the `profile` of another one for a restart. */
export async function openProgram(options: ProgramOptions): Promise<[Program, Page]> {
  const program = await startProgram(options);
  cleanups.push(() => program.kill());
  const page = await program.page('main');
  await page.setViewportSize({ width: 1400, height: 900 });
  // A click or drag has no effect on what still moves, and on a busy computer that lasts long.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  return [program, page];
}

/** A program where a new account has signed in. */
export async function openProgramFor(
  cloud: LocalCloud,
  { account, displayName }: { account: string; displayName: string },
): Promise<[Program, Page]> {
  const [program, page] = await openProgram({ cloud });
  await signUp(program, { email: `${account}@example.com`, password: 'correct horse 1' });
  await program.invoke('auth:update-display-name', { displayName });
  return [program, page];
}

/** The window loads a new page when its account leaves, and that can cut off the call's answer. */
export async function signOut(program: Program): Promise<void> {
  const page = await program.page('main');
  // On a busy computer, the first screen can be there before its page has loaded, and that event would be taken for the next.
  await page.waitForLoadState();
  const reloaded = page.waitForEvent('load');
  await program.invoke('auth:signout').catch(() => undefined);
  await reloaded;
}

/** For files that a window opens. As root, the browser runs as another user, who must be able to read them. */
export async function makeSharedFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'tarvexbrd-files-'));
  cleanups.push(() => rm(folder, { recursive: true }));
  await chmod(folder, 0o755);
  return folder;
}

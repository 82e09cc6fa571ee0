import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { promisify } from 'node:util';
import { connectProtocol, type Protocol } from '../protocol.ts';
import type { BrowserProfile } from './browserProfile.ts';

export interface Browser {
  readonly protocol: Protocol;
  /** Settles with the exit code when the browser process has ended, or with null if a signal ended it. */
  readonly ended: Promise<number | null>;
  /** Opens an app window without going through an existing page. */
  openWindow(address: string): void;
  /** Ends the browser without asking its pages whether they may close. */
  close(): Promise<void>;
}

export interface BrowserLaunch {
  program: string;
  args: readonly string[];
  profile: BrowserProfile;
  /** Address of the window that opens together with the browser; null when headless. */
  firstWindow: string | null;
  env?: NodeJS.ProcessEnv;
}

const CLOSE_LIMIT_MS = 3_000;
/** If a policy forbids remote debugging, the browser opens its window but never answers our commands. */
const ANSWER_LIMIT_MS = 60_000;
/** Exit codes of a browser that found its profile in use: it handed its window to the running browser, or failed to. */
const PROFILE_HELD = [0, 21];
const TAKEOVER_ATTEMPTS = 40;
const TAKEOVER_PAUSE_MS = 250;
/** Some file systems still store tiny files when the disk is full. */
const WRITE_TEST_BYTES = 256 * 1024;

export async function launchBrowser(launch: BrowserLaunch): Promise<Browser> {
  for (let attempt = 1; ; attempt += 1) {
    const browser = await tryLaunch(launch).catch((error) => {
      requireWritableProfile(launch.profile);
      throw error;
    });
    if (browser) return browser;
    // The browser exits in the same way if it can't write to the profile.
    requireWritableProfile(launch.profile);
    if (attempt === TAKEOVER_ATTEMPTS) throw startError('Another browser holds the profile of the program.');
    await wait(TAKEOVER_PAUSE_MS);
  }
}

/**
 * Returns null if a browser of an earlier run still uses the profile. That browser takes over the new window and is
 * about to end.
 */
async function tryLaunch({ program, args, profile, firstWindow, env = process.env }: BrowserLaunch) {
  const options = {
    env: { ...env, ...(profile.user && writableFolderEnvironment(profile.folder)) },
    ...profile.user,
    windowsHide: true,
  };
  // The browser must keep running after its last window closes, because another window may be about to open.
  const window = firstWindow ? [`--app=${firstWindow}`, '--keep-alive-for-test'] : ['--no-startup-window'];
  const child = spawn(program, [...args, ...window], {
    ...options,
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
  });
  const lastErrorLine = collectLastLine(child);
  const ended = new Promise<number | null>((resolve) => {
    child.once('exit', resolve);
    child.once('error', () => resolve(null));
  });
  const [, , , input, output] = child.stdio as [null, null, Readable, Writable, Readable];
  const protocol = connectProtocol({ input, output });

  const answerTimeout = setTimeout(() => child.kill('SIGKILL'), ANSWER_LIMIT_MS);
  const started = await Promise.race([protocol.send('Browser.getVersion').catch(() => null), ended.then(() => null)]);
  const exitCode = started ? null : await ended;
  clearTimeout(answerTimeout);
  if (!started) {
    if (exitCode !== null && PROFILE_HELD.includes(exitCode)) return null;
    throw startError(`The browser did not start: ${lastErrorLine()}`);
  }

  // When this program exits, the browser notices that the pipe has closed, and saves the storage of its pages before it
  // ends. Don't send SIGTERM as well, because the browser would then end without saving.

  return {
    protocol,
    ended,
    openWindow(address: string) {
      const windowArgs = [`--user-data-dir=${profile.folder}`, '--test-type', `--app=${address}`];
      spawn(program, windowArgs, { ...options, stdio: 'ignore' }).unref();
    },
    async close() {
      protocol.send('Browser.close').catch(() => {
        // The browser had already ended.
      });
      await Promise.race([ended, wait(CLOSE_LIMIT_MS, undefined, { ref: false })]);
      child.kill('SIGKILL');
      await ended;
      await deleteMemoryDumps(profile);
    },
  };
}

/**
 * The browser saves the memory of crashed pages, which can contain a password. If it runs as another user, these files
 * are in the profile. They are deleted as that user, who could otherwise make root delete other files through a link.
 */
async function deleteMemoryDumps({ folder, user }: BrowserProfile): Promise<void> {
  if (!user) return;
  const dumps = ['chromium', 'google-chrome'].map((name) => join(folder, name, 'Crash Reports', 'pending'));
  await promisify(execFile)('rm', ['-rf', ...dumps], user).catch((error) => {
    console.warn('[desktop] memory dumps of crashed pages remain:', error.code);
  });
}

/** Returns environment variables with writable folders, because the unprivileged user has no home folder. */
export function writableFolderEnvironment(folder: string) {
  return { HOME: folder, XDG_CONFIG_HOME: folder, XDG_CACHE_HOME: folder, XDG_RUNTIME_DIR: folder };
}

/** Throws the system's error if the disk is full or read-only. */
function requireWritableProfile({ folder, user }: BrowserProfile): void {
  // As root, this process must not write to a folder that another user can replace with a link.
  if (user) return;
  const file = join(folder, `write-test-${process.pid}`);
  try {
    writeFileSync(file, Buffer.alloc(WRITE_TEST_BYTES));
  } finally {
    rmSync(file, { force: true });
  }
}

function collectLastLine(child: ChildProcess): () => string {
  let text = '';
  child.stderr?.on('data', (chunk: Buffer) => {
    text = (text + chunk).slice(-2_000);
  });
  child.once('error', (error) => {
    text = error.message;
  });
  return () => text.trim().split('\n').at(-1) ?? '';
}

function startError(message: string) {
  return Object.assign(new Error(message), { code: 'browser_start_failed' });
}

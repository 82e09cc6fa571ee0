/** Connects programs to the cloud on this computer, and starts it if necessary. */
import { type ChildProcess, spawn } from 'node:child_process';
import { closeSync, mkdirSync, openSync, readFileSync, renameSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { CloudEnvironment } from './contract.ts';
import { askToStop, openKeepAliveConnection } from './control.ts';
import { isFolderUnlocked, readAddress, readSourcesVersion } from './folder.ts';

const START_LIMIT_MS = 60_000;
const POLL_INTERVAL_MS = 30;
/** When the system shuts down, the cloud may end shortly before the program. Don't restart it then. */
const RESTART_DELAY_MS = 500;
const RETRY_DELAY_MS = 10_000;
const MAX_LOG_BYTES = 10 * 1024 * 1024;

/**
 * Returns the environment variables that a program needs. The cloud runs until shortly after the last process that
 * called this has ended or crashed. Several processes may call it at the same time.
 */
export async function ensureLocalCloud({
  folder: given,
  env = { ...process.env },
}: {
  folder: string;
  /** Environment for the cloud if it must be started. */
  env?: NodeJS.ProcessEnv;
}): Promise<CloudEnvironment> {
  const folder = resolve(given);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const first = await findOrStart(folder, env, await stopOutdatedCloud(folder));
  void keepRunning(first, () => findOrStart(folder, env));
  return first.environment;
}

/**
 * After an update, the new program can start before the previous cloud has ended, which doesn't have its tables and
 * routes. Returns the secret of the stopped cloud. Programs that still use it continue with the new one.
 */
async function stopOutdatedCloud(folder: string): Promise<string | null> {
  const address = await readAddress(folder);
  if (!address || isFolderUnlocked(folder) || address.sources === (await readSourcesVersion())) return null;
  return (await askToStop(address)) ? address.secret : null;
}

interface RunningCloud {
  environment: CloudEnvironment;
  ended: Promise<void>;
}

/** Restarts the cloud after a crash. It uses the same address again, so programs reconnect by themselves. */
async function keepRunning(first: RunningCloud, start: () => Promise<RunningCloud>): Promise<never> {
  let running: RunningCloud | null = first;
  for (;;) {
    await running?.ended;
    await wait(running ? RESTART_DELAY_MS : RETRY_DELAY_MS, undefined, { ref: false });
    console.warn('[cloud] The local cloud has ended and is started again.');
    running = await start().catch((error: unknown) => {
      console.error('[cloud]', error);
      return null;
    });
  }
}

async function findOrStart(folder: string, env: NodeJS.ProcessEnv, stopped?: string | null): Promise<RunningCloud> {
  let started: ChildProcess | null = null;
  for (const deadline = Date.now() + START_LIMIT_MS; Date.now() < deadline; await wait(POLL_INTERVAL_MS)) {
    const address = await readAddress(folder);
    const connection = address && address.secret !== stopped && (await openKeepAliveConnection(address));
    if (connection) return { ...connection, environment: address.environment };
    if (started?.exitCode) throw new Error(`The local cloud could not start.\n${lastLines(folder)}`);
    // If the folder is locked, a cloud is just starting or stopping. Wait for it.
    if (isFolderUnlocked(folder) && !isRunning(started)) started = startProcess(folder, env);
  }
  throw new Error(`The local cloud did not answer in time.\n${lastLines(folder)}`);
}

function startProcess(folder: string, env: NodeJS.ProcessEnv): ChildProcess {
  const log = openLog(folder);
  const program = join(import.meta.dirname, 'main.ts');
  const child = spawn(process.execPath, [program, folder], {
    detached: true,
    env,
    stdio: ['ignore', log, log],
    windowsHide: true,
  });
  closeSync(log);
  child.unref();
  return child;
}

/** Moves a large log of earlier runs to a second file, which replaces the previous one. */
function openLog(folder: string): number {
  const path = join(folder, 'cloud.log');
  try {
    if (statSync(path).size > MAX_LOG_BYTES) renameSync(path, join(folder, 'cloud.old.log'));
  } catch {
    // There is no log yet, or another process has it open on Windows. The next start tries again.
  }
  return openSync(path, 'a', 0o600);
}

function isRunning(child: ChildProcess | null): boolean {
  return child !== null && child.exitCode === null && child.signalCode === null;
}

function lastLines(folder: string): string {
  return readFileSync(join(folder, 'cloud.log'), 'utf8').split('\n').slice(-20).join('\n');
}

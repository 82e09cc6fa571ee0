/** Brings a program and the cloud of this computer together: finds the running one, or starts it. */
import { type ChildProcess, spawn } from 'node:child_process';
import { closeSync, mkdirSync, openSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { CloudEnvironment } from './contract.ts';
import { holdLine } from './control.ts';
import { isFolderFree, readAddress } from './folder.ts';

const START_LIMIT_MS = 60_000;
const LOOK_AGAIN_MS = 30;
/** A system that shuts down ends cloud and program one after the other; nothing should be started in between. */
const RESTART_DELAY_MS = 500;
const RETRY_DELAY_MS = 10_000;

/**
 * Answers what a program needs in its environment. The cloud runs on for as long as this process lives, and ends soon
 * after the last one that called this, however that ends. Any number of processes may call it at once.
 */
export async function ensureLocalCloud({
  folder: given,
  env = { ...process.env },
}: {
  folder: string;
  /** Of the cloud, when it has to be started. */
  env?: NodeJS.ProcessEnv;
}): Promise<CloudEnvironment> {
  const folder = resolve(given);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const first = await findOrStart(folder, env);
  void keepRunning(first, () => findOrStart(folder, env));
  return first.environment;
}

interface RunningCloud {
  environment: CloudEnvironment;
  ended: Promise<void>;
}

/** Starts the cloud again whenever it dies. It comes back at its old address, so the program goes on by itself. */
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

async function findOrStart(folder: string, env: NodeJS.ProcessEnv): Promise<RunningCloud> {
  let started: ChildProcess | null = null;
  for (const deadline = Date.now() + START_LIMIT_MS; Date.now() < deadline; await wait(LOOK_AGAIN_MS)) {
    const address = await readAddress(folder);
    const line = address && (await holdLine(address));
    if (line) return { ...line, environment: address.environment };
    if (started?.exitCode) throw new Error(`The local cloud could not start.\n${lastLines(folder)}`);
    // A taken folder belongs to a cloud that is about to answer, or about to end.
    if (isFolderFree(folder) && !isRunning(started)) started = startProcess(folder, env);
  }
  throw new Error(`The local cloud did not answer in time.\n${lastLines(folder)}`);
}

function startProcess(folder: string, env: NodeJS.ProcessEnv): ChildProcess {
  const log = openSync(join(folder, 'cloud.log'), 'a', 0o600);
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

function isRunning(child: ChildProcess | null): boolean {
  return child !== null && child.exitCode === null && child.signalCode === null;
}

function lastLines(folder: string): string {
  return readFileSync(join(folder, 'cloud.log'), 'utf8').split('\n').slice(-20).join('\n');
}

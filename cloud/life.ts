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

/**
 * Answers what a program needs in its environment. The cloud runs on for as long as this process lives, and ends soon
 * after the last one that called this, however that ends. Any number of processes may call it at once.
 */
export async function ensureLocalCloud(options: {
  folder: string;
  /** Of the cloud, when it has to be started. */
  env?: NodeJS.ProcessEnv;
}): Promise<CloudEnvironment> {
  const folder = resolve(options.folder);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  let started: ChildProcess | null = null;
  for (const deadline = Date.now() + START_LIMIT_MS; Date.now() < deadline; await wait(LOOK_AGAIN_MS)) {
    const address = await readAddress(folder);
    if (address && (await holdLine(address))) return address.environment;
    if (started?.exitCode) throw new Error(`The local cloud could not start.\n${lastLines(folder)}`);
    // A taken folder belongs to a cloud that is about to answer, or about to end.
    if (isFolderFree(folder) && !isRunning(started)) started = startProcess(folder, options.env);
  }
  throw new Error(`The local cloud did not answer in time.\n${lastLines(folder)}`);
}

function startProcess(folder: string, env = process.env): ChildProcess {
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

import { execFile, spawn } from 'node:child_process';

export interface ProgramRun {
  /** Null if the process was ended by a signal. */
  exitCode: number | null;
  output: string;
}

/**
 * Runs a system program and waits until it exits. The arguments don't pass through a shell. Returns null if the program
 * can't be run here.
 */
export type RunProgram = (
  command: string,
  args: readonly string[],
  options?: { environment?: NodeJS.ProcessEnv; signal?: AbortSignal },
) => Promise<ProgramRun | null>;

const MAX_OUTPUT_BYTES = 64 * 1024 * 1024;

export const runProgram: RunProgram = (command, args, { environment, signal } = {}) =>
  new Promise((resolve) => {
    const options = { env: { ...process.env, ...environment }, signal, maxBuffer: MAX_OUTPUT_BYTES, windowsHide: true };
    execFile(command, args, options, (error, output) => {
      if (!error) resolve({ exitCode: 0, output });
      else if (typeof error.code === 'number') resolve({ exitCode: error.code, output });
      else if (error.killed || error.signal || error.name === 'AbortError') resolve({ exitCode: null, output });
      else resolve(null);
    });
  });

const LAUNCH_WAIT_MS = 5_000;

/**
 * Starts a program that keeps running after this one ends. Returns an error text, or an empty string on success. If the
 * launcher still runs after a few seconds, it counts as success, because some launchers become the opened program.
 */
export function launchProgram(
  command: string,
  args: readonly string[],
  environment?: Record<string, string>,
  user?: { uid: number; gid: number } | null,
): Promise<string> {
  return new Promise((resolve) => {
    const launched = spawn(command, args, {
      env: { ...process.env, ...environment },
      ...user,
      detached: true,
      stdio: 'ignore',
      windowsHide: true,
    });
    const timer = setTimeout(resolve, LAUNCH_WAIT_MS, '');
    launched.unref();
    launched.once('error', (error) => finish(error.message));
    launched.once('exit', (code) => finish(code ? `${command} ended with code ${code}` : ''));
    function finish(failure: string) {
      clearTimeout(timer);
      resolve(failure);
    }
  });
}

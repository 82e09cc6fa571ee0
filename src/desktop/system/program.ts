import { execFile, spawn } from 'node:child_process';

export interface ProgramRun {
  /** Null when a signal ended it. */
  exitCode: number | null;
  output: string;
}

/** Runs a program of the system and waits for its end. No shell reads the arguments. Null: it can't be run here. */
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
 * Starts a program that outlives this one. Returns an error text, empty when it went well. A launcher that is
 * still running after a few seconds has turned into the program it opened.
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

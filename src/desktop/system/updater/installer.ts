/**
 * Runs as a separate process during an update: waits until the program has ended, replaces it with the new version and
 * starts it. The only argument is the plan as JSON.
 */
import { spawn } from 'node:child_process';
import { homedir } from 'node:os';
import { finished } from 'node:stream/promises';
import { type Replacement, replaceProgram } from './replaceProgram.ts';

export interface InstallPlan extends Replacement {
  /** Started after the installation; if that failed, this starts the old version. */
  relaunch: { command: string; args: readonly string[] } | null;
}

const plan: InstallPlan = JSON.parse(process.argv[2] ?? '');

// The program holds the other end of this pipe, which closes when the program ends, even after a crash.
process.stdin.resume();
await finished(process.stdin).catch(() => {});

try {
  await replaceProgram(plan);
  console.log('The update is installed.');
} catch (error) {
  console.error('The update was not installed:', error);
  process.exitCode = 1;
}
if (plan.relaunch) {
  const { command, args } = plan.relaunch;
  spawn(command, args, { cwd: homedir(), detached: true, stdio: 'ignore' }).unref();
}

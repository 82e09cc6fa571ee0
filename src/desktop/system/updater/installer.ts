/**
 * Runs as a process of its own while the program ends: waits for that end, puts the new version in its place and
 * starts it. Its one argument is the plan as JSON.
 */
import { spawn } from 'node:child_process';
import { homedir } from 'node:os';
import { finished } from 'node:stream/promises';
import { type Replacement, replaceProgram } from './replaceProgram.ts';

export interface InstallPlan extends Replacement {
  /** Started afterwards, the old version when the replacement failed. */
  relaunch: { command: string; args: readonly string[] } | null;
}

const plan: InstallPlan = JSON.parse(process.argv[2] ?? '');

// The program holds the other end of this pipe: it closes with the process, however that ends.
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

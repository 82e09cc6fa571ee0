/**
 * Runs as a separate process during an update: waits until the program has ended, replaces it with the new version and
 * starts it. The only argument is the plan as JSON.
 */
import { spawn } from 'node:child_process';
import { homedir } from 'node:os';
import { finished } from 'node:stream/promises';
import { takeInstanceLock } from '../../application/instanceLock.ts';
import { type Replacement, replaceProgram } from './replaceProgram.ts';

export interface InstallPlan extends Replacement {
  /** The installer holds the instance lock of this folder while it replaces the program. */
  userDataFolder: string;
  /** Started after the installation; if that failed, this starts the old version. */
  relaunch: { command: string; args: readonly string[] } | null;
}

const plan: InstallPlan = JSON.parse(process.argv[2] ?? '');

// The program holds the other end of this pipe, which closes when the program ends, even after a crash.
process.stdin.resume();
await finished(process.stdin).catch(() => {});

let isInstalling = true;
/** The arguments of starts during the installation, for example a link. The new version receives them. */
const laterArguments: string[] = [];

try {
  // Users who see no window start the program again. Without the lock, the old version would run while its files are
  // replaced, and its screens could no longer be loaded.
  const isLocked = await takeInstanceLock(plan.userDataFolder, { argv: [], workingFolder: homedir() }, ({ argv }) => {
    if (isInstalling) laterArguments.push(...argv.slice(2));
    return isInstalling;
  });
  if (!isLocked) {
    console.log('The update was not installed, because the program is running again.');
    process.exit();
  }
  await replaceProgram(plan);
  console.log('The update is installed.');
} catch (error) {
  console.error('The update was not installed:', error);
  process.exitCode = 1;
}
// From now on, a start waits until this process has ended and released the lock.
isInstalling = false;
if (plan.relaunch) {
  const { command, args } = plan.relaunch;
  spawn(command, [...args, ...laterArguments], { cwd: homedir(), detached: true, stdio: 'ignore' }).unref();
}
// Exit now: the new version keeps asking for the lock, and its connections could keep this process running.
process.exit();

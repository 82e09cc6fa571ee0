import { spawn } from 'node:child_process';

export interface ProcessGroup {
  /** Resolves when the program itself has ended, and rejects if that was with an error. */
  exited: Promise<void>;
  /** Kills the program and whatever it has started, also after it has ended itself. */
  kill(): void;
}

/** For programs that only launch others: killing the launcher alone would leave those running. */
export function startProcessGroup(program: string, args: readonly string[]): ProcessGroup {
  const isWindows = process.platform === 'win32';
  const child = spawn(program, args, { detached: !isWindows, stdio: 'ignore', windowsHide: true });
  const { pid } = child;

  function kill(): void {
    process.off('exit', kill);
    if (pid === undefined) return;
    if (isWindows) {
      spawn('taskkill', ['/pid', String(pid), '/t', '/f'], { stdio: 'ignore', windowsHide: true }).on('error', () =>
        child.kill(),
      );
      return;
    }
    try {
      process.kill(-pid, 'SIGKILL');
    } catch {
      // All of them have ended.
    }
  }
  process.once('exit', kill);

  const exited = new Promise<void>((resolve, reject) => {
    child.once('error', reject);
    child.once('exit', (code, signal) => {
      if (code === 0) resolve();
      else reject(new Error(`${program} ended with ${signal ?? code}`));
    });
  });
  return { exited, kill };
}

import { spawn } from 'node:child_process';

export interface ProcessGroup {
  /** Resolves when the program exits, and rejects if it fails. */
  exited: Promise<void>;
  /** Kills the program and all processes that it started, even if the program itself has already exited. */
  kill(): void;
}

/** Starts a program that launches other processes. Killing only the launcher would leave those running. */
export function startProcessGroup(program: string, args: readonly string[], env = process.env): ProcessGroup {
  const isWindows = process.platform === 'win32';
  const child = spawn(program, args, { detached: !isWindows, stdio: 'ignore', windowsHide: true, env });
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
      // All processes of the group have already exited.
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

/** A small disk for the data that windows store in the browser, so that a test can fill it. */
import { execFileSync } from 'node:child_process';
import { mkdirSync, rmSync, statfsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { browserFolders } from '../../src/desktop/testFolders.ts';

const SIZE = '300m';

/** Only root can mount a disk. */
export const canMountDisk = process.platform === 'linux' && process.getuid?.() === 0;

/** Call it before the first start of the program with this home folder. */
export function mountBrowserDisk(home: string) {
  const [folder = ''] = browserFolders(join(home, '.config', 'tarvexbrd'));
  const filling = join(folder, 'filling');
  mkdirSync(folder, { recursive: true });
  execFileSync('mount', ['-t', 'tmpfs', '-o', `size=${SIZE},mode=0700`, 'tmpfs', folder]);
  return {
    fill(): void {
      const { bavail, bsize } = statfsSync(folder);
      try {
        writeFileSync(filling, Buffer.alloc(bavail * bsize));
      } catch {
        // The browser has written something meanwhile, so the disk is full already.
      }
    },
    empty: () => rmSync(filling, { force: true }),
    /** Also works while the browser is still exiting. */
    unmount(): void {
      execFileSync('umount', ['--lazy', folder]);
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

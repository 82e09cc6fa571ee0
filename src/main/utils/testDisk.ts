/** For tests of the state after a crash. */
import fs from 'node:fs';
import { type LocalFileStorage, localFileStorageService } from '../services/storage/localFileStorageService.ts';

/**
 * Simulates a process that ends at the given change. A file that is being written at that moment is left incomplete.
 */
export function crashAtStep(step: number) {
  let left = step;
  const change =
    <Arguments extends unknown[], Result>(
      run: (...given: Arguments) => Promise<Result>,
      cutOff = async (..._given: Arguments) => {},
    ) =>
    async (...given: Arguments) => {
      left -= 1;
      if (left === 0) await cutOff(...given);
      if (left <= 0) throw new Error('died');
      return run(...given);
    };
  const real = localFileStorageService;
  const storage: LocalFileStorage = {
    ...real,
    makeDir: change(real.makeDir),
    link: change(real.link),
    rename: change(real.rename),
    removeFile: change(real.removeFile),
    removeDir: change(real.removeDir),
    async open(file, flags, mode) {
      if (flags !== 'wx') return real.open(file, flags, mode);
      return change(real.open, async () => fs.writeFileSync(file, '{'))(file, flags, mode);
    },
  };
  return { storage, hasDied: () => left <= 0 };
}

/**
 * File access for VR code. Every call checks the account session and the path, before and after the operation, so that
 * work for an account that has signed out neither changes nor reads any more files.
 */
import { pipeline, type Readable, Transform } from 'node:stream';
import { SLICE_BYTES } from '../../../utils/byteSlices.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { assertCurrentVrAccountFence, assertVrAccountFenceCurrent } from './vrAccountScope.ts';
import { assertVrAccountOwnedPathBoundary } from './vrPathBoundary.ts';

const open = guarded(files.open);

export const vrScopedLocalFileStorageService = Object.freeze({
  join: files.join,
  resolve: files.resolve,
  normalize: files.normalize,
  relative: files.relative,
  dirname: files.dirname,
  basename: files.basename,
  extname: files.extname,
  isAbsolute: files.isAbsolute,
  sep: files.sep,

  exists: guarded(files.exists),
  stat: guarded(files.stat),
  lstat: guarded(files.lstat),
  statFs: guarded(files.statFs),
  chmod: guarded(files.chmod),
  readDir: guarded(files.readDir),
  readFile: guarded(files.readFile),
  readJson: guarded(files.readJson),
  writeFile: guarded(files.writeFile),
  ensureDir: guarded(files.ensureDir),
  makeDir: guarded(files.makeDir),
  makeTempDir: guarded(files.makeTempDir),
  removeDir: guarded(files.removeDir),
  removeFile: guarded(files.removeFile),
  copyFile: guarded(files.copyFile, 2),
  rename: guarded(files.rename, 2),
  link: guarded(files.link, 2),
  open,

  /** The stream fails with "vr_account_changed" at the first chunk that is read after an account change. */
  async createReadStream(file: string): Promise<Readable> {
    const { fence } = assertCurrentVrAccountFence();
    const handle = await open(file, 'r');
    const fenced = new Transform({
      transform(piece, _encoding, done) {
        try {
          assertVrAccountFenceCurrent(fence);
          done(null, piece);
        } catch (error) {
          done(error as Error);
        }
      },
    });
    // The reader of the stream receives the error.
    return pipeline(handle.createReadStream({ highWaterMark: SLICE_BYTES }), fenced, () => {});
  },
});

/** The first arguments are the paths that the operation uses. */
function guarded<Operation extends (...args: never[]) => Promise<unknown>>(
  operation: Operation,
  pathCount = 1,
): Operation {
  const run = async (...args: Parameters<Operation>) => {
    const checkAccess = async () => {
      const context = assertCurrentVrAccountFence();
      for (const path of args.slice(0, pathCount)) await assertVrAccountOwnedPathBoundary(context, path);
      assertCurrentVrAccountFence();
    };
    await checkAccess();
    try {
      return await operation(...args);
    } finally {
      await checkAccess();
    }
  };
  // The wrapper has the same arguments and results, including overloads.
  return run as Operation;
}

/**
 * File operations for drawing documents. After a crash at any step, a file has either its old or its new content, and a
 * folder is either complete or missing.
 */
import { randomUUID } from 'node:crypto';
import { createDurableFiles } from '../../utils/durableFiles.ts';
import { forEachIndependently } from '../../utils/independentItems.ts';
import type { LocalFileStorage } from '../storage/localFileStorageService.ts';

/** Contains folders that are being created or deleted. */
const WORK_DIR = '.work';
/** Distinguishes this run's folders from those that a crash left. */
const RUN_ID = randomUUID();
const FOLDER_MODE = 0o700;

export type DrawingFiles = ReturnType<typeof createDrawingFiles>;

export function createDrawingFiles(localFiles: LocalFileStorage, rootDir: string) {
  const { writeNew, flushFolder } = createDurableFiles(localFiles);
  const workDir = localFiles.join(rootDir, WORK_DIR);

  /** Removes incomplete folders of earlier runs. */
  async function sweepWork(): Promise<void> {
    if (!(await localFiles.exists(workDir))) return;
    const leftovers = (await localFiles.readDir(workDir)).filter((name) => !name.startsWith(RUN_ID));
    await forEachIndependently(leftovers, '[drawing] leftover folder not removed:', (name) =>
      localFiles.removeDir(localFiles.join(workDir, name)),
    );
  }

  async function makeFolder(folder: string): Promise<void> {
    if (await localFiles.exists(folder)) return;
    const parent = localFiles.dirname(folder);
    await makeFolder(parent);
    await localFiles.makeDir(folder, { recursive: true, mode: FOLDER_MODE });
    await flushFolder(parent);
  }

  /** Runs the task with a temporary folder. Its files become visible with `publishFolder`. */
  async function withWorkFolder<Result>(task: (folder: string) => Promise<Result>): Promise<Result> {
    const folder = localFiles.join(workDir, `${RUN_ID}_${randomUUID()}`);
    await makeFolder(folder);
    try {
      return await task(folder);
    } finally {
      // The next start of the program deletes the rest.
      await localFiles.removeDir(folder).catch(() => {});
    }
  }

  async function publishFolder(made: string, folder: string): Promise<void> {
    await flushFolder(localFiles.dirname(made));
    await localFiles.rename(made, folder);
    await flushFolder(localFiles.dirname(folder));
  }

  /** Renames the folder first, so that a crash never leaves a part of it. Returns false if there was no such folder. */
  async function removeFolder(folder: string): Promise<boolean> {
    if (!(await localFiles.exists(folder))) return false;
    await withWorkFolder(async (work) => {
      await localFiles.rename(folder, localFiles.join(work, localFiles.basename(folder)));
      await flushFolder(localFiles.dirname(folder));
    });
    return true;
  }

  /** Writes and flushes the new content to a file next to the original, and returns its path. The caller renames it. */
  async function stage(file: string, data: string | Uint8Array): Promise<string> {
    const staging = stagingPath(file);
    await localFiles.removeFile(staging);
    await writeNew(staging, data);
    return staging;
  }

  async function write(file: string, data: string | Uint8Array): Promise<void> {
    await makeFolder(localFiles.dirname(file));
    await localFiles.rename(await stage(file, data), file);
    await flushFolder(localFiles.dirname(file));
  }

  /**
   * Uses a hard link if the file system supports it. That is safe because these files are only ever replaced, never
   * changed in place. The caller flushes the folder.
   */
  async function copy(from: string, to: string): Promise<void> {
    const staging = stagingPath(to);
    await localFiles.removeFile(staging);
    await localFiles.link(from, staging).catch(async () => {
      await writeNew(staging, await localFiles.readFile(from));
    });
    await localFiles.rename(staging, to);
    // Renaming between two links of the same file does nothing and leaves both.
    await localFiles.removeFile(staging);
  }

  return {
    sweepWork,
    makeFolder,
    withWorkFolder,
    publishFolder,
    removeFolder,
    stage,
    write,
    writeNew,
    copy,
    flushFolder,
  };
}

function stagingPath(file: string): string {
  return `${file}.next`;
}

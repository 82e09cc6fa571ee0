/** Writes the image of a database in memory to its file, so that the file always holds one whole save. */
import { open } from 'node:fs/promises';
import { backup, type DatabaseSync } from 'node:sqlite';
import { setImmediate } from 'node:timers/promises';
import { renameOverSync } from '../services/storage/atomicWrite.ts';
import { localFileStorageService as files } from '../services/storage/localFileStorageService.ts';
import { copyPathOf } from './damagedFile.ts';

const SAVES_PER_COPY = 10;
/** Copied at a time; statements wait meanwhile. */
const PAGES_PER_STEP = 200;
/** The engine gives up where a step meets an open transaction. */
const ATTEMPTS = 3;

export interface ImageWriter {
  saveDb(): void;
  save(): Promise<void>;
}

export function createImageWriter(database: DatabaseSync, filePath: string): ImageWriter {
  const copyPath = copyPathOf(filePath);
  const staging = `${filePath}.gather-tmp`;
  let saves = 0;
  let writing: Promise<void> = Promise.resolve();
  let gathered: Promise<void> | null = null;

  function saveDb(): void {
    if (database.isTransaction) throw new Error('[localDatabase] a save inside a transaction would keep half of it');
    files.writeFileAtomicSync(filePath, database.serialize());
    if (countSave()) void ignoreFailure(() => files.copyFileSync(filePath, copyPath));
  }

  function save(): Promise<void> {
    gathered ??= writing.then(writeGathered, writeGathered);
    return gathered;
  }

  async function writeGathered(): Promise<void> {
    await setImmediate();
    gathered = null;
    writing = writeBeside().catch(saveDb);
    return writing;
  }

  async function writeBeside(): Promise<void> {
    const savesBefore = saves;
    await copyTo(staging);
    if (saves === savesBefore) {
      renameOverSync(staging, filePath);
      if (countSave()) await ignoreFailure(() => files.copyFile(filePath, copyPath));
    } else {
      // A blocking save came in between. It may be the newer one, and it holds all that this one was asked to keep.
      files.removeFileSync(staging);
    }
  }

  async function copyTo(path: string, attempt = 1): Promise<void> {
    for (const leftover of [path, `${path}-journal`]) files.removeFileSync(leftover);
    // Statements also wait while the engine flushes the file at the end, so most of it should be on the disk by then.
    let flushing: Promise<void> | null = null;
    const flushEarly = () => {
      flushing ??= flush(path).finally(() => {
        flushing = null;
      });
    };
    try {
      await backup(database, path, { rate: PAGES_PER_STEP, progress: flushEarly });
    } catch (error) {
      if (attempt === ATTEMPTS) throw error;
      await flushing;
      await copyTo(path, attempt + 1);
    }
    await flushing;
  }

  /** True when this save is to leave a copy beside the file. */
  function countSave(): boolean {
    saves += 1;
    return saves % SAVES_PER_COPY === 0;
  }

  return { saveDb, save };
}

async function flush(path: string): Promise<void> {
  await ignoreFailure(async () => {
    await using file = await open(path, 'r+');
    await file.datasync();
  });
}

/** The copy is a convenience; the save itself has succeeded. */
async function ignoreFailure(copy: () => unknown): Promise<void> {
  try {
    await copy();
  } catch {
    // The next tenth save tries again.
  }
}

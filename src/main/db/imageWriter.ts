/** Writes an in-memory database to its file. The file is replaced as a whole, so it never contains a partial save. */
import { open } from 'node:fs/promises';
import { backup, type DatabaseSync } from 'node:sqlite';
import { setImmediate } from 'node:timers/promises';
import { renameOverSync } from '../services/storage/atomicWrite.ts';
import { localFileStorageService as files } from '../services/storage/localFileStorageService.ts';
import { backupPathOf } from './damagedFile.ts';

const SAVES_PER_COPY = 10;
/** Number of pages copied per step. SQL statements have to wait during a step. */
const PAGES_PER_STEP = 200;
/** SQLite aborts the backup if a step runs into an open transaction, so the backup is retried. */
const ATTEMPTS = 3;

export interface ImageWriter {
  saveDb(): void;
  save(): Promise<void>;
  finishSaves(): void;
}

export function createImageWriter(database: DatabaseSync, filePath: string): ImageWriter {
  const copyPath = backupPathOf(filePath);
  const staging = `${filePath}.gather-tmp`;
  let saves = 0;
  let writing: Promise<void> = Promise.resolve();
  let gathered: Promise<void> | null = null;
  let isWriting = false;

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
    isWriting = true;
    writing = writeBeside()
      .catch(saveDb)
      .finally(() => {
        isWriting = false;
      });
    return writing;
  }

  function finishSaves(): void {
    if (gathered || isWriting) saveDb();
  }

  async function writeBeside(): Promise<void> {
    const savesBefore = saves;
    await copyTo(staging);
    if (saves === savesBefore) {
      renameOverSync(staging, filePath);
      if (countSave()) await ignoreFailure(() => files.copyFile(filePath, copyPath));
    } else {
      // A blocking save finished in the meantime. It contains everything that this save should persist and may be
      // newer, so discard this copy.
      files.removeFileSync(staging);
    }
  }

  async function copyTo(path: string, attempt = 1): Promise<void> {
    for (const leftover of [path, `${path}-journal`]) files.removeFileSync(leftover);
    // SQLite flushes the file at the end and blocks all statements meanwhile. Flushing early keeps that last flush
    // short.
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

  /** Counts the save and returns true if this one should also write the backup copy. */
  function countSave(): boolean {
    saves += 1;
    return saves % SAVES_PER_COPY === 0;
  }

  return { saveDb, save, finishSaves };
}

async function flush(path: string): Promise<void> {
  await ignoreFailure(async () => {
    await using file = await open(path, 'r+');
    await file.datasync();
  });
}

/** For steps whose failure doesn't matter, such as the backup copy: the save itself has succeeded. */
async function ignoreFailure(copy: () => unknown): Promise<void> {
  try {
    await copy();
  } catch {
    // The next save that makes a backup copy tries again.
  }
}

/**
 * Flushes the files of Postgres to disk whenever Postgres requests it. The file system of PGlite ignores these
 * requests, so a power failure could lose confirmed writes or damage the data folder.
 */
import { fdatasyncSync, fstatSync, fsyncSync } from 'node:fs';
import { open, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { NodeFS } from '@electric-sql/pglite/nodefs';

/** Postgres flushes its log with each commit. Other sync methods never reach this file system. */
export const DURABLE_SETTINGS = ['-c', 'fsync=on', '-c', 'wal_sync_method=fsync'];

interface OpenFile {
  /** File descriptor of Node. */
  nfd: number;
  path?: string;
}

/** The part of PGlite's file system that is extended here. */
interface NodeFileSystem {
  stream_ops: { write: (file: OpenFile, ...rest: unknown[]) => number; fsync?: (file: OpenFile) => number };
  /** Converts errors to error numbers for Postgres. */
  tryFSOperation(work: () => void): void;
}

/** Operating systems write changed files to disk within minutes anyway. */
const SURELY_WRITTEN_AFTER_MS = 60 * 60 * 1000;

export function durableFiles(dataFolder: string): NodeFS {
  const files = new NodeFS(dataFolder);
  const init = files.init.bind(files);
  files.init = async (postgres, options) => {
    const { emscriptenOpts } = await init(postgres, options);
    const addFlush = ({ NODEFS }: { NODEFS: NodeFileSystem }) => {
      const { write } = NODEFS.stream_ops;
      NODEFS.stream_ops.write = (file, ...rest) => exitOnFailure(file, () => write(file, ...rest));
      NODEFS.stream_ops.fsync = (file) => {
        exitOnFailure(file, () => NODEFS.tryFSOperation(() => flush(file)));
        return 0;
      };
    };
    return { emscriptenOpts: { ...emscriptenOpts, preRun: [...(emscriptenOpts.preRun ?? []), addFlush] } };
  };
  return files;
}

const isLog = ({ path = '' }: OpenFile) => path.includes('/pg_wal/');

/**
 * Exits the process if Postgres can't write its log, for example because the disk is full. Postgres would panic and
 * block the process forever. A new process can continue with all confirmed data.
 */
function exitOnFailure<Result>(file: OpenFile, work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    if (!isLog(file)) throw error;
    console.error('[cloud] The log of the database could not be written, so the cloud ends:', error);
    process.exit(1);
  }
}

function flush(file: OpenFile): void {
  const { nfd } = file;
  if (isLog(file)) {
    fdatasyncSync(nfd);
    return;
  }
  const facts = fstatSync(nfd);
  // After a crash, Postgres flushes all its thousand files, which would take seconds. Skip old ones.
  if (Date.now() - facts.mtimeMs > SURELY_WRITTEN_AFTER_MS) return;
  try {
    fsyncSync(nfd);
  } catch (error) {
    if (!facts.isDirectory()) throw error; // Windows can't flush folders.
  }
}

/** Flushes a copied folder. Its many small files are flushed in parallel, which is several times faster. */
export async function flushFolder(folder: string): Promise<void> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  await Promise.all(
    entries.map(async (entry) => {
      if (!entry.isFile()) return;
      const file = await open(join(entry.parentPath, entry.name), 'r+');
      await file.sync().finally(() => file.close());
    }),
  );
}

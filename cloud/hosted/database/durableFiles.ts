/**
 * The files of Postgres, flushed whenever Postgres asks for it. The file system that PGlite brings along ignores these
 * requests, so that a power cut could lose confirmed writes or leave a data folder that no longer opens.
 */
import { fdatasyncSync, fstatSync, fsyncSync } from 'node:fs';
import { open, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { NodeFS } from '@electric-sql/pglite/nodefs';

/** Postgres flushes its log with each commit. The other sync methods never reach our file system. */
export const DURABLE_SETTINGS = ['-c', 'fsync=on', '-c', 'wal_sync_method=fsync'];

interface OpenFile {
  /** The descriptor that Node gave. */
  nfd: number;
  path?: string;
}

/** The part of PGlite's file system that we add to. */
interface NodeFileSystem {
  stream_ops: { write: (file: OpenFile, ...rest: unknown[]) => number; fsync?: (file: OpenFile) => number };
  /** Hands a failure to Postgres as its error number. */
  tryFSOperation(work: () => void): void;
}

/** Every system writes changed files out by itself within minutes. */
const SURELY_WRITTEN_AFTER_MS = 60 * 60 * 1000;

export function durableFiles(dataFolder: string): NodeFS {
  const files = new NodeFS(dataFolder);
  const init = files.init.bind(files);
  files.init = async (postgres, options) => {
    const { emscriptenOpts } = await init(postgres, options);
    const addFlush = ({ NODEFS }: { NODEFS: NodeFileSystem }) => {
      const { write } = NODEFS.stream_ops;
      NODEFS.stream_ops.write = (file, ...rest) => orEnd(file, () => write(file, ...rest));
      NODEFS.stream_ops.fsync = (file) => {
        orEnd(file, () => NODEFS.tryFSOperation(() => flush(file)));
        return 0;
      };
    };
    return { emscriptenOpts: { ...emscriptenOpts, preRun: [...(emscriptenOpts.preRun ?? []), addFlush] } };
  };
  return files;
}

const isLog = ({ path = '' }: OpenFile) => path.includes('/pg_wal/');

/**
 * When Postgres cannot write its log, for example because the disk is full, it panics, and would then keep this process
 * busy forever. A new process has everything that was confirmed.
 */
function orEnd<Result>(file: OpenFile, work: () => Result): Result {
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
  // After a crash Postgres flushes all of its thousand files, which would take seconds.
  if (Date.now() - facts.mtimeMs > SURELY_WRITTEN_AFTER_MS) return;
  try {
    fsyncSync(nfd);
  } catch (error) {
    if (!facts.isDirectory()) throw error; // Windows does not flush folders.
  }
}

/** For a folder that was copied: one after the other, its many small files would take several times as long. */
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

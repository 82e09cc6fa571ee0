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
  stream_ops: { fsync?: (file: OpenFile) => number };
  /** Hands a failure to Postgres, which then confirms nothing more. */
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
      NODEFS.stream_ops.fsync = (file) => {
        NODEFS.tryFSOperation(() => flush(file));
        return 0;
      };
    };
    return { emscriptenOpts: { ...emscriptenOpts, preRun: [...(emscriptenOpts.preRun ?? []), addFlush] } };
  };
  return files;
}

function flush({ nfd, path = '' }: OpenFile): void {
  if (path.includes('/pg_wal/')) {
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

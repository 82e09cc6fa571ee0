/** Reads a local file that must not change between the first check and the last byte that is sent. */
import { createHash } from 'node:crypto';
import type { Stats } from 'node:fs';
import type { FileHandle } from 'node:fs/promises';
import { DOCUMENT_SIGNATURE_BYTES } from '../../../../shared/board/assets/boardDocuments.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { MAX_BOARD_DOCUMENT_BYTES } from '../../../../shared/limits.ts';
import { type LocalFileStorage, localFileStorageService } from '../../storage/localFileStorageService.ts';

/**
 * The few storage functions that are needed here, so that a caller can pass a replacement for
 * them.
 */
export type SourceStorage = Pick<LocalFileStorage, 'lstat' | 'open' | 'basename'>;

export interface SourceFile {
  /** The SHA-256 of the content. */
  readonly assetId: string;
  readonly fileName: string;
  readonly sizeBytes: number;
  /** The first bytes of the file. */
  readonly signature: Buffer;
  /** Opens and reads the file again. Throws if it has changed. */
  send(put: (stream: ReturnType<FileHandle['createReadStream']>) => Promise<unknown>): Promise<void>;
  /**
   * Compares the file with its state at the first check, and throws if it differs.
   */
  requireUnchanged(): Promise<void>;
}

const BLOCK_BYTES = 64 * 1024;

/**
 * Hashes the file and keeps it open until `use` has settled. After that the handle is closed, so
 * `source` must not be used for sending or checking any more.
 */
export async function withSourceFile<Result>(
  filePath: string,
  use: (source: SourceFile) => Promise<Result>,
  storage: SourceStorage = localFileStorageService,
): Promise<Result> {
  // `lstat` does not follow links, so a link is refused as something that is not a file.
  const first = requireSound(await storage.lstat(filePath));
  return withHandle(async (handle) => {
    const requireSame = async (open: FileHandle) => {
      // Both are needed: the handle reveals edits to the opened file, and the path reveals that
      // another file has taken its place.
      for (const status of [await open.stat(), await storage.lstat(filePath)]) {
        if (identityOf(requireSound(status)) !== identityOf(first)) throw fileChanged();
      }
    };
    await requireSame(handle);
    const content = await inspect(handle, first.size);
    // Without this second check, an edit during hashing that keeps the size would go unnoticed.
    await requireSame(handle);
    return use({
      ...content,
      fileName: storage.basename(filePath),
      sizeBytes: first.size,
      async send(put) {
        await withHandle(async (sending) => {
          await requireSame(sending);
          await put(streamOf(sending));
        });
        // Covers changes made while the bytes were being sent. The caller then gets an error
        // although `put` succeeded.
        await requireSame(handle);
      },
      requireUnchanged: () => requireSame(handle),
    });
  });

  async function withHandle<Answer>(read: (handle: FileHandle) => Promise<Answer>): Promise<Answer> {
    const handle = await storage.open(filePath, 'r');
    try {
      return await read(handle);
    } finally {
      await handle.close().catch(() => {}); // The file was only read.
    }
  }
}

async function inspect(handle: FileHandle, expectedSize: number) {
  const hash = createHash('sha256');
  const head: Buffer[] = [];
  let size = 0;
  for await (const block of streamOf(handle) as AsyncIterable<Buffer>) {
    // Collects whole blocks until there are enough bytes, and the end is cut off below.
    if (size < DOCUMENT_SIGNATURE_BYTES) head.push(block);
    size += block.length;
    // Stops early at a file that keeps growing. One that became shorter is noticed after the loop.
    if (size > expectedSize) throw fileChanged();
    hash.update(block);
  }
  if (size !== expectedSize) throw fileChanged();
  return { assetId: hash.digest('hex'), signature: Buffer.concat(head).subarray(0, DOCUMENT_SIGNATURE_BYTES) };
}

function streamOf(handle: FileHandle) {
  // The handle is still needed for later checks, so the stream must not close it. `withHandle`
  // does that.
  return handle.createReadStream({ start: 0, autoClose: false, highWaterMark: BLOCK_BYTES });
}

function requireSound(status: Stats): Stats {
  const isSound = status.isFile() && status.size >= 1 && status.size <= MAX_BOARD_DOCUMENT_BYTES;
  if (!isSound) throw codedError('board_document_desktop_upload_file_invalid');
  return status;
}

/**
 * `ctimeMs` also reveals an edit after which the modification time was set back.
 */
function identityOf({ dev, ino, size, mtimeMs, ctimeMs }: Stats): string {
  return [dev, ino, size, mtimeMs, ctimeMs].join();
}

function fileChanged(): Error {
  return codedError('board_document_desktop_upload_file_changed');
}

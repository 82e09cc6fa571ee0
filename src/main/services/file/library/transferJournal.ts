/** Stores every upload in a small file, so that it continues after a quit or a crash. */
import { z } from 'zod';
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { MAX_LIBRARY_FILE_BYTES } from '../../../../shared/fileLibrary/transferParts.ts';
import { parsedJson } from '../../../../shared/records/looseValues.ts';
import { isUuid, sha256Hex, uuid } from '../../../../shared/records/shapes.ts';
import { readOrSetAside } from '../../../utils/damagedFiles.ts';
import { durableFiles } from '../../../utils/durableFiles.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';

/** The error codes that rows may show and the journal may contain. Messages, paths and URLs are never stored. */
const DISPLAY_ERROR_CODES = new Set([
  ...['format_unsupported', 'name_invalid', 'source_changed', 'file_too_large', 'access_denied', 'write_denied'].map(
    own,
  ),
  ...['account_changed', 'board_not_found', 'part_invalid', 'part_checksum_invalid', 'original_mismatch'].map(own),
  ...['checksum_mismatch', 'part_mismatch', 'parts_incomplete', 'upload_expired', 'storage_unavailable'].map(own),
  ...['source_invalid', 'uploads_unavailable'].map(own),
  ...['ENOENT', 'EACCES', 'EPERM', 'EBUSY', 'ENOSPC', 'not_authenticated'],
]);
const MAX_RECORDS = 200;
const MAX_RECORD_BYTES = 16_384;
const INVALID = 'file_library_journal_invalid';
const UNSAFE = 'file_library_journal_path_invalid';

const transferRecord = z.object({
  version: z.literal(1),
  userId: uuid,
  id: uuid,
  boardId: z.string().min(1).max(200),
  boardName: z.string().transform((name) => name.slice(0, 200)),
  categoryId: uuid.nullable(),
  sourcePath: z.string().refine(files.isAbsolute),
  /** File system data of the source, by which a later attempt detects that the file has changed. */
  identity: z.string(),
  fileName: z.string().min(1).max(255),
  sizeBytes: z.int().min(1).max(MAX_LIBRARY_FILE_BYTES),
  checksumSha256: sha256Hex.nullable(),
  /** The next step of the upload. */
  intent: z.enum(['upload', 'complete', 'cancel']),
  /** True as soon as the server may know the transfer, even if there was no answer. */
  admissionRequested: z.boolean(),
  terminal: z.enum(['registered', 'cancelled']).nullable(),
  createdAt: z.string(),
  lastErrorCode: z.string().nullable().transform(publicTransferErrorCode),
  /** True if the user has paused the upload, so that the next start does not continue it. */
  paused: z.boolean().default(false),
});
export type TransferRecord = z.infer<typeof transferRecord>;
export type TransferJournal = ReturnType<typeof createTransferJournal>;

export function publicTransferErrorCode(code: string | null | undefined): string | null {
  if (!code) return null;
  return DISPLAY_ERROR_CODES.has(code) ? code : 'file_library_transfer_failed';
}

function own(name: string): string {
  return `file_library_${name}`;
}

export function createTransferJournal(baseDir: string) {
  const writes = createKeyedQueue();

  async function folderOf(userId: string): Promise<string> {
    if (!isUuid(userId)) throw codedError('file_library_journal_account_invalid');
    const folder = files.join(baseDir, userId);
    await durableFiles.openFolder(baseDir, { create: true, unsafe: UNSAFE });
    await durableFiles.openFolder(folder, { create: true, unsafe: UNSAFE });
    return folder;
  }

  async function read(file: string): Promise<TransferRecord> {
    const bytes = await durableFiles.read(file, { unsafe: INVALID, maxBytes: MAX_RECORD_BYTES });
    return parseRecord(parsedJson(String(bytes)));
  }

  async function readOwn(file: string, userId: string): Promise<TransferRecord> {
    const record = await read(file);
    const isOwn = record.userId === userId && files.basename(file) === `${record.id}.json`;
    if (!isOwn) throw codedError('file_library_journal_identity_mismatch');
    return record;
  }

  return {
    /** Sets damaged records aside, because the other uploads must continue. */
    async list(userId: string): Promise<TransferRecord[]> {
      const folder = await folderOf(userId);
      const names = (await files.readDir(folder)).filter((name) => isUuid(name.replace(/\.json$/, '')));
      const records = names.filter((name) => name.endsWith('.json'));
      if (records.length > MAX_RECORDS) throw codedError('file_library_journal_full');
      const read = records.map((name) => {
        const path = files.join(folder, name);
        return readOrSetAside([path], () => readOwn(path, userId));
      });
      return (await Promise.all(read)).filter((record) => record !== null);
    },

    async put(record: TransferRecord): Promise<void> {
      const text = textOf(record);
      await writes.run(record.userId, async () => {
        const file = files.join(await folderOf(record.userId), `${record.id}.json`);
        const status = await durableFiles.statusOf(file);
        if (status && !status.isFile()) throw codedError(UNSAFE);
        await durableFiles.replace(file, text);
        if (textOf(await read(file)) !== text) throw codedError('file_library_journal_write_unconfirmed');
      });
    },

    async remove(userId: string, id: string): Promise<void> {
      if (!isUuid(id)) throw codedError(INVALID);
      await writes.run(userId, async () => files.removeFile(files.join(await folderOf(userId), `${id}.json`)));
    },

    flush: () => writes.idle(),
  };
}

/** Throws if a later start could not read the record. */
function textOf(record: TransferRecord): string {
  const text = JSON.stringify(parseRecord(record));
  if (Buffer.byteLength(text) > MAX_RECORD_BYTES) throw codedError(INVALID);
  return text;
}

function parseRecord(value: unknown): TransferRecord {
  const { data } = transferRecord.safeParse(value);
  if (!data) throw codedError(INVALID);
  return data;
}

/** Stores every upload in a small file, so that it continues after a quit or a crash. */
import { z } from 'zod';
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { MAX_LIBRARY_FILE_BYTES } from '../../../../shared/limits.ts';
import { isUuid, sha256Hex, uuid } from '../../../../shared/records/shapes.ts';
import { durableFiles } from '../../../utils/durableFiles.ts';
import { createWorkFolder, type EntryFormat } from '../../../utils/unfinishedWork.ts';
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
const MAX_RECORDS = 1000;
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
const FOLDER_CODES = {
  userInvalid: 'file_library_journal_account_invalid',
  pathInvalid: UNSAFE,
  directoryUnsafe: UNSAFE,
};
const FORMAT: EntryFormat<TransferRecord> = {
  check: parseRecord,
  stringify: JSON.stringify,
  maxBytes: MAX_RECORD_BYTES,
  codes: { unsafe: INVALID, corrupt: INVALID, conflict: 'file_library_journal_write_unconfirmed' },
};

export type TransferRecord = z.infer<typeof transferRecord>;
export type TransferJournal = ReturnType<typeof createTransferJournal>;

export function publicTransferErrorCode(code: string | null | undefined): string | null {
  if (!code) return null;
  return DISPLAY_ERROR_CODES.has(code) ? code : 'file_library_transfer_failed';
}

function own(name: string): string {
  return `file_library_${name}`;
}

export function createTransferJournal(baseDir: string, storage = files) {
  const writes = createKeyedQueue();
  const folderOf = (userId: string) => createWorkFolder(userId, { baseDir, storage, codes: FOLDER_CODES });

  async function readOwn(userId: string, id: string): Promise<TransferRecord | null> {
    const record = await folderOf(userId).read(fileNameOf(id), FORMAT);
    const isOwn = !record || (record.userId === userId && record.id === id);
    if (!isOwn) throw codedError('file_library_journal_identity_mismatch');
    return record;
  }

  return {
    /** Sets damaged records aside, because the other uploads must continue. */
    async list(userId: string): Promise<TransferRecord[]> {
      const folder = folderOf(userId);
      const entries = [...(await folder.list())].filter(([id, names]) => names.includes(fileNameOf(id)));
      if (entries.length > MAX_RECORDS) throw codedError('file_library_journal_full');
      const records = entries.map(([id]) => folder.readOrSetAside([fileNameOf(id)], () => readOwn(userId, id)));
      return (await Promise.all(records)).filter((record) => record !== null);
    },

    async put(record: TransferRecord): Promise<void> {
      // Copy it now, because the caller may change it while earlier writes are running.
      const entry = parseRecord(record);
      await writes.run(entry.userId, async () => {
        const folder = folderOf(entry.userId);
        await folder.open({ create: true });
        const status = await durableFiles.statusOf(folder.pathOf(fileNameOf(entry.id)));
        if (status && !status.isFile()) throw codedError(UNSAFE);
        await folder.replace(fileNameOf(entry.id), entry, FORMAT);
      });
    },

    async remove(userId: string, id: string): Promise<void> {
      if (!isUuid(id)) throw codedError(INVALID);
      await writes.run(userId, () => folderOf(userId).remove([fileNameOf(id)]));
    },

    flush: () => writes.idle(),
  };
}

function fileNameOf(id: string): string {
  return `${id}.json`;
}

function parseRecord(value: unknown): TransferRecord {
  const { data } = transferRecord.safeParse(value);
  if (!data) throw codedError(INVALID);
  return data;
}

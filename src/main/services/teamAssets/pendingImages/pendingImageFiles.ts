/** The files of the journal: a folder for each account, with a head file and up to two record files for each image. */
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { createWorkFolder, type EntryFormat } from '../../../utils/unfinishedWork.ts';
import type { LocalFileStorage } from '../../storage/localFileStorageService.ts';
import {
  exactHead,
  exactRecord,
  headForRecord,
  isSameLineage,
  type TeamPendingImageHead,
  type TeamPendingImageRecord,
} from './pendingImageRecord.ts';

const RECORD_NAME = /^[0-9a-f-]{36}\.\d{8}\.(?:prepared|verified)\.json$/;
const CORRUPT = 'team_pending_image_journal_corrupt';
const CONFLICT = 'team_pending_image_journal_conflict';
const HEAD: EntryFormat<TeamPendingImageHead> = {
  check: exactHead,
  maxBytes: 8 * 1024,
  codes: {
    unsafe: 'team_pending_image_journal_head_unsafe',
    corrupt: 'team_pending_image_journal_head_corrupt',
    conflict: 'team_pending_image_journal_head_conflict',
  },
};

/** The files of one image. At least one exists. */
export interface OperationFiles {
  operationId: string;
  /** The names of the record files, first revision first. */
  records: string[];
}

export type StoredOperation =
  | { record: TeamPendingImageRecord; head: TeamPendingImageHead; isEnded: false }
  | { record: null; head: TeamPendingImageHead; isEnded: true };

export type PendingImageFolder = ReturnType<ReturnType<typeof createPendingImageFiles>>;

export function createPendingImageFiles(storage: LocalFileStorage, baseDir: string, assetRoot: string) {
  const codes = {
    userInvalid: 'team_pending_image_journal_user_invalid',
    pathInvalid: 'team_pending_image_journal_path_invalid',
    directoryUnsafe: 'team_pending_image_journal_directory_unsafe',
  };
  const recordFormat: EntryFormat<TeamPendingImageRecord> = {
    check(value) {
      try {
        return relocated(exactRecord(value));
      } catch (cause) {
        throw codeOf(cause) ? cause : codedError(CORRUPT, { cause });
      }
    },
    maxBytes: 32 * 1024,
    codes: { unsafe: 'team_pending_image_journal_file_unsafe', corrupt: CORRUPT, conflict: CONFLICT },
  };

  return (userId: string) => {
    const folder = createWorkFolder(userId, { baseDir, storage, codes });

    const namesOf = (own: OperationFiles) => [...own.records, headName(own.operationId)];

    /** Returns null if the image is damaged or locked, so that it never blocks other images. */
    function readOrSkip<Result>(own: OperationFiles, read: () => Promise<Result>): Promise<Result | null> {
      return folder.readOrSkip(namesOf(own), read);
    }

    /**
     * Returns the newest record if its chain is complete. After a crash between writing a record and its head, this
     * updates the head.
     */
    async function readOperation({ operationId, records: names }: OperationFiles): Promise<StoredOperation> {
      const head = await folder.read(headName(operationId), HEAD);
      if (head && head.operationId !== operationId) throw codedError('team_pending_image_journal_head_invalid');
      if (head?.state === 'terminal') return { record: null, head, isEnded: true };
      const records: TeamPendingImageRecord[] = [];
      for (const name of names) {
        const record = await folder.read(name, recordFormat);
        if (!record || recordName(record) !== name || record.userId !== userId) throw codedError(CORRUPT);
        records.push(record);
      }
      const [first, second] = records;
      // The head shows that a newer record has existed.
      const rollback = () => codedError('team_pending_image_journal_rollback_detected');
      if (!first) throw rollback();
      if (new Set(records.map(({ revision }) => revision)).size < records.length) throw codedError(CONFLICT);
      const isChain = second ? second.previousDigest === first.recordDigest && isSameLineage(first, second) : true;
      if (first.revision !== 1 || !isChain) throw codedError('team_pending_image_journal_chain_invalid');
      const isAnchored = (record: TeamPendingImageRecord) =>
        JSON.stringify(headForRecord(record)) === JSON.stringify(head);
      if (head && !records.some(isAnchored)) throw rollback();
      const newest = second ?? first;
      const current = head && isAnchored(newest) ? head : await publishHead(headForRecord(newest));
      return { record: newest, head: current, isEnded: false };
    }

    function publishHead(head: TeamPendingImageHead): Promise<TeamPendingImageHead> {
      return folder.replace(headName(head.operationId), head, HEAD);
    }

    async function list(): Promise<Map<string, OperationFiles>> {
      const operations = new Map<string, OperationFiles>();
      for (const [operationId, names] of await folder.list()) {
        const records = names.filter((name) => RECORD_NAME.test(name)).sort();
        const exists = records.length > 0 || names.includes(headName(operationId));
        if (exists) operations.set(operationId, { operationId, records });
      }
      return operations;
    }

    return {
      open: folder.open,
      list,
      readOrSkip,
      /** For the image that the caller changes. Throws if it is locked. */
      read: (own: OperationFiles) => folder.readOrSetAside(namesOf(own), () => readOperation(own)),
      /** For the other images of the account. */
      readOther: (own: OperationFiles) => readOrSkip(own, () => readOperation(own)),
      publishHead,

      async publishRecord(record: TeamPendingImageRecord): Promise<TeamPendingImageRecord> {
        const stored = await folder.replace(recordName(record), checked(record), recordFormat);
        await publishHead(headForRecord(stored));
        return stored;
      },

      /** Removes the head last, because it shows that the image is finished. */
      async removeEnded({ operationId, records }: OperationFiles): Promise<void> {
        for (const names of [records, [headName(operationId)]]) {
          await folder.remove(names);
          await folder.flush();
        }
      },

      /** Returns whether any record contains the asset id, even if the record is damaged. */
      async mentions(assetId: string): Promise<boolean> {
        for (const { records } of (await list()).values()) {
          for (const name of records) {
            if ((await storage.readFile(folder.pathOf(name), 'utf8')).includes(assetId)) return true;
          }
        }
        return false;
      },
    };
  };

  /** The user data may have been moved or restored from a backup, and the stored path then no longer exists. */
  function relocated(record: TeamPendingImageRecord): TeamPendingImageRecord {
    return Object.freeze({ ...record, localPath: storage.join(assetRoot, storage.basename(record.localPath)) });
  }

  /** Checks that the record refers to the image in the asset folder and to no other path. */
  function checked(record: TeamPendingImageRecord): TeamPendingImageRecord {
    const { localPath } = record;
    const isInside = localPath.startsWith(assetRoot + storage.sep) && storage.resolve(localPath) === localPath;
    if (!isInside) throw codedError('team_pending_image_journal_invalid');
    return record;
  }
}

function recordName({ operationId, revision, state }: TeamPendingImageRecord): string {
  return `${operationId}.${String(revision).padStart(8, '0')}.${state}.json`;
}

function headName(operationId: string): string {
  return `${operationId}.head.json`;
}

/** The files of the journal: a folder for each account, with a head file and up to two record files for each image. */
import { randomBytes } from 'node:crypto';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { isUuid } from '../../../../shared/records/shapes.ts';
import { createDurableFiles } from '../../../utils/durableFiles.ts';
import type { LocalFileStorage } from '../../storage/localFileStorageService.ts';
import {
  exactHead,
  exactRecord,
  headForRecord,
  isSameLineage,
  type TeamPendingImageHead,
  type TeamPendingImageRecord,
} from './pendingImageRecord.ts';

const MAX_RECORD_BYTES = 32 * 1024;
const MAX_HEAD_BYTES = 8 * 1024;
/** The head shows that a newer record has existed. */
export const ROLLBACK_DETECTED = 'team_pending_image_journal_rollback_detected';

/** The file names of one image. */
export interface OperationFiles {
  operationId: string;
  records: string[];
  hasHead: boolean;
  temporary: string[];
}

export type StoredOperation =
  | { record: TeamPendingImageRecord; head: TeamPendingImageHead; isEnded: false }
  | { record: null; head: TeamPendingImageHead; isEnded: true };

export type PendingImageFolder = ReturnType<ReturnType<typeof createPendingImageFiles>>;

export function createPendingImageFiles(storage: LocalFileStorage, baseDir: string, assetRoot: string) {
  const files = createDurableFiles(storage);

  return (userId: string) => {
    if (!isUuid(userId)) throw codedError('team_pending_image_journal_user_invalid');
    const folder = files.childPath(baseDir, userId, 'team_pending_image_journal_path_invalid');
    const pathOf = (name: string) => storage.join(folder, name);

    async function open({ create = false } = {}): Promise<boolean> {
      const options = { create, unsafe: 'team_pending_image_journal_directory_unsafe' };
      return (await files.openFolder(baseDir, options)) && (await files.openFolder(folder, options));
    }

    async function readJson(
      name: string,
      maxBytes: number,
      codes: { unsafe: string; corrupt: string },
    ): Promise<unknown> {
      const bytes = await files.read(pathOf(name), { unsafe: codes.unsafe, maxBytes });
      if (!bytes || bytes.length < 2) throw codedError(codes.unsafe);
      try {
        return JSON.parse(bytes.toString('utf8'));
      } catch (cause) {
        throw codedError(codes.corrupt, { cause });
      }
    }

    async function readRecord(name: string): Promise<TeamPendingImageRecord> {
      const corrupt = 'team_pending_image_journal_corrupt';
      const value = await readJson(name, MAX_RECORD_BYTES, {
        unsafe: 'team_pending_image_journal_file_unsafe',
        corrupt,
      });
      try {
        return relocated(exactRecord(value));
      } catch (cause) {
        throw codeOf(cause) ? cause : codedError(corrupt, { cause });
      }
    }

    async function readHead(operationId: string): Promise<TeamPendingImageHead> {
      const codes = {
        unsafe: 'team_pending_image_journal_head_unsafe',
        corrupt: 'team_pending_image_journal_head_corrupt',
      };
      const head = exactHead(await readJson(headName(operationId), MAX_HEAD_BYTES, codes));
      if (head.operationId !== operationId) throw codedError('team_pending_image_journal_head_invalid');
      return head;
    }

    /** Writes the file and returns what is stored now. */
    async function publish<Value extends { operationId: string }>(
      name: string,
      value: Value,
      {
        maxBytes,
        tooLarge,
        conflict,
        read,
      }: { maxBytes: number; tooLarge: string; conflict: string; read: () => Promise<Value> },
    ): Promise<Value> {
      const text = `${JSON.stringify(value, null, 2)}\n`;
      // A larger file could be written, but never read again.
      if (Buffer.byteLength(text) > maxBytes) throw codedError(tooLarge);
      await files.replace(pathOf(name), text, pathOf(`.${value.operationId}.${randomBytes(16).toString('hex')}.tmp`));
      const stored = await read();
      if (JSON.stringify(stored) !== JSON.stringify(value)) throw codedError(conflict);
      return stored;
    }

    const publishHead = (head: TeamPendingImageHead) =>
      publish(headName(head.operationId), head, {
        maxBytes: MAX_HEAD_BYTES,
        tooLarge: 'team_pending_image_journal_head_unsafe',
        conflict: 'team_pending_image_journal_head_conflict',
        read: () => readHead(head.operationId),
      });

    /**
     * Returns the newest record if its chain is complete. After a crash between writing a record and its head, this
     * updates the head.
     */
    async function read({ operationId, records: names, hasHead }: OperationFiles): Promise<StoredOperation | null> {
      const head = hasHead ? await readHead(operationId) : null;
      if (head?.state === 'terminal') return { record: null, head, isEnded: true };
      const rollback = () => codedError(ROLLBACK_DETECTED);
      if (names.length === 0) {
        if (head) throw rollback();
        return null;
      }
      const records: TeamPendingImageRecord[] = [];
      for (const name of names.toSorted()) records.push(await readRecord(name));
      const [first, second] = records;
      const revisions = new Set(names.map((name) => name.split('.')[1]));
      if (revisions.size < names.length) throw codedError('team_pending_image_journal_conflict');
      const isNamed = (record: TeamPendingImageRecord, index: number) =>
        recordName(record) === names.toSorted()[index] && record.userId === userId;
      if (!records.every(isNamed)) throw codedError('team_pending_image_journal_corrupt');
      const isChain = second ? second.previousDigest === first?.recordDigest && isSameLineage(first, second) : true;
      if (first?.revision !== 1 || !isChain) throw codedError('team_pending_image_journal_chain_invalid');
      const isAnchored = (record: TeamPendingImageRecord) =>
        JSON.stringify(headForRecord(record)) === JSON.stringify(head);
      if (head && !records.some(isAnchored)) throw rollback();
      const newest = second ?? first;
      const current = head && isAnchored(newest) ? head : await publishHead(headForRecord(newest));
      return { record: newest, head: current, isEnded: false };
    }

    return {
      open,
      read,
      readHead,
      publishHead,

      /** Returns the files by image. Ignores the files of other programs, for example ".DS_Store". */
      async list(): Promise<Map<string, OperationFiles>> {
        const names = (await open()) ? await storage.readDir(folder) : [];
        const operations = new Map<string, OperationFiles>();
        for (const name of names) {
          const [kind, operationId] = parseName(name) ?? [];
          if (!kind || !operationId) continue;
          const own = operations.get(operationId) ?? { operationId, records: [], hasHead: false, temporary: [] };
          operations.set(operationId, own);
          if (kind === 'head') own.hasHead = true;
          else own[kind].push(name);
        }
        return operations;
      },

      pathsOf({ operationId, records }: OperationFiles): string[] {
        return [...records, headName(operationId)].map(pathOf);
      },

      async publishRecord(record: TeamPendingImageRecord): Promise<TeamPendingImageRecord> {
        const name = recordName(record);
        const stored = await publish(name, checked(record), {
          maxBytes: MAX_RECORD_BYTES,
          tooLarge: 'team_pending_image_journal_file_unsafe',
          conflict: 'team_pending_image_journal_conflict',
          read: () => readRecord(name),
        });
        await publishHead(headForRecord(stored));
        return stored;
      },

      /** Removes the head last, because it shows that the image is finished. */
      async removeEnded({ operationId, records, temporary }: OperationFiles): Promise<void> {
        for (const name of [...records, ...temporary]) await storage.removeFile(pathOf(name));
        await files.flushFolder(folder);
        await storage.removeFile(pathOf(headName(operationId)));
        await files.flushFolder(folder);
      },

      async removeTemporary({ temporary }: OperationFiles): Promise<void> {
        for (const name of temporary) await storage.removeFile(pathOf(name));
      },

      /** Returns whether any record contains the asset id, even if the record is damaged. */
      async mentions(assetId: string): Promise<boolean> {
        if (!(await open())) return false;
        for (const name of await storage.readDir(folder)) {
          if (parseName(name)?.[0] !== 'records') continue;
          if ((await storage.readFile(pathOf(name), 'utf8')).includes(assetId)) return true;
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

function parseName(name: string): [kind: 'records' | 'head' | 'temporary', operationId: string] | null {
  const [, record] = /^([0-9a-f-]{36})\.\d{8}\.(?:prepared|verified)\.json$/.exec(name) ?? [];
  if (isUuid(record)) return ['records', record];
  const [, head] = /^([0-9a-f-]{36})\.head\.json$/.exec(name) ?? [];
  if (isUuid(head)) return ['head', head];
  const [, temporary] = /^\.([0-9a-f-]{36})\.[0-9a-f]{32}\.tmp$/.exec(name) ?? [];
  return isUuid(temporary) ? ['temporary', temporary] : null;
}

/**
 * The files of the outbox: one folder for each account, and one file for each upload. Files that are invalid after a
 * crash are quarantined, never repaired.
 */
import { randomBytes } from 'node:crypto';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { isUuid } from '../../../../shared/records/shapes.ts';
import { isDamage } from '../../../utils/damagedFiles.ts';
import { createDurableFiles } from '../../../utils/durableFiles.ts';
import { createWorkFolder, listWorkAccounts, type WorkFolder } from '../../../utils/unfinishedWork.ts';
import type { LocalFileStorage } from '../../storage/localFileStorageService.ts';
import {
  OUTBOX_STATES,
  type AssetLocalFirstOutboxRecord as OutboxRecord,
  readOutboxRecord,
} from './localFirstOutboxRecord.ts';

const FOLDER_NAME = 'asset-local-first-outbox';
/**
 * Passed as maxBytes with both reads and writes, so the same size limit goes with a record in both
 * directions.
 */
const MAX_RECORD_BYTES = 32 * 1024;
/**
 * A name holds the operation id, the revision as exactly eight digits, and the state; revision 7
 * of a failed upload ends in ".00000007.failed.json". The state is checked but not captured, so
 * two files that differ only in state count as the same revision. Removing a state from
 * OUTBOX_STATES would turn existing files with that state into malformed entries.
 */
const FILE_NAME = new RegExp(`^([0-9a-f-]{36})\\.(\\d{8})\\.(?:${OUTBOX_STATES.join('|')})\\.json$`);

const FOLDER_CODES = {
  userInvalid: 'asset_local_first_outbox_user_invalid',
  pathInvalid: 'asset_local_first_outbox_path_invalid',
  directoryUnsafe: 'asset_local_first_outbox_directory_unsafe',
};
const FILE_CODES = {
  unsafe: 'asset_local_first_outbox_file_unsafe',
  corrupt: 'asset_local_first_outbox_corrupt',
  conflict: 'asset_local_first_outbox_conflict',
};

/**
 * The flag quarantined is true only if the move succeeded for each file of the entry. After a
 * failed move, a file that is still in the account folder is reported again by the next scan.
 */
export type OutboxIssue =
  | { code: 'physical_entry_backpressure'; count: number; quarantined: false }
  | { code: 'malformed_entry'; name: string; quarantined: boolean }
  | { code: 'revision_conflict' | 'corrupt_entry'; operationId: string; quarantined: boolean }
  /** Another program has locked the file, or the disk fails. The entry stays and doesn't stop the others. */
  | { code: 'unreadable_entry'; operationId: string; quarantined: false };

export interface OutboxScan {
  /** Oldest first. */
  readonly records: readonly OutboxRecord[];
  /**
   * Problems with single entries end up here instead of failing the scan, so callers must look at
   * this list to notice them.
   */
  readonly issues: readonly OutboxIssue[];
  /** The number of uploads with files, including unreadable ones. */
  readonly entryCount: number;
}

/** Set exactly one of the two folders. By default, the asset folder is the one in the user data. */
export interface OutboxLocation {
  /**
   * With this one, assetRoot must be set too, because the default asset folder is derived from
   * userDataDir only.
   */
  baseDir?: string;
  userDataDir?: string;
  assetRoot?: string;
}

/**
 * What the name alone tells. The content is read only for the newest revision of an operation.
 */
interface OutboxFile {
  name: string;
  operationId: string;
  revision: number;
}

/**
 * Becomes the last part of the file name in the quarantine folder.
 */
type QuarantineReason = 'malformed' | 'revision-conflict' | 'corrupt';

/**
 * The limit maxEntries isn't enforced on uploads here; it only sets two thresholds at three times
 * its value. With 100, a scan reports backpressure from 301 names on, and the quarantine folder
 * takes no more files once it holds 300.
 */
export function createOutboxFolder(storage: LocalFileStorage, place: OutboxLocation, maxEntries: number) {
  const files = createDurableFiles(storage);
  const { baseDir, assetRoot } = resolvePlace(place, storage);
  const folders = { baseDir, storage, codes: FOLDER_CODES };
  const folderOf = (userId: string) => createWorkFolder(userId, folders);
  // The path is rebased before it is checked. In the other order, each record from a moved user
  // data folder would fail the check and be quarantined as corrupt.
  const format = { check: (value: unknown) => check(relocated(value)), maxBytes: MAX_RECORD_BYTES, codes: FILE_CODES };
  const quarantineFolder = storage.join(baseDir, 'quarantine');
  /** Records that this process has read or written, by path. Files never change, so each is read only once. */
  const known = new Map<string, OutboxRecord>();

  // Unlike the check in format, this one doesn't rebase the path, so callers of the returned
  // object must pass a path that is already below the asset root.
  function check(value: unknown): OutboxRecord {
    const record = readOutboxRecord(value);
    const { localPath } = record;
    // The separator keeps out sibling folders: with the root "/d/images", the path
    // "/d/images-old/a.png" fails. The second test keeps out "/d/images/../a.png", which has the
    // right prefix but resolves to another path.
    const isInside = localPath.startsWith(assetRoot + storage.sep) && storage.resolve(localPath) === localPath;
    if (!isInside) throw codedError('asset_local_first_outbox_invalid');
    return record;
  }

  /** The user data may have been moved or restored from a backup, and the stored path then no longer exists. */
  function relocated(stored: unknown): object {
    const record = recordOf(stored);
    // Only the last part of the stored path counts: "/old/images/a.png" becomes "a.png" in the
    // current asset root. The stored value itself isn't modified.
    return { ...record, localPath: storage.join(assetRoot, storage.basename(textOf(record.localPath))) };
  }

  // A scan also changes the folder: it moves invalid files to quarantine and deletes superseded
  // revisions. It yields at most one record for each operation.
  async function scan(userId: string): Promise<OutboxScan> {
    const folder = folderOf(userId);
    const names = await folder.listNames();
    const issues: OutboxIssue[] = [];
    // This only reports the excess. All names are still processed.
    if (names.length > 3 * maxEntries) {
      issues.push({ code: 'physical_entry_backpressure', count: names.length, quarantined: false });
    }
    const entries: OutboxFile[] = [];
    for (const name of names) {
      const entry = parseFileName(name);
      if (entry) entries.push(entry);
      else {
        // Awaited before the next name, so that the size check of the quarantine folder counts the
        // files moved just before.
        issues.push({ code: 'malformed_entry', name, quarantined: await quarantine(folder, [name], 'malformed') });
      }
    }
    const stored = Map.groupBy(entries, ({ operationId }) => operationId);
    const records: OutboxRecord[] = [];
    for (const [operationId, group] of stored) {
      const result = await readOperation(userId, group);
      if (typeof result !== 'string') records.push(result);
      else if (result === 'unreadable') issues.push({ code: 'unreadable_entry', operationId, quarantined: false });
      else {
        const isConflict = result === 'revision-conflict';
        // The older revisions move along with the bad one. If they stayed, the next scan would
        // take one of them for the newest state and continue from outdated data.
        const quarantined = await quarantine(folder, namesOf(group), result);
        issues.push({ code: isConflict ? 'revision_conflict' : 'corrupt_entry', operationId, quarantined });
      }
    }
    // All times have the same format, so they can be sorted as text.
    records.sort((first, second) =>
      first.createdAt < second.createdAt ? -1 : Number(first.createdAt > second.createdAt),
    );
    // The count is of operations, not files: revisions 3 and 4 of one upload count once.
    // Operations quarantined during this scan are still included.
    return Object.freeze({ records, issues, entryCount: stored.size });
  }

  /**
   * Returns the newest revision and deletes older files that a crash has left. If there is no valid one, returns the
   * reason.
   */
  async function readOperation(
    userId: string,
    group: OutboxFile[],
  ): Promise<OutboxRecord | QuarantineReason | 'unreadable'> {
    const latest = Math.max(...group.map(({ revision }) => revision));
    // With revisions 3, 4 and 4, the filter leaves two files and twin is set. Nothing tells which
    // of them is right, so neither is used. With 3 and 4, only the file of revision 4 remains.
    const [current, twin] = group.filter(({ revision }) => revision === latest);
    if (!current || twin) return 'revision-conflict';
    let record: OutboxRecord;
    try {
      record = await readFile(userId, current.name);
    } catch (error) {
      // An error for which codeOf returns null isn't treated as a file problem and ends the whole
      // scan.
      if (codeOf(error) === null) throw error;
      return isDamage(error) ? 'corrupt' : 'unreadable';
    }
    // Older files go only after the newest has been read and checked. A crash between publishing
    // and deleting thus leaves an extra file, not a lost upload.
    await removeOlder(userId, namesOf(group.filter(({ revision }) => revision < latest)));
    return record;
  }

  async function readFile(userId: string, name: string): Promise<OutboxRecord> {
    const folder = folderOf(userId);
    const path = folder.pathOf(name);
    const record = known.get(path) ?? (await folder.read(name, format));
    if (!record) throw codedError(FILE_CODES.unsafe);
    // Name and content must agree on id, revision and state, and the record must belong to the
    // account of the folder. This catches files that were renamed or copied. It also runs for
    // cached records.
    if (fileNameOf(record) !== name || record.userId !== userId) throw codedError(FILE_CODES.corrupt);
    known.set(path, record);
    return record;
  }

  // Each revision gets its own file, and the previous one stays until deleteRevision or a scan
  // deletes it. The returned record is the one that writeOnce gave back, not the argument.
  async function publish(record: OutboxRecord): Promise<OutboxRecord> {
    const folder = folderOf(record.userId);
    const name = fileNameOf(record);
    const stored = await folder.writeOnce(name, record, format);
    known.set(folder.pathOf(name), stored);
    return stored;
  }

  async function remove(userId: string, names: readonly string[]): Promise<void> {
    const folder = folderOf(userId);
    // Forgotten before the deletion, so that after a failure the file is read from the disk again.
    for (const name of names) known.delete(folder.pathOf(name));
    await folder.remove(names);
  }

  /** Ignores errors, because a later scan deletes files with an older revision. */
  async function removeOlder(userId: string, names: readonly string[]): Promise<void> {
    await remove(userId, names).catch(() => {});
  }

  /** Returns false if a file could not be moved. */
  async function quarantine(folder: WorkFolder, names: readonly string[], reason: QuarantineReason): Promise<boolean> {
    const moves = names.map((name) => moveToQuarantine(folder.pathOf(name), name, reason));
    // Waits for all moves, so one that fails doesn't keep the others from being completed.
    return (await Promise.allSettled(moves)).every(({ status }) => status === 'fulfilled');
  }

  async function moveToQuarantine(path: string, name: string, reason: QuarantineReason): Promise<void> {
    // A missing entry, a folder or anything else that isn't a regular file is not moved.
    if (!(await files.statusOf(path))?.isFile()) throw codedError('asset_local_first_outbox_quarantine_unsafe');
    await files.openFolder(quarantineFolder, { create: true, unsafe: FOLDER_CODES.directoryUnsafe });
    if ((await storage.readDir(quarantineFolder)).length >= 3 * maxEntries) {
      throw codedError('asset_local_first_outbox_quarantine_backpressure');
    }
    // The 16 random hex digits keep files apart when the same name is quarantined more than once.
    const target = storage.join(quarantineFolder, `${name}.${randomBytes(8).toString('hex')}.${reason}`);
    known.delete(path);
    await storage.rename(path, target);
    await storage.chmod(target, 0o600);
  }

  return {
    baseDir,
    assetRoot,
    check,
    scan,
    publish,
    accounts: () => listWorkAccounts(folders),
    /** Returns the same key for all instances that share the account's files. */
    keyOf: (userId: string) => folderOf(userId).key,
    createFor: (userId: string) => folderOf(userId).open({ create: true }),
    deleteRevision: (record: OutboxRecord) => removeOlder(record.userId, [fileNameOf(record)]),
    // Finds the files by name, so it deletes all revisions of the operation, not just the given
    // one. Unlike deleteRevision, it passes errors on. The result is false if there was no file.
    async removeOperation({ userId, operationId }: OutboxRecord): Promise<boolean> {
      const entries = (await folderOf(userId).listNames()).flatMap((name) => parseFileName(name) ?? []);
      const own = entries.filter((entry) => entry.operationId === operationId);
      await remove(userId, namesOf(own));
      return own.length > 0;
    },
  };
}

/** Such an upload may be unfinished, and it may need any image. */
export function hasUnreadable({ issues }: OutboxScan): boolean {
  // Quarantined entries don't count here, only those whose files are still in place but couldn't
  // be read.
  return issues.some(({ code }) => code === 'unreadable_entry');
}

export function isSame(first: OutboxRecord, second: OutboxRecord): boolean {
  // Compares the JSON text, so the order of the keys matters too.
  return JSON.stringify(first) === JSON.stringify(second);
}

function resolvePlace(
  { baseDir, userDataDir, assetRoot }: OutboxLocation,
  storage: LocalFileStorage,
): { baseDir: string; assetRoot: string } {
  const isResolved = (path: string | undefined): path is string =>
    typeof path === 'string' && storage.isAbsolute(path) && storage.resolve(path) === path;
  // True if exactly one of the two is set. Both or neither is an error.
  const isOne = (baseDir === undefined) !== (userDataDir === undefined);
  const base = baseDir ?? (userDataDir && storage.join(userDataDir, FOLDER_NAME));
  const assets = assetRoot ?? (userDataDir && storage.join(userDataDir, 'assets', 'images'));
  if (!isOne || !isResolved(base)) throw codedError('asset_local_first_outbox_base_invalid');
  if (!isResolved(assets)) throw codedError('asset_local_first_outbox_asset_root_invalid');
  return { baseDir: base, assetRoot: assets };
}

function fileNameOf({ operationId, revision, state }: OutboxRecord): string {
  // Must stay in step with FILE_NAME, or a scan would quarantine files that were just written.
  return `${operationId}.${String(revision).padStart(8, '0')}.${state}.json`;
}

function namesOf(group: readonly OutboxFile[]): string[] {
  return group.map(({ name }) => name);
}

function parseFileName(name: string): OutboxFile | null {
  // Without a match, operationId is undefined and the result is null. The pattern checks only the
  // length and characters of the id, so isUuid checks its form. The revision "00000012" becomes
  // 12.
  const [, operationId, revision] = FILE_NAME.exec(name) ?? [];
  return isUuid(operationId) ? { name, operationId, revision: Number(revision) } : null;
}

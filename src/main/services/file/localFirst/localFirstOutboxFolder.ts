/**
 * The files of the outbox: one folder for each account, and one file for each upload. Files that are invalid after a
 * crash are quarantined, never repaired.
 */
import { randomBytes } from 'node:crypto';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { isUuid } from '../../../../shared/records/shapes.ts';
import { isDamage } from '../../../utils/damagedFiles.ts';
import { createDurableFiles } from '../../../utils/durableFiles.ts';
import type { LocalFileStorage } from '../../storage/localFileStorageService.ts';
import {
  OUTBOX_STATES,
  type AssetLocalFirstOutboxRecord as OutboxRecord,
  readOutboxRecord,
} from './localFirstOutboxRecord.ts';

const FOLDER_NAME = 'asset-local-first-outbox';
const MAX_RECORD_BYTES = 32 * 1024;
const OWN_NAME = /^\.?[0-9a-f-]{36}\./;
const FILE_NAME = new RegExp(`^([0-9a-f-]{36})\\.(\\d{8})\\.(?:${OUTBOX_STATES.join('|')})\\.json$`);

export type OutboxIssue =
  | { code: 'physical_entry_backpressure'; count: number; quarantined: false }
  | { code: 'malformed_entry'; name: string; quarantined: boolean }
  | { code: 'revision_conflict' | 'corrupt_entry'; operationId: string; quarantined: boolean };

export interface OutboxScan {
  /** Oldest first. */
  readonly records: readonly OutboxRecord[];
  readonly issues: readonly OutboxIssue[];
  /** The number of uploads with files, including unreadable ones. */
  readonly entryCount: number;
}

/** Set exactly one of the two folders. By default, the asset folder is the one in the user data. */
export interface OutboxLocation {
  baseDir?: string;
  userDataDir?: string;
  assetRoot?: string;
}

interface OutboxFile {
  name: string;
  operationId: string;
  revision: number;
}

type QuarantineReason = 'malformed' | 'revision-conflict' | 'corrupt';

const EMPTY: OutboxScan = Object.freeze({ records: [], issues: [], entryCount: 0 });

export function createOutboxFolder(storage: LocalFileStorage, place: OutboxLocation, maxEntries: number) {
  const files = createDurableFiles(storage);
  const { baseDir, assetRoot } = resolvePlace(place, storage);
  const quarantineFolder = storage.join(baseDir, 'quarantine');
  /** Records that this process has read or written, by path. Files never change, so each is read only once. */
  const known = new Map<string, OutboxRecord>();

  function check(value: unknown): OutboxRecord {
    const record = readOutboxRecord(value);
    const { localPath } = record;
    const isInside = localPath.startsWith(assetRoot + storage.sep) && storage.resolve(localPath) === localPath;
    if (!isInside) throw codedError('asset_local_first_outbox_invalid');
    return record;
  }

  /** The user data may have been moved or restored from a backup, and the stored path then no longer exists. */
  function relocated(stored: unknown): object {
    const record = recordOf(stored);
    return { ...record, localPath: storage.join(assetRoot, storage.basename(textOf(record.localPath))) };
  }

  function accountFolder(userId: string): string {
    if (!isUuid(userId)) throw codedError('asset_local_first_outbox_user_invalid');
    return files.childPath(baseDir, userId, 'asset_local_first_outbox_path_invalid');
  }

  async function openFolders(folder: string, { create = false } = {}): Promise<boolean> {
    const options = { create, unsafe: 'asset_local_first_outbox_directory_unsafe' };
    return (await files.openFolder(baseDir, options)) && (await files.openFolder(folder, options));
  }

  async function scan(userId: string): Promise<OutboxScan> {
    const folder = accountFolder(userId);
    if (!(await openFolders(folder))) return EMPTY;
    // Other programs add files of their own, for example ".DS_Store" or copies of a synchronized folder.
    const names = (await storage.readDir(folder)).filter((name) => OWN_NAME.test(name));
    const issues: OutboxIssue[] = [];
    if (names.length > 3 * maxEntries) {
      issues.push({ code: 'physical_entry_backpressure', count: names.length, quarantined: false });
    }
    const entries: OutboxFile[] = [];
    for (const name of names) {
      const entry = parseFileName(name);
      if (entry) entries.push(entry);
      else {
        issues.push({ code: 'malformed_entry', name, quarantined: await quarantine(folder, [name], 'malformed') });
      }
    }
    const stored = Map.groupBy(entries, ({ operationId }) => operationId);
    const records: OutboxRecord[] = [];
    for (const [operationId, group] of stored) {
      const result = await readOperation(folder, group);
      if (typeof result !== 'string') records.push(result);
      else {
        const isConflict = result === 'revision-conflict';
        const quarantined = await quarantine(
          folder,
          group.map(({ name }) => name),
          result,
        );
        issues.push({ code: isConflict ? 'revision_conflict' : 'corrupt_entry', operationId, quarantined });
      }
    }
    // All times have the same format, so they can be sorted as text.
    records.sort((first, second) =>
      first.createdAt < second.createdAt ? -1 : Number(first.createdAt > second.createdAt),
    );
    return Object.freeze({ records, issues, entryCount: stored.size });
  }

  /**
   * Returns the newest revision and deletes older files that a crash has left. If there is no valid one, returns the
   * reason.
   */
  async function readOperation(folder: string, group: OutboxFile[]): Promise<OutboxRecord | QuarantineReason> {
    const latest = Math.max(...group.map(({ revision }) => revision));
    const [current, twin] = group.filter(({ revision }) => revision === latest);
    if (!current || twin) return 'revision-conflict';
    let record: OutboxRecord;
    try {
      record = await readFile(folder, current.name);
    } catch (error) {
      if (!isDamage(error)) throw error;
      return 'corrupt';
    }
    await deleteFiles(
      folder,
      group.filter(({ revision }) => revision < latest),
    );
    return record;
  }

  async function readFile(folder: string, name: string): Promise<OutboxRecord> {
    const path = storage.join(folder, name);
    const seen = known.get(path);
    if (seen) return seen;
    const bytes = await files.read(path, {
      unsafe: 'asset_local_first_outbox_file_unsafe',
      maxBytes: MAX_RECORD_BYTES,
    });
    if (!bytes) throw codedError('asset_local_first_outbox_file_unsafe');
    let record: OutboxRecord;
    try {
      record = check(relocated(JSON.parse(bytes.toString('utf8'))));
    } catch (cause) {
      throw codedError('asset_local_first_outbox_corrupt', { cause });
    }
    if (fileNameOf(record) !== name || accountFolder(record.userId) !== folder) {
      throw codedError('asset_local_first_outbox_corrupt');
    }
    known.set(path, record);
    return record;
  }

  async function publish(record: OutboxRecord): Promise<OutboxRecord> {
    const folder = accountFolder(record.userId);
    const name = fileNameOf(record);
    await files.publishOnce(storage.join(folder, name), `${JSON.stringify(record, null, 2)}\n`);
    const stored = await readFile(folder, name);
    if (!isSame(stored, record)) throw codedError('asset_local_first_outbox_conflict');
    return stored;
  }

  /** Ignores errors, because a later scan deletes files with an older revision. */
  async function deleteFiles(folder: string, group: readonly OutboxFile[]): Promise<void> {
    for (const { name } of group) {
      const path = storage.join(folder, name);
      known.delete(path);
      await storage.removeFile(path).catch(() => false);
    }
  }

  /** Returns false if a file could not be moved. */
  async function quarantine(folder: string, names: readonly string[], reason: QuarantineReason): Promise<boolean> {
    const moves = names.map((name) => moveToQuarantine(folder, name, reason));
    return (await Promise.allSettled(moves)).every(({ status }) => status === 'fulfilled');
  }

  async function moveToQuarantine(folder: string, name: string, reason: QuarantineReason): Promise<void> {
    const path = storage.join(folder, name);
    if (!(await files.statusOf(path))?.isFile()) throw codedError('asset_local_first_outbox_quarantine_unsafe');
    await files.openFolder(quarantineFolder, { create: true, unsafe: 'asset_local_first_outbox_directory_unsafe' });
    if ((await storage.readDir(quarantineFolder)).length >= 3 * maxEntries) {
      throw codedError('asset_local_first_outbox_quarantine_backpressure');
    }
    const target = storage.join(quarantineFolder, `${name}.${randomBytes(8).toString('hex')}.${reason}`);
    known.delete(path);
    await storage.rename(path, target);
    await storage.chmod(target, 0o600);
  }

  async function removeOperation({ userId, operationId }: OutboxRecord): Promise<boolean> {
    const folder = accountFolder(userId);
    const entries = (await storage.readDir(folder)).flatMap((name) => parseFileName(name) ?? []);
    const own = entries.filter((entry) => entry.operationId === operationId);
    for (const { name } of own) {
      known.delete(storage.join(folder, name));
      await storage.removeFile(storage.join(folder, name));
    }
    return own.length > 0;
  }

  return {
    baseDir,
    assetRoot,
    check,
    scan,
    publish,
    removeOperation,
    /** Returns the same key for all instances that share the account's files. */
    keyOf: (userId: string) => JSON.stringify([files.pathKey(baseDir), userId]),
    createFor: (userId: string) => openFolders(accountFolder(userId), { create: true }),
    deleteRevision: (record: OutboxRecord) =>
      deleteFiles(accountFolder(record.userId), [{ ...record, name: fileNameOf(record) }]),
    async accounts(): Promise<string[]> {
      return (await storage.exists(baseDir)) ? (await storage.readDir(baseDir)).filter(isUuid) : [];
    },
  };
}

export function isSame(first: OutboxRecord, second: OutboxRecord): boolean {
  return JSON.stringify(first) === JSON.stringify(second);
}

function resolvePlace(
  { baseDir, userDataDir, assetRoot }: OutboxLocation,
  storage: LocalFileStorage,
): { baseDir: string; assetRoot: string } {
  const isResolved = (path: string | undefined): path is string =>
    typeof path === 'string' && storage.isAbsolute(path) && storage.resolve(path) === path;
  const isOne = (baseDir === undefined) !== (userDataDir === undefined);
  const base = baseDir ?? (userDataDir && storage.join(userDataDir, FOLDER_NAME));
  const assets = assetRoot ?? (userDataDir && storage.join(userDataDir, 'assets', 'images'));
  if (!isOne || !isResolved(base)) throw codedError('asset_local_first_outbox_base_invalid');
  if (!isResolved(assets)) throw codedError('asset_local_first_outbox_asset_root_invalid');
  return { baseDir: base, assetRoot: assets };
}

function fileNameOf({ operationId, revision, state }: OutboxRecord): string {
  return `${operationId}.${String(revision).padStart(8, '0')}.${state}.json`;
}

function parseFileName(name: string): OutboxFile | null {
  const [, operationId, revision] = FILE_NAME.exec(name) ?? [];
  return isUuid(operationId) ? { name, operationId, revision: Number(revision) } : null;
}

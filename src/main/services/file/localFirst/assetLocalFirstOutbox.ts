/**
 * The uploads of pictures that a window has put on a board already, each in a small file of its own, so that they outlive
 * the window and the program. A file is never changed: every change writes the next revision and then deletes the older.
 */
import { randomBytes } from 'node:crypto';
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { isUuid } from '../../../../shared/records/shapes.ts';
import { createDurableFiles } from '../../../utils/durableFiles.ts';
import { type LocalFileStorage, localFileStorageService } from '../../storage/localFileStorageService.ts';
import {
  haveSameLineage,
  OUTBOX_STATES,
  type OutboxPatch,
  type AssetLocalFirstOutboxRecord as OutboxRecord,
  planAdoption,
  planRetry,
  planUpdate,
  readOutboxRecord,
  type UploadIds,
} from './localFirstOutboxRecord.ts';

export const DEFAULT_MAX_ENTRIES = 128;
const FOLDER_NAME = 'asset-local-first-outbox';
const MAX_RECORD_BYTES = 32 * 1024;
const FILE_NAME = new RegExp(`^([0-9a-f-]{36})\\.(\\d{8})\\.(?:${OUTBOX_STATES.join('|')})\\.json$`);

export type OutboxIssue =
  | { code: 'physical_entry_backpressure'; count: number; quarantined: false }
  | { code: 'malformed_entry'; name: string; quarantined: boolean }
  | { code: 'revision_conflict' | 'corrupt_entry'; operationId: string; quarantined: boolean };

export interface OutboxScan {
  /** Oldest first. */
  readonly records: readonly OutboxRecord[];
  readonly issues: readonly OutboxIssue[];
  /** Operations that have files, readable or not. */
  readonly entryCount: number;
}

/** Exactly one of the two folders; the asset folder is that of the user data unless given. */
export interface OutboxOptions {
  baseDir?: string;
  userDataDir?: string;
  assetRoot?: string;
  maxEntries?: number;
  now?: () => number;
  storage?: LocalFileStorage;
}

interface OutboxFile {
  name: string;
  operationId: string;
  revision: number;
}

type QuarantineReason = 'malformed' | 'revision-conflict' | 'corrupt';

const EMPTY: OutboxScan = Object.freeze({ records: [], issues: [], entryCount: 0 });

/** Of all outboxes of this process: two may stand on one folder. */
const operations = createKeyedQueue();

export type AssetLocalFirstOutbox = ReturnType<typeof createAssetLocalFirstOutbox>;

export function createAssetLocalFirstOutbox({
  maxEntries = DEFAULT_MAX_ENTRIES,
  now = Date.now,
  storage = localFileStorageService,
  ...place
}: OutboxOptions) {
  const files = createDurableFiles(storage);
  const { baseDir, assetRoot } = resolvePlace(place, storage);
  const quarantineFolder = storage.join(baseDir, 'quarantine');
  if (!Number.isSafeInteger(maxEntries) || maxEntries < 1) throw codedError('asset_local_first_outbox_cap_invalid');
  /** Records that were read or written here, by path. A file never changes, so none is read twice. */
  const known = new Map<string, OutboxRecord>();

  function check(value: unknown): OutboxRecord {
    const record = readOutboxRecord(value);
    const { localPath } = record;
    const isInside = localPath.startsWith(assetRoot + storage.sep) && storage.resolve(localPath) === localPath;
    if (!isInside) throw codedError('asset_local_first_outbox_invalid');
    return record;
  }

  function alone<Result>(userId: string, task: () => Promise<Result>): Promise<Result> {
    return operations.run(JSON.stringify([files.pathKey(baseDir), userId]), task);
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
    const names = await storage.readDir(folder);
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
    records.sort((first, second) => Date.parse(first.createdAt) - Date.parse(second.createdAt));
    return Object.freeze({ records, issues, entryCount: stored.size });
  }

  /** The newest revision, without the older files that a crash left beside it; or why there is none. */
  async function readOperation(folder: string, group: OutboxFile[]): Promise<OutboxRecord | QuarantineReason> {
    const latest = Math.max(...group.map(({ revision }) => revision));
    const [current, twin] = group.filter(({ revision }) => revision === latest);
    if (!current || twin) return 'revision-conflict';
    let record: OutboxRecord;
    try {
      record = await readFile(folder, current.name);
    } catch {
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
      record = check(JSON.parse(bytes.toString('utf8')));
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

  /** What can't be deleted now is deleted by a later scan: a newer revision stands beside it. */
  async function deleteFiles(folder: string, group: readonly OutboxFile[]): Promise<void> {
    for (const { name } of group) {
      const path = storage.join(folder, name);
      known.delete(path);
      await storage.removeFile(path).catch(() => false);
    }
  }

  /** False when one of them has to stay where it is. */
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

  async function requireWritable(userId: string): Promise<OutboxScan> {
    const scanned = await scan(userId);
    if (scanned.issues.some(({ quarantined }) => !quarantined)) throw backpressure();
    return scanned;
  }

  /** Replaces exactly the revision that the caller holds. */
  function replace(previous: OutboxRecord, next: OutboxRecord): Promise<OutboxRecord> {
    return alone(previous.userId, async () => {
      const { records } = await requireWritable(previous.userId);
      const stored = records.find(({ operationId }) => operationId === previous.operationId);
      if (stored && isSame(stored, next)) return stored;
      if (stored?.revision !== previous.revision || !haveSameLineage(stored, previous)) throw revisionConflict();
      const published = await publish(next);
      await deleteFiles(accountFolder(previous.userId), [{ ...previous, name: fileNameOf(previous) }]);
      return published;
    });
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

  /**
   * Makes room at the limit. Of a removed picture only the deletion of its stored object is left to ask for, which nobody
   * ever confirms; the server collects unused objects by itself.
   */
  async function retireRemoved({ records, entryCount }: OutboxScan): Promise<number> {
    const retired = records
      .filter(({ state, serverReleaseState }) => isRemoved(state) && serverReleaseState === 'settled')
      .slice(0, Math.max(entryCount - maxEntries + 1, 0));
    for (const record of retired) await removeOperation(record);
    return entryCount - retired.length;
  }

  return Object.freeze({
    /** Answers the stored record; a repeated call changes nothing. */
    async create(given: unknown): Promise<OutboxRecord> {
      const record = check(given);
      if (record.revision !== 1 || record.state !== 'prepared') {
        throw codedError('asset_local_first_outbox_create_invalid');
      }
      return alone(record.userId, async () => {
        await openFolders(accountFolder(record.userId), { create: true });
        const scanned = await scan(record.userId);
        const stored = scanned.records.find(({ operationId }) => operationId === record.operationId);
        if (stored && !haveSameLineage(stored, record)) throw codedError('asset_local_first_outbox_conflict');
        if (stored) return stored;
        if (scanned.issues.some(({ quarantined }) => !quarantined)) throw backpressure();
        if ((await retireRemoved(scanned)) >= maxEntries) throw backpressure();
        return publish(record);
      });
    },

    async update(previous: OutboxRecord, patch: OutboxPatch): Promise<OutboxRecord> {
      return replace(previous, planUpdate(check(previous), patch, now()));
    },

    async adopt(
      previous: OutboxRecord,
      owner: Pick<OutboxRecord, 'originProcessInstanceId' | 'accountGeneration'>,
    ): Promise<OutboxRecord> {
      return replace(previous, planAdoption(check(previous), owner, now()));
    },

    async resetFailedForRetry(previous: OutboxRecord, newIds: UploadIds | null): Promise<OutboxRecord> {
      return replace(previous, planRetry(check(previous), newIds, now()));
    },

    /** False: nothing was stored. */
    async remove(record: OutboxRecord): Promise<boolean> {
      return alone(record.userId, async () => {
        const { records } = await requireWritable(record.userId);
        const stored = records.find(({ operationId }) => operationId === record.operationId);
        if (!stored) return false;
        if (stored.revision !== record.revision || !haveSameLineage(stored, record)) throw revisionConflict();
        return removeOperation(record);
      });
    },

    async list(userId: string): Promise<OutboxScan> {
      return alone(userId, () => scan(userId));
    },

    /** Whether a picture of any account of this computer is still to be uploaded or taken over by its board. */
    async namesAsset(assetId: string): Promise<boolean> {
      if (!(await storage.exists(baseDir))) return false;
      for (const userId of (await storage.readDir(baseDir)).filter(isUuid)) {
        const { records } = await alone(userId, () => scan(userId));
        if (records.some((record) => record.assetId === assetId)) return true;
      }
      return false;
    },

    inspectConfig: () => ({ baseDir, assetRoot, maxEntries }),
  });
}

function resolvePlace(
  { baseDir, userDataDir, assetRoot }: Pick<OutboxOptions, 'baseDir' | 'userDataDir' | 'assetRoot'>,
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

function isRemoved(state: OutboxRecord['state']): boolean {
  return state === 'tombstoned' || state === 'cleanup_pending';
}

function isSame(first: OutboxRecord, second: OutboxRecord): boolean {
  return JSON.stringify(first) === JSON.stringify(second);
}

function backpressure(): Error {
  return codedError('asset_local_first_outbox_backpressure');
}

function revisionConflict(): Error {
  return codedError('asset_local_first_outbox_revision_conflict');
}

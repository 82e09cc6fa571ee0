/**
 * Records the state of each leased write in a small file before the matching remote step starts. After a crash, the
 * write can then be completed or its lease released. Account leases and asset uploads each have their own journal, with
 * their own record type, folder and error codes.
 */
import type { z } from 'zod';
import { createKeyedQueue } from '../../shared/async/keyedQueue.ts';
import { codedError } from '../../shared/errors/codedError.ts';
import { readExact } from '../../shared/records/exactRecord.ts';
import { isUuid } from '../../shared/records/shapes.ts';
import { type LocalFileStorage, localFileStorageService } from '../services/storage/localFileStorageService.ts';
import { readOrSetAside } from './damagedFiles.ts';
import { createDurableFiles } from './durableFiles.ts';

/** Ordered from the first state to the last. */
export const LEASE_STATES = Object.freeze(['prepared', 'acquired', 'releasing'] as const);
export type LeaseState = (typeof LEASE_STATES)[number];

export interface LeaseRecord {
  state: LeaseState;
  userId: string;
  writeId: string;
}

export interface LeaseJournalCodes {
  baseInvalid: string;
  invalid: string;
  directoryUnsafe: string;
  userInvalid: string;
  pathInvalid: string;
  fileUnsafe: string;
  corrupt: string;
  conflict: string;
  transitionInvalid: string;
}

/** Set exactly one of the two folders. */
export interface LeaseJournalLocation {
  baseDir?: string;
  userDataDir?: string;
  storage?: LocalFileStorage;
}

export interface LeaseJournalKind<Journaled extends LeaseRecord> {
  /** The name of the journal's folder in the user-data folder. */
  folderName: string;
  /** The schema of the records. It must reject unknown fields in every state. */
  record: z.ZodType<Journaled>;
  /** Fields that must be equal in all records of one write. */
  identityKeys: readonly string[];
  /** Fields that must be equal in all records of one write after "prepared". */
  grantKeys: readonly string[];
  codes: LeaseJournalCodes;
}

export interface LeaseRecoveryJournal<Journaled extends LeaseRecord> {
  /** These three return the stored record, or the existing one if it is already in a later state. */
  createPrepared(record: Journaled): Promise<Journaled>;
  promoteAcquired(record: Journaled): Promise<Journaled>;
  markReleasing(record: Journaled): Promise<Journaled>;
  /** Returns the latest record of every write, sorted by write id. */
  list(userId: string): Promise<Journaled[]>;
  /** Returns false if there was nothing to remove. */
  remove(userId: string, writeId: string): Promise<boolean>;
}

/** Shared by all journals, because two of them may use the same folder. */
const writes = createKeyedQueue();
/**
 * Folders whose staging files from earlier runs were deleted. Staging files of this run are deleted by their writers.
 */
const tidied = new Map<string, Promise<void>>();

export function createLeaseRecoveryJournal<Journaled extends LeaseRecord>(
  kind: LeaseJournalKind<Journaled>,
  { storage = localFileStorageService, ...place }: LeaseJournalLocation,
): LeaseRecoveryJournal<Journaled> {
  const { codes } = kind;
  const files = createDurableFiles(storage);
  const base = resolveBase(kind, place, storage);

  async function publish(record: Journaled, state: LeaseState): Promise<Journaled> {
    const next = check(record);
    if (next.state !== state) throw codedError(codes.invalid);
    return runExclusively(next.userId, next.writeId, async () => {
      const stored = await loadStates(next.userId, next.writeId, { create: true });
      assertLineage([...stored, next]);
      const [current] = stored;
      if (current && rank(current) > rank(next)) return current;
      const reachable = rank(next) === 0 || (current !== undefined && rank(current) >= rank(next) - 1);
      if (!reachable) throw codedError(codes.transitionInvalid);
      const committed = await commit(next);
      for (const lower of LEASE_STATES.slice(0, rank(next))) {
        await storage.removeFile(statePath(next.userId, next.writeId, lower));
      }
      return committed;
    });
  }

  /** Never overwrites a state file. Throws `conflict` if the existing file has different content. */
  async function commit(record: Journaled): Promise<Journaled> {
    const path = statePath(record.userId, record.writeId, record.state);
    await files.publishOnce(path, `${JSON.stringify(record, null, 2)}\n`);
    const committed = await readState(path);
    if (!committed || !agree([committed, record], Object.keys(record))) throw codedError(codes.conflict);
    return committed;
  }

  /**
   * Returns the records of one write, latest state first. Sets them aside if they are damaged: the lease then expires on
   * the server, but other writes continue.
   */
  async function loadStates(userId: string, writeId: string, { create = false } = {}): Promise<Journaled[]> {
    if (!(await openUserFolder(userId, create))) return [];
    const paths = LEASE_STATES.map((state) => statePath(userId, writeId, state));
    const read = async () => {
      const records: Journaled[] = [];
      for (const path of paths) {
        const record = await readState(path);
        if (record) records.unshift(record);
      }
      assertLineage(records);
      return records;
    };
    return (await readOrSetAside(paths, read, storage)) ?? [];
  }

  async function readState(path: string): Promise<Journaled | null> {
    const bytes = await files.read(path, { unsafe: codes.fileUnsafe });
    if (!bytes) return null;
    let value: unknown;
    try {
      value = JSON.parse(bytes.toString('utf8'));
    } catch (cause) {
      throw codedError(codes.corrupt, { cause });
    }
    return check(value);
  }

  async function openUserFolder(userId: string, create: boolean): Promise<boolean> {
    const folder = userFolder(userId);
    const options = { create, unsafe: codes.directoryUnsafe };
    if (!(await files.openFolder(base, options)) || !(await files.openFolder(folder, options))) return false;
    const key = files.pathKey(folder);
    if (!tidied.has(key)) tidied.set(key, removeStagingFiles(folder));
    await tidied.get(key);
    return true;
  }

  async function removeStagingFiles(folder: string): Promise<void> {
    // Ignore errors: readers skip leftover files, and the folder may be readable again later.
    const names = await storage.readDir(folder).catch(() => []);
    const leftovers = names.filter((name) => name.startsWith('.') && name.endsWith('.tmp'));
    await Promise.allSettled(leftovers.map((name) => storage.removeFile(storage.join(folder, name))));
  }

  function userFolder(userId: string): string {
    if (!isUuid(userId)) throw codedError(codes.userInvalid);
    return files.childPath(base, userId, codes.pathInvalid);
  }

  function statePath(userId: string, writeId: string, state: LeaseState): string {
    if (!isUuid(writeId)) throw codedError(codes.pathInvalid);
    return files.childPath(userFolder(userId), `${writeId}.${state}.json`, codes.pathInvalid);
  }

  function check(value: unknown): Journaled {
    return readExact(kind.record, value, () => codedError(codes.invalid));
  }

  function assertLineage(records: readonly Journaled[]): void {
    const granted = records.filter((record) => record.state !== 'prepared');
    const shared = agree(records, kind.identityKeys) && agree(granted, kind.grantKeys);
    if (!shared) throw codedError(codes.conflict);
  }

  function runExclusively<Result>(userId: string, writeId: string, task: () => Promise<Result>): Promise<Result> {
    return writes.run(JSON.stringify([files.pathKey(base), userId, writeId]), task);
  }

  return Object.freeze({
    createPrepared: async (record: Journaled) => publish(record, 'prepared'),
    promoteAcquired: async (record: Journaled) => publish(record, 'acquired'),
    markReleasing: async (record: Journaled) => publish(record, 'releasing'),

    async list(userId: string) {
      if (!(await openUserFolder(userId, false))) return [];
      // Other programs add files of their own, for example ".DS_Store" or copies of a synchronized folder.
      const names = await storage.readDir(userFolder(userId));
      const writeIds = new Set(names.flatMap((name) => writeIdOf(name) ?? []));
      const records: Journaled[] = [];
      for (const writeId of [...writeIds].sort()) records.push(...(await loadStates(userId, writeId)).slice(0, 1));
      return records;
    },

    async remove(userId: string, writeId: string) {
      return runExclusively(userId, writeId, async () => {
        const stored = await loadStates(userId, writeId);
        // Delete the latest state last. Otherwise a crash in between would return the write to an earlier state.
        for (const { state } of stored.toReversed()) await storage.removeFile(statePath(userId, writeId, state));
        return stored.length > 0;
      });
    },
  });
}

function resolveBase(
  { folderName, codes }: Pick<LeaseJournalKind<LeaseRecord>, 'folderName' | 'codes'>,
  { baseDir, userDataDir }: LeaseJournalLocation,
  storage: LocalFileStorage,
): string {
  const one = (baseDir === undefined) !== (userDataDir === undefined);
  const base = baseDir ?? (userDataDir && storage.join(userDataDir, folderName));
  if (one && typeof base === 'string' && storage.isAbsolute(base) && storage.resolve(base) === base) return base;
  throw codedError(codes.baseInvalid);
}

function rank({ state }: LeaseRecord): number {
  return LEASE_STATES.indexOf(state);
}

function writeIdOf(fileName: string): string | null {
  const [writeId, state, extension, ...more] = fileName.split('.');
  const valid = isUuid(writeId) && LEASE_STATES.includes(state as LeaseState) && extension === 'json' && !more.length;
  return valid ? writeId : null;
}

function agree(records: readonly object[], keys: readonly string[]): boolean {
  const values = records.map((record) => JSON.stringify(keys.map((key) => Reflect.get(record, key))));
  return new Set(values).size <= 1;
}

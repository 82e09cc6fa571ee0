/**
 * Records the state of each leased write in a small file before the matching remote step starts. After a crash, the
 * write can then be completed or its lease released. Account leases and asset uploads each have their own journal, with
 * their own record type, folder and error codes.
 */
import type { z } from 'zod';
import { createKeyedQueue } from '../../shared/async/keyedQueue.ts';
import { codedError } from '../../shared/errors/codedError.ts';
import { readExact } from '../../shared/records/exactRecord.ts';
import { type LocalFileStorage, localFileStorageService } from '../services/storage/localFileStorageService.ts';
import { createWorkFolder, type EntryFormat, type WorkFolder } from './unfinishedWork.ts';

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

export function createLeaseRecoveryJournal<Journaled extends LeaseRecord>(
  kind: LeaseJournalKind<Journaled>,
  { storage = localFileStorageService, ...place }: LeaseJournalLocation,
): LeaseRecoveryJournal<Journaled> {
  const { codes } = kind;
  const baseDir = resolveBase(kind, place, storage);
  const folderOf = (userId: string) => createWorkFolder(userId, { baseDir, storage, codes });
  const format: EntryFormat<Journaled> = { check, codes: { ...codes, unsafe: codes.fileUnsafe } };

  async function publish(record: Journaled, state: LeaseState): Promise<Journaled> {
    const next = check(record);
    if (next.state !== state) throw codedError(codes.invalid);
    const { userId, writeId } = next;
    return runExclusively(userId, writeId, async () => {
      const folder = folderOf(userId);
      await folder.open({ create: true });
      const stored = await loadStates(folder, writeId);
      assertLineage([...stored, next]);
      const [current] = stored;
      if (current && rank(current) > rank(next)) return current;
      const reachable = rank(next) === 0 || (current !== undefined && rank(current) >= rank(next) - 1);
      if (!reachable) throw codedError(codes.transitionInvalid);
      const committed = await folder.writeOnce(fileNameOf(writeId, state), next, format);
      await folder.remove(fileNamesOf(writeId).slice(0, rank(next)));
      return committed;
    });
  }

  /**
   * Returns the records of one write, latest state first. Sets them aside if they are damaged: the lease then expires on
   * the server, but other writes continue.
   */
  async function loadStates(folder: WorkFolder, writeId: string): Promise<Journaled[]> {
    const names = fileNamesOf(writeId);
    const read = async () => {
      const records: Journaled[] = [];
      for (const name of names) {
        const record = await folder.read(name, format);
        if (record) records.unshift(record);
      }
      assertLineage(records);
      return records;
    };
    return (await folder.readOrSetAside(names, read)) ?? [];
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
    return writes.run(JSON.stringify([folderOf(userId).key, writeId]), task);
  }

  return Object.freeze({
    createPrepared: async (record: Journaled) => publish(record, 'prepared'),
    promoteAcquired: async (record: Journaled) => publish(record, 'acquired'),
    markReleasing: async (record: Journaled) => publish(record, 'releasing'),

    async list(userId: string) {
      const folder = folderOf(userId);
      const writeIds = [...(await folder.list()).keys()].sort();
      const records: Journaled[] = [];
      for (const writeId of writeIds) records.push(...(await loadStates(folder, writeId)).slice(0, 1));
      return records;
    },

    async remove(userId: string, writeId: string) {
      return runExclusively(userId, writeId, async () => {
        const folder = folderOf(userId);
        const stored = (await folder.open()) ? await loadStates(folder, writeId) : [];
        // Delete the latest state last. Otherwise a crash in between would return the write to an earlier state.
        await folder.remove(stored.toReversed().map(({ state }) => fileNameOf(writeId, state)));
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

function fileNameOf(writeId: string, state: LeaseState): string {
  return `${writeId}.${state}.json`;
}

/** Returns the names of all states, first state first. */
function fileNamesOf(writeId: string): string[] {
  return LEASE_STATES.map((state) => fileNameOf(writeId, state));
}

function agree(records: readonly object[], keys: readonly string[]): boolean {
  const values = records.map((record) => JSON.stringify(keys.map((key) => Reflect.get(record, key))));
  return new Set(values).size <= 1;
}

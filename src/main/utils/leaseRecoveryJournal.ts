/**
 * Keeps one small file for every state of a leased write, published before the remote step that needs it, so that a
 * write that a crash cut off can be finished or handed back later. Account leases and asset uploads each have a
 * journal of this kind with a record, a folder and codes of their own.
 */
import type { z } from 'zod';
import { createKeyedQueue } from '../../shared/async/keyedQueue.ts';
import { codedError, codeOf } from '../../shared/errors/codedError.ts';
import { readExact } from '../../shared/records/exactRecord.ts';
import { isUuid } from '../../shared/records/shapes.ts';
import { type LocalFileStorage, localFileStorageService } from '../services/storage/localFileStorageService.ts';
import { createDurableFiles } from './durableFiles.ts';

/** Lowest rank first. */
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
  entryUnsafe: string;
}

/** Exactly one of the two. */
export interface LeaseJournalPlace {
  baseDir?: string;
  userDataDir?: string;
  storage?: LocalFileStorage;
}

export interface LeaseJournalKind<Journaled extends LeaseRecord> {
  /** Below the user-data folder. */
  folderName: string;
  /** Exact for every state. */
  record: z.ZodType<Journaled>;
  /** Keys that all records of one write share. */
  identityKeys: readonly string[];
  /** Keys that all its records past "prepared" share. */
  grantKeys: readonly string[];
  codes: LeaseJournalCodes;
}

export interface LeaseRecoveryJournal<Journaled extends LeaseRecord> {
  /** These three answer the committed record, or the more advanced one that is there already. */
  createPrepared(record: Journaled): Promise<Journaled>;
  promoteAcquired(record: Journaled): Promise<Journaled>;
  markReleasing(record: Journaled): Promise<Journaled>;
  /** The most advanced record of every write, by write id. One bad file fails the whole list. */
  list(userId: string): Promise<Journaled[]>;
  /** False: there was nothing to remove. */
  remove(userId: string, writeId: string): Promise<boolean>;
}

/** Shared by all journals, since two of them may stand on one folder. */
const writes = createKeyedQueue();
/** Folders without staging files of an earlier run; those of this run are removed by whoever wrote them. */
const tidied = new Map<string, Promise<void>>();

export function createLeaseRecoveryJournal<Journaled extends LeaseRecord>(
  kind: LeaseJournalKind<Journaled>,
  { storage = localFileStorageService, ...place }: LeaseJournalPlace,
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

  /** A state file is never overwritten: what stands there must be what was to be written. */
  async function commit(record: Journaled): Promise<Journaled> {
    const path = statePath(record.userId, record.writeId, record.state);
    await files.publishOnce(path, `${JSON.stringify(record, null, 2)}\n`);
    const committed = await readState(path);
    if (!committed || !agree([committed, record], Object.keys(record))) throw codedError(codes.conflict);
    return committed;
  }

  /** The records of one write, most advanced first. */
  async function loadStates(userId: string, writeId: string, { create = false } = {}): Promise<Journaled[]> {
    if (!(await openUserFolder(userId, create))) return [];
    const records: Journaled[] = [];
    for (const state of LEASE_STATES) {
      const record = await readState(statePath(userId, writeId, state));
      if (record) records.unshift(record);
    }
    assertLineage(records);
    return records;
  }

  async function readState(path: string): Promise<Journaled | null> {
    try {
      const bytes = await files.read(path, { unsafe: codes.fileUnsafe });
      return bytes && check(JSON.parse(bytes.toString('utf8')));
    } catch (error) {
      const own = Object.values(codes).includes(codeOf(error) ?? '');
      throw own ? error : codedError(codes.corrupt, { cause: error });
    }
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
    // Readers skip what can't be removed, and a folder that can't be read now may well be later.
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
      const writeIds = new Set<string>();
      for (const name of await storage.readDir(userFolder(userId))) {
        if (name.startsWith('.')) continue;
        writeIds.add(writeIdOf(name) ?? refuse(codes.entryUnsafe));
      }
      const records: Journaled[] = [];
      for (const writeId of [...writeIds].sort()) records.push(...(await loadStates(userId, writeId)).slice(0, 1));
      return records;
    },

    async remove(userId: string, writeId: string) {
      return runExclusively(userId, writeId, async () => {
        const stored = await loadStates(userId, writeId);
        // The most advanced one last: a crash in between must not take the write back to an earlier state.
        for (const { state } of stored.toReversed()) await storage.removeFile(statePath(userId, writeId, state));
        return stored.length > 0;
      });
    },
  });
}

function resolveBase(
  { folderName, codes }: Pick<LeaseJournalKind<LeaseRecord>, 'folderName' | 'codes'>,
  { baseDir, userDataDir }: LeaseJournalPlace,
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

function refuse(code: string): never {
  throw codedError(code);
}

/**
 * Stores every unfinished publication of the first protocol: a small file for each state, which is written before the
 * next request, and the public form of the tour. The files contain no secrets.
 */
import { z } from 'zod';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { readExact } from '../../../../shared/records/exactRecord.ts';
import { sha256Hex, uuid } from '../../../../shared/records/shapes.ts';
import { MAX_CONFIG_BYTES } from '../../../../shared/vr/publishing/packageManifest.ts';
import {
  pageSlug,
  publishMonths,
  publishProjectId,
  viewerVersion,
  vrTeamSource,
} from '../../../../shared/vr/publishing/publishShapes.ts';
import { createDurableFiles } from '../../../utils/durableFiles.ts';
import { createWorkFolder, type EntryFormat, type WorkFolder } from '../../../utils/unfinishedWork.ts';
import { vrRootDir } from '../account/vrPaths.ts';
import { vrScopedLocalFileStorageService as storage } from '../account/vrScopedLocalFileStorageService.ts';
import { journalTime } from './journalTime.ts';
import { normalizeTeamSource } from './vrPublishTeamSource.ts';

export type VrPublishV2RecoveryRecord = z.output<typeof record>;
type State = (typeof STATES)[number];

const ROOT_NAME = 'vr-publish-v2-recovery';
/** In this order. */
const STATES = ['intent', 'prepared', 'finalizing'] as const;

const identity = { userId: uuid, idempotencyKey: uuid, projectId: publishProjectId };
const fields = {
  slug: pageSlug,
  months: publishMonths,
  operationId: uuid.nullable(),
  manifestFingerprint: sha256Hex.nullable(),
  finalizeRequestId: uuid.nullable(),
  claimId: uuid.nullable(),
  createdAt: journalTime,
};
const state = z.enum(STATES);
const record = z
  .discriminatedUnion('version', [
    z.strictObject({
      version: z.literal(2),
      viewerVersion,
      state,
      ...identity,
      teamSource: vrTeamSource.optional(),
      ...fields,
    }),
    // The format of earlier releases.
    z.strictObject({ version: z.literal(1), state, ...identity, ...fields }),
  ])
  .refine(({ state, operationId, manifestFingerprint, finalizeRequestId, claimId }) => {
    const isKnown = [operationId, manifestFingerprint].every((value) => (value !== null) === (state !== 'intent'));
    const isClaimed = [finalizeRequestId, claimId].every((value) => (value !== null) === (state === 'finalizing'));
    return isKnown && isClaimed && (claimId === null || claimId !== finalizeRequestId);
  });

const FOLDER_CODES = {
  userInvalid: 'vr_publish_recovery_user_invalid',
  pathInvalid: 'vr_publish_recovery_path_invalid',
  directoryUnsafe: 'vr_publish_recovery_directory_unsafe',
};
const FORMAT: EntryFormat<VrPublishV2RecoveryRecord> = {
  check: normalizeRecord,
  stringify: (entry) => `${JSON.stringify(entry)}\n`,
  codes: {
    unsafe: 'vr_publish_recovery_file_unsafe',
    corrupt: 'vr_publish_recovery_file_corrupt',
    conflict: 'vr_publish_recovery_lineage_conflict',
  },
};

export function createVrPublishV2RecoveryJournal() {
  const files = createDurableFiles(storage);

  /** The folder belongs to the account for which the code runs. */
  function folderOf(userId: string): WorkFolder {
    return createWorkFolder(userId, { baseDir: storage.join(vrRootDir(), ROOT_NAME), storage, codes: FOLDER_CODES });
  }

  async function load(userId: string, key: string): Promise<VrPublishV2RecoveryRecord | null> {
    const folder = folderOf(userId);
    if (!(await folder.open())) return null;
    const stored = [];
    for (const state of STATES) {
      const record = await folder.read(fileNameOf(key, state), FORMAT);
      if (record) stored.push(record);
    }
    assertCompatibleRecords(stored);
    return stored.at(-1) ?? null;
  }

  return Object.freeze({
    load,

    /**
     * Returns the stored record, which may be in a later state than the given one. An existing record is never
     * replaced.
     */
    async persist(offered: VrPublishV2RecoveryRecord): Promise<VrPublishV2RecoveryRecord> {
      const next = normalizeRecord(offered);
      const folder = folderOf(next.userId);
      await folder.open({ create: true });
      const current = await load(next.userId, next.idempotencyKey);
      if (current) assertCompatibleRecords([current, next]);
      const [reached, wanted] = [current ? rankOf(current) : -1, rankOf(next)];
      if (wanted > reached + 1) throw journalError('transition_invalid');
      if (current && reached > wanted) return current;
      return folder.writeOnce(fileNameOf(next.idempotencyKey, next.state), next, FORMAT);
    },

    /** Returns the unfinished publications, sorted by key. */
    async list(userId: string): Promise<VrPublishV2RecoveryRecord[]> {
      const folder = folderOf(userId);
      const records = [];
      for (const key of [...(await folder.list()).keys()].sort()) {
        const record = await folder.readOrSetAside(fileNamesOf(key), () => load(userId, key));
        if (record) records.push(record);
      }
      return records;
    },

    async storeSnapshot(userId: string, key: string, bytes: Uint8Array): Promise<void> {
      if (bytes.length < 1 || bytes.length > MAX_CONFIG_BYTES) throw journalError('snapshot_invalid');
      const folder = folderOf(userId);
      await folder.open({ create: true });
      const path = folder.pathOf(fileNameOf(key, 'config'));
      await files.publishOnce(path, bytes);
      if (!(await storage.readFile(path)).equals(bytes)) throw journalError('snapshot_conflict');
    },

    async readSnapshot(userId: string, key: string): Promise<Uint8Array> {
      const folder = folderOf(userId);
      const options = { unsafe: 'vr_publish_recovery_snapshot_invalid', maxBytes: MAX_CONFIG_BYTES };
      const bytes = (await folder.open()) && (await files.read(folder.pathOf(fileNameOf(key, 'config')), options));
      if (!bytes || bytes.length === 0) throw journalError('snapshot_invalid');
      return bytes;
    },

    remove: (userId: string, key: string) => folderOf(userId).remove(fileNamesOf(key)),
  });
}

function fileNameOf(key: string, kind: State | 'config'): string {
  return `${key}.${kind}.json`;
}

/** The tour is last, because a crash while removing the files must not leave a record without it. */
function fileNamesOf(key: string): string[] {
  return ([...STATES, 'config'] as const).map((kind) => fileNameOf(key, kind));
}

function normalizeRecord(value: unknown): VrPublishV2RecoveryRecord {
  const read = readExact(record, value, () => journalError('record_invalid'));
  normalizeTeamSource('teamSource' in read ? read.teamSource : undefined, read.projectId);
  return read;
}

/** Checks that all records belong to the same publication. */
function assertCompatibleRecords(records: readonly VrPublishV2RecoveryRecord[]): void {
  const identities = records.map((record) => {
    const { userId, idempotencyKey, projectId, slug, months, createdAt } = record;
    const source = 'teamSource' in record ? record.teamSource : null;
    return JSON.stringify([userId, idempotencyKey, projectId, slug, months, createdAt, source]);
  });
  const operations = records
    .filter(({ state }) => state !== 'intent')
    .map(({ operationId, manifestFingerprint }) => `${operationId} ${manifestFingerprint}`);
  const viewers = records.flatMap((record) => (record.version === 2 ? [record.viewerVersion] : []));
  if ([identities, operations, viewers].some((values) => new Set(values).size > 1)) {
    throw journalError('lineage_conflict');
  }
}

function rankOf({ state }: VrPublishV2RecoveryRecord): number {
  return STATES.indexOf(state);
}

function journalError(reason: string): Error {
  return codedError(`vr_publish_recovery_${reason}`);
}

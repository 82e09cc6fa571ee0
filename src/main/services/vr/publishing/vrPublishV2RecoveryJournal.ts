/**
 * Stores every unfinished publication of the first protocol: a small file for each state, which is written before the
 * next request, and the public form of the tour. The files contain no secrets.
 */
import { randomBytes } from 'node:crypto';
import { z } from 'zod';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { readExact } from '../../../../shared/records/exactRecord.ts';
import { isUuid, sha256Hex, uuid } from '../../../../shared/records/shapes.ts';
import { MAX_CONFIG_BYTES } from '../../../../shared/vr/publishing/packageManifest.ts';
import {
  pageSlug,
  publishMonths,
  publishProjectId,
  viewerVersion,
  vrTeamSource,
} from '../../../../shared/vr/publishing/publishShapes.ts';
import { readOrSetAside } from '../../../utils/damagedFiles.ts';
import { createDurableFiles } from '../../../utils/durableFiles.ts';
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
      ...{ version: z.literal(2), viewerVersion, state, ...identity },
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

export function createVrPublishV2RecoveryJournal() {
  const files = createDurableFiles(storage);

  /** Returns null if there is no folder yet. The folder belongs to the account for which the code runs. */
  async function userFolder(userId: string, { create = false } = {}): Promise<string | null> {
    if (!isUuid(userId)) throw journalError('user_invalid');
    const root = storage.join(vrRootDir(), ROOT_NAME);
    const folder = storage.join(root, userId);
    const options = { create, unsafe: 'vr_publish_recovery_directory_unsafe' };
    const exists = (await files.openFolder(root, options)) && (await files.openFolder(folder, options));
    return exists ? folder : null;
  }

  function pathOf(folder: string, key: string, kind: State | 'config'): string {
    if (!isUuid(key)) throw journalError('path_invalid');
    return storage.join(folder, `${key}.${kind}.json`);
  }

  async function readState(path: string): Promise<VrPublishV2RecoveryRecord | null> {
    try {
      const bytes = await files.read(path, { unsafe: 'vr_publish_recovery_file_unsafe' });
      return bytes && normalizeRecord(JSON.parse(bytes.toString('utf8')));
    } catch (cause) {
      const isOwn = /^vr_(publish_recovery|account)_/.test(codeOf(cause) ?? '');
      throw isOwn ? cause : journalError('file_corrupt', cause);
    }
  }

  async function writeOnce(path: string, data: string | Uint8Array): Promise<void> {
    await files.publishOnce(path, data, `${path}.${randomBytes(12).toString('hex')}.tmp`);
  }

  async function load(userId: string, key: string): Promise<VrPublishV2RecoveryRecord | null> {
    const folder = await userFolder(userId);
    if (!folder) return null;
    const stored = [];
    for (const state of STATES) {
      const record = await readState(pathOf(folder, key, state));
      if (record) stored.push(record);
    }
    assertCompatibleRecords(stored);
    return stored.at(-1) ?? null;
  }

  /** The tour is last, because a crash while removing the files must not leave a record without it. */
  function pathsOf(folder: string, key: string): string[] {
    return ([...STATES, 'config'] as const).map((kind) => pathOf(folder, key, kind));
  }

  return Object.freeze({
    load,

    /**
     * Returns the stored record, which may be in a later state than the given one. An existing record is never
     * replaced.
     */
    async persist(offered: VrPublishV2RecoveryRecord): Promise<VrPublishV2RecoveryRecord> {
      const next = normalizeRecord(offered);
      const folder = (await userFolder(next.userId, { create: true })) ?? '';
      const current = await load(next.userId, next.idempotencyKey);
      if (current) assertCompatibleRecords([current, next]);
      const [reached, wanted] = [current ? rankOf(current) : -1, rankOf(next)];
      if (wanted > reached + 1) throw journalError('transition_invalid');
      if (current && reached > wanted) return current;
      const path = pathOf(folder, next.idempotencyKey, next.state);
      await writeOnce(path, `${JSON.stringify(next)}\n`);
      const written = await readState(path);
      if (!written || JSON.stringify(written) !== JSON.stringify(next)) throw journalError('lineage_conflict');
      return written;
    },

    /** Returns the unfinished publications, sorted by key. */
    async list(userId: string): Promise<VrPublishV2RecoveryRecord[]> {
      const folder = await userFolder(userId);
      if (!folder) return [];
      const keys = new Set(
        (await storage.readDir(folder)).flatMap((name) => {
          const [, key, state] = /^([0-9a-f-]{36})\.(\w+)\.json$/.exec(name) ?? [];
          return isUuid(key) && STATES.includes(state as State) ? [key] : [];
        }),
      );
      const records = [];
      for (const key of [...keys].sort()) {
        const record = await readOrSetAside(pathsOf(folder, key), () => load(userId, key), storage);
        if (record) records.push(record);
      }
      return records;
    },

    async storeSnapshot(userId: string, key: string, bytes: Uint8Array): Promise<void> {
      if (bytes.length < 1 || bytes.length > MAX_CONFIG_BYTES) throw journalError('snapshot_invalid');
      const path = pathOf((await userFolder(userId, { create: true })) ?? '', key, 'config');
      await writeOnce(path, bytes);
      if (!(await storage.readFile(path)).equals(bytes)) throw journalError('snapshot_conflict');
    },

    async readSnapshot(userId: string, key: string): Promise<Uint8Array> {
      const folder = await userFolder(userId);
      const options = { unsafe: 'vr_publish_recovery_snapshot_invalid', maxBytes: MAX_CONFIG_BYTES };
      const bytes = folder === null ? null : await files.read(pathOf(folder, key, 'config'), options);
      if (!bytes?.length) throw journalError('snapshot_invalid');
      return bytes;
    },

    async remove(userId: string, key: string): Promise<void> {
      const folder = await userFolder(userId);
      for (const path of folder ? pathsOf(folder, key) : []) await storage.removeDir(path);
    },
  });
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

function journalError(reason: string, cause?: unknown): Error {
  return codedError(`vr_publish_recovery_${reason}`, { cause });
}

/**
 * Stores the unfinished publications of the incremental protocol, each in its own folder. A folder appears only when it
 * is complete, its files are never changed, and a single rename removes it. The records also name the files that must
 * not be deleted meanwhile.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { z } from 'zod';
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { readExact } from '../../../../shared/records/exactRecord.ts';
import { isUuid, releaseCapability, sha256Hex, uuid } from '../../../../shared/records/shapes.ts';
import {
  normalizeContentManifest,
  type VrPublishContentManifest,
} from '../../../../shared/vr/publishing/contentManifest.ts';
import {
  CONFIG_PATH,
  incrementalSlug,
  publishMonths,
  publishProjectId,
  viewerVersion,
  vrTeamSource,
} from '../../../../shared/vr/publishing/publishShapes.ts';
import { readOrSetAside } from '../../../utils/damagedFiles.ts';
import { createDurableFiles } from '../../../utils/durableFiles.ts';
import { serverNow } from '../../../utils/serverClock.ts';
import { createEntryFiles, type EntryFormat } from '../../../utils/unfinishedWork.ts';
import { vrRootDir } from '../account/vrPaths.ts';
import { vrScopedLocalFileStorageService as storage } from '../account/vrScopedLocalFileStorageService.ts';
import { journalTime } from './journalTime.ts';
import { sha256Of, type VrPublishContentPlan } from './vrPublishContentPlan.ts';
import { normalizeTeamSource } from './vrPublishTeamSource.ts';

export type IncrementalPublishRequestRecord = z.output<typeof requestRecord>;
export type IncrementalPublishLeaseRecord = z.output<typeof leaseRecord>;
export type IncrementalPublishCompletionRecord = z.output<typeof completionRecord>;
export type VrIncrementalPublishRecoveryJournal = ReturnType<typeof createVrIncrementalPublishRecoveryJournal>;

export interface IncrementalPublishJournalEntry {
  readonly record: IncrementalPublishRequestRecord;
  readonly manifest: VrPublishContentManifest;
  readonly configBuffer: Uint8Array;
  readonly assetIds: readonly string[];
}

interface RequestName {
  userId: string;
  clientRequestId: string;
}

export const ROOT_NAME = 'vr-publish-incremental-v3-recovery';
export const VERSION = 3;
const MAX_RECORD_BYTES = 16 * 1024;
const MAX_SNAPSHOT_BYTES = 1024 * 1024;
const MAX_PINNED_USERS = 32;
const MAX_PINNED_REQUESTS = 256;
/** Folders that a crash has left while they were being created or deleted. */
const TRANSIENT_NAME = /^([0-9a-f-]{36})\.[0-9a-f]{24}\.(staging|retired)$/;
const TRANSIENT_LIFE_MS = 24 * 60 * 60 * 1000;

const name = { userId: uuid, clientRequestId: uuid };
const requestRecord = z
  .strictObject({
    version: z.literal(VERSION),
    state: z.enum(['intent', 'prepared']),
    ...name,
    projectId: publishProjectId,
    teamSource: vrTeamSource.optional(),
    slug: incrementalSlug,
    months: publishMonths,
    viewerVersion,
    contentManifestFingerprint: sha256Hex,
    configFingerprint: sha256Hex,
    operationId: uuid.nullable(),
    resolvedMapFingerprint: sha256Hex.nullable(),
    createdAt: journalTime,
  })
  .refine(({ state, operationId, resolvedMapFingerprint }) =>
    [operationId, resolvedMapFingerprint].every((value) => (value !== null) === (state === 'prepared')),
  );
const leaseRecord = z.strictObject({ version: z.literal(1), ...name, releaseCapability, expiresAt: journalTime });
const completionRecord = z
  .strictObject({
    version: z.literal(1),
    ...name,
    operationId: uuid,
    verificationRequestId: uuid,
    finalizeRequestId: uuid,
    createdAt: journalTime,
  })
  .refine((ids) => new Set([ids.operationId, ids.verificationRequestId, ids.finalizeRequestId]).size === 3);

/** One of the files of a request. */
type RecordFile<Entry> = EntryFormat<Entry> & { name: string };

const INTENT = recordFile('intent.json', requestRecord, 'record_invalid');
const PREPARED = { ...INTENT, name: 'prepared.json' };
const LEASE = recordFile('lease.json', leaseRecord, 'lease_invalid');
const COMPLETION = recordFile('completion.json', completionRecord, 'completion_invalid');

/**
 * Runs all operations one after another, even those of several journals, so that a list never includes a partly deleted
 * request.
 */
const queue = createKeyedQueue();

export function createVrIncrementalPublishRecoveryJournal() {
  const files = createDurableFiles(storage);
  const entries = createEntryFiles(storage);
  const runQueued = <Result>(task: () => Promise<Result>) => queue.run('', task);
  const rootDir = () => storage.join(vrRootDir(), ROOT_NAME);

  async function openFolder(folder: string, create = false): Promise<boolean> {
    return files.openFolder(folder, { create, unsafe: 'vr_incremental_recovery_directory_unsafe' });
  }

  async function userFolder(userId: string, create = false): Promise<string | null> {
    if (!isUuid(userId)) throw journalError('path_invalid');
    const folder = storage.join(rootDir(), userId);
    return (await openFolder(rootDir(), create)) && (await openFolder(folder, create)) ? folder : null;
  }

  async function requestFolder({ userId, clientRequestId }: RequestName): Promise<string | null> {
    if (!isUuid(clientRequestId)) throw journalError('path_invalid');
    const parent = await userFolder(userId);
    const folder = parent && storage.join(parent, clientRequestId);
    return folder && (await openFolder(folder)) ? folder : null;
  }

  async function readRecord<Entry extends RequestName>(folder: string, file: RecordFile<Entry>): Promise<Entry | null> {
    const record = await entries.read(storage.join(folder, file.name), file);
    const [user, request] = folder.split(storage.sep).slice(-2);
    const isHere = !record || (record.userId === user && record.clientRequestId === request);
    if (!isHere) throw journalError('lineage_conflict');
    return record;
  }

  /** Never changes an existing record. */
  async function writeRecord<Entry>(folder: string, file: RecordFile<Entry>, record: Entry): Promise<Entry> {
    return entries.writeOnce(storage.join(folder, file.name), file.check(record), file);
  }

  async function readSnapshot(folder: string, file: string): Promise<Uint8Array> {
    const unsafe = 'vr_incremental_recovery_file_unsafe';
    const bytes = await files.read(storage.join(folder, file), { unsafe, maxBytes: MAX_SNAPSHOT_BYTES });
    if (!bytes) throw journalError('file_missing');
    return bytes;
  }

  async function load(request: RequestName): Promise<IncrementalPublishJournalEntry | null> {
    const folder = await requestFolder(request);
    if (!folder) return null;
    const intent = await readRecord(folder, INTENT);
    if (!intent) throw journalError('file_missing');
    const prepared = await readRecord(folder, PREPARED);
    if (intent.state !== 'intent' || (prepared && identityOf(prepared) !== identityOf(intent))) {
      throw journalError('lineage_conflict');
    }
    normalizeTeamSource(intent.teamSource, intent.projectId);
    const manifestBuffer = await readSnapshot(folder, 'content-manifest.json');
    const configBuffer = await readSnapshot(folder, 'config.json');
    return { record: prepared ?? intent, ...validateSnapshots(intent, manifestBuffer, configBuffer) };
  }

  async function requireEntry(request: RequestName) {
    const [folder, entry] = [await requestFolder(request), await load(request)];
    if (!folder || !entry) throw journalError('intent_missing');
    return { folder, record: entry.record };
  }

  async function list(userId: string): Promise<IncrementalPublishJournalEntry[]> {
    const folder = await userFolder(userId);
    if (!folder) return [];
    const entries = [];
    for (const clientRequestId of (await storage.readDir(folder)).filter(isUuid).sort()) {
      const path = storage.join(folder, clientRequestId);
      const entry = await readOrSetAside([path], () => load({ userId, clientRequestId }), storage);
      if (entry) entries.push(entry);
    }
    return entries;
  }

  /** Renames the folder, which removes the request from the journal. Deleting its files afterwards may fail. */
  async function retire(request: RequestName): Promise<void> {
    const folder = await requestFolder(request);
    if (!folder) return;
    const retired = `${folder}.${randomTag()}.retired`;
    await storage.rename(folder, retired);
    await files.flushFolder(storage.dirname(folder));
    await storage.removeDir(retired).catch(() => {}); // A later publication deletes it.
  }

  return Object.freeze({
    list: (userId: string) => runQueued(() => list(userId)),

    initialize: (
      request: Pick<IncrementalPublishRequestRecord, 'userId' | 'projectId' | 'teamSource' | 'slug' | 'months'>,
      plan: VrPublishContentPlan,
    ): Promise<IncrementalPublishRequestRecord> =>
      runQueued(async () => {
        const { userId, projectId, teamSource, slug, months } = request;
        const { manifest, manifestBuffer, configBuffer } = plan;
        const clientRequestId = randomUUID();
        const record: IncrementalPublishRequestRecord = {
          version: VERSION,
          state: 'intent',
          userId,
          clientRequestId,
          projectId,
          ...(teamSource && { teamSource }),
          slug,
          months,
          viewerVersion: manifest.viewerVersion,
          contentManifestFingerprint: plan.manifestFingerprint,
          configFingerprint: sha256Of(configBuffer),
          operationId: null,
          resolvedMapFingerprint: null,
          createdAt: new Date(serverNow()).toISOString(),
        };
        readExact(requestRecord, record, () => journalError('record_invalid'));
        validateSnapshots(record, manifestBuffer, configBuffer);
        const parent = (await userFolder(userId, true)) ?? '';
        await removeLeftovers(parent);
        const staging = storage.join(parent, `${clientRequestId}.${randomTag()}.staging`);
        try {
          await storage.makeDir(staging, { mode: 0o700 });
          await files.writeNew(storage.join(staging, 'content-manifest.json'), manifestBuffer);
          await files.writeNew(storage.join(staging, 'config.json'), configBuffer);
          await files.writeNew(storage.join(staging, 'intent.json'), `${JSON.stringify(record)}\n`);
          await files.flushFolder(staging);
          await storage.rename(staging, storage.join(parent, clientRequestId));
          await files.flushFolder(parent);
        } finally {
          await storage.removeDir(staging).catch(() => {}); // The folder no longer exists if everything succeeded.
        }
        return record;
      }),

    beginLease: (lease: Omit<IncrementalPublishLeaseRecord, 'version'>): Promise<IncrementalPublishLeaseRecord> =>
      runQueued(async () => {
        const { folder } = await requireEntry(lease);
        const { userId, clientRequestId, releaseCapability, expiresAt } = lease;
        return writeRecord(folder, LEASE, { version: 1, userId, clientRequestId, releaseCapability, expiresAt });
      }),

    loadLease: (request: RequestName): Promise<IncrementalPublishLeaseRecord | null> =>
      runQueued(async () => {
        const folder = await requestFolder(request);
        return folder === null ? null : readRecord(folder, LEASE);
      }),

    markPrepared: (
      request: RequestName & { operationId: string; resolvedMapFingerprint: string },
    ): Promise<IncrementalPublishRequestRecord> =>
      runQueued(async () => {
        const { folder, record } = await requireEntry(request);
        const { operationId, resolvedMapFingerprint } = request;
        return writeRecord(folder, PREPARED, { ...record, state: 'prepared', operationId, resolvedMapFingerprint });
      }),

    loadCompletion: (request: RequestName): Promise<IncrementalPublishCompletionRecord | null> =>
      runQueued(async () => {
        const folder = await requestFolder(request);
        return folder === null ? null : readRecord(folder, COMPLETION);
      }),

    /** Creates the ids of the final request once, so that the server recognizes a retry. */
    beginCompletion: (request: RequestName & { operationId: string }): Promise<IncrementalPublishCompletionRecord> =>
      runQueued(async () => {
        const { folder, record } = await requireEntry(request);
        const { userId, clientRequestId, operationId } = request;
        if (record.operationId !== operationId) throw journalError('lineage_conflict');
        const known = await readRecord(folder, COMPLETION);
        if (known) return known;
        return writeRecord(folder, COMPLETION, {
          version: 1,
          userId,
          clientRequestId,
          operationId,
          verificationRequestId: randomUUID(),
          finalizeRequestId: randomUUID(),
          createdAt: new Date().toISOString(),
        });
      }),

    /** For a request that is completed or abandoned. */
    retire: (request: RequestName) => runQueued(() => retire(request)),

    /**
     * Throws if a record can't be read at the moment, because the cleanup could otherwise delete files that a publication
     * still needs.
     */
    listPinnedAssetIds: (): Promise<readonly string[]> =>
      runQueued(async () => {
        if (!(await openFolder(rootDir()))) return [];
        const userIds = (await storage.readDir(rootDir())).filter(isUuid);
        const pinned = new Set<string>();
        let count = 0;
        for (const userId of userIds) {
          const entries = await list(userId);
          count += entries.length;
          for (const { assetIds } of entries) for (const assetId of assetIds) pinned.add(assetId);
        }
        if (userIds.length > MAX_PINNED_USERS || count > MAX_PINNED_REQUESTS)
          throw journalError('pin_capacity_exceeded');
        return [...pinned].sort();
      }),
  });
}

function recordFile<Entry>(name: string, schema: z.ZodType<Entry>, invalid: string): RecordFile<Entry> {
  return {
    name,
    check: (value) => readExact(schema, value, () => journalError(invalid)),
    stringify: (entry) => `${JSON.stringify(entry)}\n`,
    maxBytes: MAX_RECORD_BYTES,
    codes: {
      unsafe: 'vr_incremental_recovery_file_unsafe',
      corrupt: 'vr_incremental_recovery_file_corrupt',
      conflict: 'vr_incremental_recovery_lineage_conflict',
    },
  };
}

async function removeLeftovers(folder: string): Promise<void> {
  for (const name of (await storage.readDir(folder)).filter((name) => TRANSIENT_NAME.test(name))) {
    const path = storage.join(folder, name);
    const isOld = Date.now() - (await storage.lstat(path)).mtimeMs >= TRANSIENT_LIFE_MS;
    if (isOld) await storage.removeDir(path).catch(() => {}); // The next publication tries again.
  }
}

function validateSnapshots(
  { contentManifestFingerprint, configFingerprint, viewerVersion }: IncrementalPublishRequestRecord,
  manifestBuffer: Uint8Array,
  configBuffer: Uint8Array,
): Omit<IncrementalPublishJournalEntry, 'record'> {
  let manifest: VrPublishContentManifest;
  try {
    manifest = normalizeContentManifest(parseJson(manifestBuffer));
  } catch (cause) {
    throw journalError('manifest_invalid', cause);
  }
  const isManifest =
    sha256Of(manifestBuffer) === contentManifestFingerprint && manifest.viewerVersion === viewerVersion;
  if (!isManifest) throw journalError('manifest_invalid');
  const config = manifest.objects.find(({ logicalPath }) => logicalPath === CONFIG_PATH);
  const isConfig = config?.sha256 === configFingerprint && sha256Of(configBuffer) === configFingerprint;
  if (!isConfig) throw journalError('config_invalid');
  return { manifest, configBuffer, assetIds: manifest.objects.flatMap(({ assetId }) => assetId ?? []) };
}

function identityOf({ state, operationId, resolvedMapFingerprint, ...identity }: IncrementalPublishRequestRecord) {
  return JSON.stringify(identity);
}

function parseJson(bytes: Uint8Array): unknown {
  try {
    return JSON.parse(Buffer.from(bytes).toString('utf8'));
  } catch (cause) {
    throw journalError('file_corrupt', cause);
  }
}

function randomTag(): string {
  return randomBytes(12).toString('hex');
}

function journalError(reason: string, cause?: unknown): Error {
  const code = codeOf(cause);
  return codedError(`vr_incremental_recovery_${reason}`, { cause, ...(code && { reason: code }) });
}

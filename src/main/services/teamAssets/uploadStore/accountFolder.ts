/**
 * All uploads of one account. Every call of the store first reads the whole folder and repairs the effects of a crash.
 * Damaged uploads are set aside, so that the others continue. Files of other programs are ignored.
 */
import { randomUUID } from 'node:crypto';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { isUuid } from '../../../../shared/records/shapes.ts';
import { isDamage, setAsideDamaged } from '../../../utils/damagedFiles.ts';
import { createDurableFiles } from '../../../utils/durableFiles.ts';
import type { LocalFileStorage } from '../../storage/localFileStorageService.ts';
import { conflict, createOperationFolders } from './operationFolder.ts';
import {
  type NewOperation,
  newPreparedRecord,
  type TeamAssetUploadV2OperationRecord as OperationRecord,
  type OperationSource,
  type RecordChanges,
} from './operationRecord.ts';
import { createSafeFolders } from './safeFolders.ts';

/** The limits for one account. */
export interface StoreCaps {
  maxRecords: number;
  maxSources: number;
  maxTotalBytes: number;
}

/** What a call is going to add. */
export interface Addition {
  records: number;
  sources: number;
  bytes: number;
}

export interface AccountContent {
  records: Map<string, OperationRecord>;
  /** Operations that were written completely but not moved into place. */
  staged: Map<string, OperationRecord>;
  /** Images in folders that still have to be deleted. */
  residue: { sources: number; bytes: number };
}

type Kind = 'operation' | 'staging' | 'discardedStaging' | 'deleted';
interface Entry {
  name: string;
  kind: Kind;
  operationId: string;
  /** The UUID of a staging folder, or the record digest of a deleted operation. */
  detail: string;
}

export const NOTHING: Addition = { records: 0, sources: 0, bytes: 0 };
/**
 * Finalized uploads are kept only to answer a repeated acknowledgement. If they were kept as long as abandoned ones,
 * nobody could add more than 512 images in a week.
 */
const FINALIZED_TTL_MS = 60_000;
/** The images of deleted nodes that are kept in case a deletion is undone. */
const MAX_CANCELLED = 64;
const ID = '([0-9a-f-]{36})';
/** In the order in which they are read: leftovers are compared with their operation. */
const ENTRY_NAMES: readonly [Kind, RegExp][] = [
  ['operation', new RegExp(`^${ID}()$`)],
  ['staging', new RegExp(`^${ID}\\.staging-${ID}$`)],
  ['discardedStaging', new RegExp(`^\\.deleting-staging-${ID}-${ID}$`)],
  ['deleted', new RegExp(`^\\.deleting-${ID}-([0-9a-f]{64})$`)],
];

export type AccountFolder = ReturnType<ReturnType<typeof createAccountFolders>>;

export function createAccountFolders(
  storage: LocalFileStorage,
  { userDataDir, baseDir, caps, now }: { userDataDir: string; baseDir: string; caps: StoreCaps; now: () => Date },
) {
  const files = createDurableFiles(storage);
  const folders = createSafeFolders(storage, userDataDir);
  const operations = createOperationFolders(storage, folders);

  return (accountId: string) => {
    const account = storage.join(baseDir, accountId);
    const pathOf = (name: string) => storage.join(account, name);

    async function listEntries(): Promise<Entry[]> {
      const entries = (await folders.list(account)).flatMap((name) => parseEntry(name) ?? []);
      if (entries.length > 3 * caps.maxRecords) throw backpressure();
      const rank = ({ kind }: Entry) => ENTRY_NAMES.findIndex(([known]) => known === kind);
      return entries.sort((one, other) =>
        one.operationId === other.operationId ? rank(one) - rank(other) : one.operationId < other.operationId ? -1 : 1,
      );
    }

    /** With `repair`, interrupted writes and deletions are completed. Without it, nothing is changed. */
    async function read({ repair }: { repair: boolean }): Promise<AccountContent> {
      const content: AccountContent = { records: new Map(), staged: new Map(), residue: { sources: 0, bytes: 0 } };
      for (const entry of await listEntries()) {
        try {
          await readEntry(entry, content, repair);
        } catch (error) {
          if (!isDamage(error)) throw error;
          // Only this folder is damaged. A leftover must not take the sound upload with it.
          if (repair) await setAsideDamaged([pathOf(entry.name)], error, storage);
        }
      }
      return content;
    }

    async function readEntry(entry: Entry, content: AccountContent, repair: boolean): Promise<void> {
      const { name, kind, operationId, detail } = entry;
      const folder = pathOf(name);
      if (kind === 'operation') {
        const record = await operations.read(folder, operationId, { repair });
        if (record.accountId !== accountId) throw conflict();
        content.records.set(operationId, record);
      } else if (kind === 'deleted') {
        await operations.checkDeleted(folder, accountId, operationId, detail);
        if (repair) await folders.removeThrough(folder, name);
      } else {
        await readStaging(entry, content, repair);
      }
    }

    async function readStaging(
      { name, kind, operationId, detail }: Entry,
      { records, staged, residue }: AccountContent,
      repair: boolean,
    ): Promise<void> {
      const folder = pathOf(name);
      const record = records.get(operationId) ?? null;
      const sourceBytes = await operations.checkStaging(folder);
      const complete =
        kind === 'staging' && !record ? await operations.readStaging(folder, accountId, operationId) : null;
      if (!repair) {
        residue.sources += sourceBytes === null ? 0 : 1;
        residue.bytes += sourceBytes ?? 0;
        if (complete) staged.set(operationId, complete);
        return;
      }
      if (complete) {
        await storage.rename(folder, pathOf(operationId));
        await files.flushFolder(account);
        records.set(operationId, complete);
        return;
      }
      if (kind === 'staging' && record) await operations.requireCopyOf(folder, record);
      await folders.removeThrough(folder, `.deleting-staging-${operationId}-${detail}`);
    }

    async function requireRoom({ records, staged, residue }: AccountContent, added: Addition): Promise<void> {
      const total = {
        records: staged.size + added.records,
        sources: residue.sources + added.sources,
        bytes: residue.bytes + added.bytes,
      };
      for (const record of records.values()) {
        if (isExpired(record, now())) continue;
        total.records += 1;
        // Acknowledged uploads keep their image only for a retry, which counts itself. Counting both would refuse every
        // retry of a full queue, and deleted images would block new ones for a week.
        if (record.state !== 'renderer_acked') {
          total.sources += 1;
          total.bytes += record.sizeBytes;
        }
        const retryId = record.retryTransferState === 'reserved' ? record.retryOperationId : null;
        if (!retryId || records.has(retryId) || staged.has(retryId)) continue;
        // Reserve space for the copy of the image that the retry still has to write.
        total.records += 1;
        total.sources += 1;
        total.bytes += record.sizeBytes;
      }
      const { maxRecords, maxSources, maxTotalBytes } = caps;
      const fits = total.records <= maxRecords && total.sources <= maxSources && total.bytes <= maxTotalBytes;
      if (!fits) throw backpressure();
    }

    async function create(operation: Omit<NewOperation, 'finalizeRequestId' | 'accountId'>, source: OperationSource) {
      for (const folder of [baseDir, account]) await folders.open(folder, { create: true });
      const record = newPreparedRecord({ ...operation, accountId, finalizeRequestId: randomUUID() }, source, now());
      const staging = pathOf(`${operation.operationId}.staging-${randomUUID()}`);
      await operations.writeNew(staging, record, source);
      await storage.rename(staging, pathOf(operation.operationId));
      await files.flushFolder(account);
      return record;
    }

    const update = (record: OperationRecord, changes: RecordChanges) =>
      operations.update(pathOf(record.operationId), record, changes, now());
    const readSource = (record: OperationRecord) => operations.readSource(pathOf(record.operationId), record);
    const removeSource = (record: OperationRecord) => operations.removeSource(pathOf(record.operationId), record);

    async function deleteExpired({ records }: AccountContent): Promise<void> {
      const byAge = [...records.values()].sort(byAcknowledgement);
      const expired = byAge.filter((record) => isExpired(record, now()));
      const cancelled = byAge.filter((record) => isCancelled(record) && !expired.includes(record));
      for (const record of [...expired, ...cancelled.slice(0, -MAX_CANCELLED)]) {
        const { operationId, recordDigest } = record;
        await folders.removeThrough(pathOf(operationId), `.deleting-${operationId}-${recordDigest}`);
        records.delete(operationId);
      }
    }

    /**
     * Moves the image of a finished upload to a new operation. After an interruption, it continues where it stopped.
     */
    async function transferSource(
      prior: OperationRecord,
      {
        retry,
        expectedAuthorityKind = prior.expectedAuthorityKind,
      }: { retry?: OperationRecord | undefined; expectedAuthorityKind?: OperationRecord['expectedAuthorityKind'] },
    ): Promise<[retry: OperationRecord, prior: OperationRecord]> {
      const { operationId, retryOperationId, boardId, nodeId, geometry } = prior;
      const { mimeType, fileExt, sourceAssetId: assetId } = prior;
      const created =
        retry ??
        (await create(
          {
            operationId: retryOperationId ?? '',
            boardId,
            nodeId,
            geometry,
            expectedAuthorityKind,
            retryOf: { priorOperationId: operationId, priorAckDigest: prior.ackDigest ?? '' },
          },
          { bytes: await readSource(prior), assetId, mimeType, fileExt },
        ));
      const emptied = await update(prior, { retryTransferState: 'prepared' });
      await removeSource(emptied);
      return [created, emptied];
    }

    async function finishRetries({ records }: AccountContent, allowExternalEditor: boolean): Promise<void> {
      const reserved = [...records.values()].filter(
        ({ retryTransferState, expectedAuthorityKind }) =>
          retryTransferState === 'reserved' && (allowExternalEditor || expectedAuthorityKind === 'team_member'),
      );
      for (const prior of reserved) {
        const retry = records.get(prior.retryOperationId ?? '');
        if (retry && !isRetryOf(retry, prior)) {
          await setAsideDamaged([pathOf(prior.operationId)], retryCollision(), storage);
          records.delete(prior.operationId);
          continue;
        }
        for (const record of await transferSource(prior, { retry })) records.set(record.operationId, record);
      }
    }

    return {
      read,
      requireRoom,
      create,
      update,
      readSource,
      removeSource,
      transferSource,
      /** Prepares the folder for a call: repairs it and checks the limits. */
      async settle(added: Addition, allowExternalEditor: boolean): Promise<Map<string, OperationRecord>> {
        const content = await read({ repair: true });
        await deleteExpired(content);
        await requireRoom(content, added);
        await finishRetries(content, allowExternalEditor);
        await requireRoom(content, added);
        return content.records;
      },
    };
  };
}

/** Returns whether the operation was created as a retry of exactly this upload. */
export function isRetryOf(record: OperationRecord, prior: OperationRecord): boolean {
  const lineage = { priorOperationId: prior.operationId, priorAckDigest: prior.ackDigest };
  const isSameImage = record.sourceAssetId === prior.sourceAssetId;
  const isSameNode = record.boardId === prior.boardId && record.nodeId === prior.nodeId;
  return JSON.stringify(record.retryOf) === JSON.stringify(lineage) && isSameNode && isSameImage;
}

export function isExpired(record: OperationRecord, now: Date): boolean {
  const { state, retryTransferState, terminal, ackedAt, expiresAt } = record;
  const isDone = state === 'renderer_acked' && retryTransferState !== 'reserved';
  if (!isDone || ackedAt === null || expiresAt === null) return false;
  const isFinalized = terminal?.outcome === 'finalized';
  return (isFinalized ? Date.parse(ackedAt) + FINALIZED_TTL_MS : Date.parse(expiresAt)) <= now.getTime();
}

function isCancelled({ state, retryTransferState, terminal }: OperationRecord): boolean {
  return state === 'renderer_acked' && retryTransferState === 'none' && terminal?.reasonCode === 'cancelled';
}

export function retryCollision(): Error {
  return codedError('team_asset_upload_v2_store_retry_collision');
}

function backpressure(): Error {
  return codedError('team_asset_upload_v2_store_backpressure');
}

function byAcknowledgement(one: OperationRecord, other: OperationRecord): number {
  const key = ({ ackedAt, operationId }: OperationRecord) => `${ackedAt} ${operationId}`;
  return key(one) < key(other) ? -1 : 1;
}

/** Returns null for names that the store doesn't use. */
function parseEntry(name: string): Entry | null {
  for (const [kind, pattern] of ENTRY_NAMES) {
    const [, operationId, detail = ''] = pattern.exec(name) ?? [];
    if (!isUuid(operationId)) continue;
    if (kind === 'operation' || kind === 'deleted' || isUuid(detail)) return { name, kind, operationId, detail };
  }
  return null;
}

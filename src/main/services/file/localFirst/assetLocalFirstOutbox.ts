/**
 * Stores the uploads of images that a window already shows on a board, each in a small file, so that they continue
 * after the window or the program is closed. Files are never changed: every update writes a new revision and then
 * deletes the old one.
 */
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { type LocalFileStorage, localFileStorageService } from '../../storage/localFileStorageService.ts';
import {
  createOutboxFolder,
  hasUnreadable,
  isSame,
  type OutboxLocation,
  type OutboxScan,
} from './localFirstOutboxFolder.ts';
import {
  haveSameLineage,
  isFinished,
  isRemoved,
  type OutboxPatch,
  type AssetLocalFirstOutboxRecord as OutboxRecord,
  planAdoption,
  planRetry,
  planUpdate,
  type UploadIds,
} from './localFirstOutboxRecord.ts';

export const DEFAULT_MAX_ENTRIES = 128;

export interface OutboxOptions extends OutboxLocation {
  maxEntries?: number;
  now?: () => number;
  storage?: LocalFileStorage;
}

/** Shared by all instances of this process, because two may use the same folder. */
const operations = createKeyedQueue();

export type AssetLocalFirstOutbox = ReturnType<typeof createAssetLocalFirstOutbox>;

export function createAssetLocalFirstOutbox({
  maxEntries = DEFAULT_MAX_ENTRIES,
  now = Date.now,
  storage = localFileStorageService,
  ...place
}: OutboxOptions) {
  if (!Number.isSafeInteger(maxEntries) || maxEntries < 1) throw codedError('asset_local_first_outbox_cap_invalid');
  const folder = createOutboxFolder(storage, place, maxEntries);
  const { check, scan, publish } = folder;

  function runExclusively<Result>(userId: string, task: () => Promise<Result>): Promise<Result> {
    return operations.run(folder.keyOf(userId), task);
  }

  async function requireWritable(userId: string): Promise<OutboxScan> {
    const scanned = await scan(userId);
    requireRoom(scanned);
    return scanned;
  }

  /** Replaces the caller's revision. Throws if the stored one is different. */
  function replace(previous: OutboxRecord, next: OutboxRecord): Promise<OutboxRecord> {
    return runExclusively(previous.userId, async () => {
      const { records } = await requireWritable(previous.userId);
      const stored = records.find(({ operationId }) => operationId === previous.operationId);
      if (stored && isSame(stored, next)) return stored;
      if (stored?.revision !== previous.revision || !haveSameLineage(stored, previous)) throw revisionConflict();
      const published = await publish(next);
      await folder.deleteRevision(previous);
      return published;
    });
  }

  /**
   * Removes finished uploads when the limit is reached, so that only unfinished ones can block new images. A deleted
   * image only waits for the deletion of its stored object, which the server also does by itself. A stored one waits
   * for its board, which may never be opened again.
   */
  async function retireFinished({ records, entryCount }: OutboxScan): Promise<number> {
    const finished = records.filter(isFinished);
    const [removed, stored] = [finished.filter(isRemoved), finished.filter((record) => !isRemoved(record))];
    const retired = [...removed, ...stored].slice(0, Math.max(entryCount - maxEntries + 1, 0));
    for (const record of retired) await folder.removeOperation(record);
    return entryCount - retired.length;
  }

  return Object.freeze({
    /** Returns the stored record. Repeating the call changes nothing. */
    async create(given: unknown): Promise<OutboxRecord> {
      const record = check(given);
      if (record.revision !== 1 || record.state !== 'prepared') {
        throw codedError('asset_local_first_outbox_create_invalid');
      }
      return runExclusively(record.userId, async () => {
        await folder.createFor(record.userId);
        const scanned = await scan(record.userId);
        const stored = scanned.records.find(({ operationId }) => operationId === record.operationId);
        if (stored && !haveSameLineage(stored, record)) throw codedError('asset_local_first_outbox_conflict');
        if (stored) return stored;
        requireRoom(scanned);
        if ((await retireFinished(scanned)) >= maxEntries) throw backpressure();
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

    /** Returns false if no record was stored. */
    async remove(record: OutboxRecord): Promise<boolean> {
      return runExclusively(record.userId, async () => {
        const { records } = await requireWritable(record.userId);
        const stored = records.find(({ operationId }) => operationId === record.operationId);
        if (!stored) return false;
        if (stored.revision !== record.revision || !haveSameLineage(stored, record)) throw revisionConflict();
        return folder.removeOperation(record);
      });
    },

    async list(userId: string): Promise<OutboxScan> {
      return runExclusively(userId, () => scan(userId));
    },

    /**
     * Returns whether any account on this computer has an image with this asset id that is not uploaded yet or not
     * saved on its board. Also returns true while a record can't be read, because it may need the image.
     */
    async namesAsset(assetId: string): Promise<boolean> {
      for (const userId of await folder.accounts()) {
        const scanned = await runExclusively(userId, () => scan(userId));
        if (hasUnreadable(scanned) || scanned.records.some((record) => record.assetId === assetId)) return true;
      }
      return false;
    },

    inspectConfig: () => ({ baseDir: folder.baseDir, assetRoot: folder.assetRoot, maxEntries }),
  });
}

/** Damaged files never block other uploads, even if they can't be moved to the quarantine. */
function requireRoom({ issues }: OutboxScan): void {
  if (issues.some(({ code }) => code === 'physical_entry_backpressure')) throw backpressure();
}

function backpressure(): Error {
  return codedError('asset_local_first_outbox_backpressure');
}

function revisionConflict(): Error {
  return codedError('asset_local_first_outbox_revision_conflict');
}

/** Completes or abandons uploads that a crash, a quit or a lost answer has left in the journal. */
import { createPermits } from '../../../../../shared/async/permits.ts';
import { codedError, codeOf } from '../../../../../shared/errors/codedError.ts';
import type { WriteLeaseGrant } from '../../../account/accountWriteLeaseClient.ts';
import { isAlreadyReleased } from '../../../account/writeLeaseRemote.ts';
import { createUploadClock } from './assetUploadClock.ts';
import type { AssetUploadRemoteResult } from './assetUploadContract.ts';
import { acquiredUpload, isLeaseExpired } from './assetUploadRecords.ts';
import type { AcquiredUpload, AssetUploadRecoveryRecord, PreparedUpload } from './assetUploadRecoveryJournal.ts';
import { isRecordOf, type UploadRequest, type UploadScope } from './assetUploadRequest.ts';
import type { RunContext, UploadParts, UploadRun } from './assetUploadRun.ts';

export interface RecoveredUpload {
  readonly record: AssetUploadRecoveryRecord;
  readonly result: AssetUploadRemoteResult;
}

export interface JournaledUploads {
  records: AssetUploadRecoveryRecord[];
  /** Returns whether this process is running the record's upload. */
  isRunning(record: AssetUploadRecoveryRecord): boolean;
}

/** Limits how many uploads this process runs at the same time. */
export const uploadPermits = createPermits(5);

/** Keys of the assets and writes that are being processed, each with its user. */
const ACTIVE_UPLOADS = new Set<string>();

export function createUploadRecovery(parts: UploadParts, run: UploadRun) {
  async function list(scope: UploadScope): Promise<JournaledUploads> {
    // Copy this before reading the journal: an upload that ends in between is still active for this pass.
    const active = new Set(ACTIVE_UPLOADS);
    const records = await parts.journal.list(scope.userId).catch((error: unknown) => {
      parts.logger.warn('[asset_upload:write-lease] the recovery journal stops all uploads:', codeOf(error));
      throw error;
    });
    run.assertAccountCurrent(scope);
    return { records, isRunning: (record) => active.has(activeKey(record.userId, record.writeId)) };
  }

  /** Recovers the records that concern the request, or all records without one. The first error ends the pass. */
  async function recoverAll(
    { records, isRunning }: JournaledUploads,
    scope: UploadScope,
    request?: UploadRequest,
  ): Promise<RecoveredUpload[]> {
    const recovered: RecoveredUpload[] = [];
    for (const record of records) {
      if (isRunning(record) || (request && !concerns(request, record))) continue;
      const result = await recover(record, {
        scope,
        buffer: request?.buffer,
        onProgress: request?.recoveryIdentity && request.onProgress,
      });
      if (result) recovered.push(Object.freeze({ record, result }));
    }
    return recovered;
  }

  /** Returns null if only a lease had to be released. */
  function recover(
    record: AssetUploadRecoveryRecord,
    context: Omit<RunContext, 'clock'>,
  ): Promise<AssetUploadRemoteResult | null> {
    return withActiveUploads(async (hold) => {
      hold(record.userId, record.writeId);
      return uploadPermits.run(async () => {
        run.assertScopeCurrent(context.scope);
        return resume(record, { ...context, clock: createUploadClock(parts.nowMs) });
      });
    });
  }

  async function resume(
    record: AssetUploadRecoveryRecord,
    context: RunContext,
  ): Promise<AssetUploadRemoteResult | null> {
    if (record.state === 'releasing') {
      await run.release(record, record.releaseReason, context.scope);
      return null;
    }
    const acquired = record.state === 'acquired' ? record : await reacquire(record, context);
    if (!acquired) return null;
    if (!isLeaseExpired(acquired, parts.now())) return run.execute(acquired, context);
    await run.release(acquired, 'failed', context.scope);
    return null;
  }

  /** Returns null if the lease of this write was already closed. */
  async function reacquire(prepared: PreparedUpload, { scope, clock }: RunContext): Promise<AcquiredUpload | null> {
    clock.start('leaseSession');
    let grant: WriteLeaseGrant;
    try {
      grant = await run.acquireLease(prepared, scope);
    } catch (error) {
      if (!isAlreadyReleased(error)) throw error;
      await parts.journal.remove(prepared.userId, prepared.writeId);
      return null;
    }
    return promote(prepared, grant, scope);
  }

  async function promote(
    prepared: PreparedUpload,
    grant: WriteLeaseGrant,
    scope: UploadScope,
  ): Promise<AcquiredUpload> {
    const acquired = acquiredUpload(prepared, grant);
    await parts.journal.promoteAcquired(acquired);
    run.assertScopeCurrent(scope);
    return acquired;
  }

  return { list, recoverAll, recover, promote };
}

/** Marks the keys that the task passes to `hold` as active until the task has ended. */
export async function withActiveUploads<Result>(
  task: (hold: (userId: string, id: string) => void) => Promise<Result>,
): Promise<Result> {
  const held: string[] = [];
  try {
    return await task((userId, id) => {
      const key = activeKey(userId, id);
      if (ACTIVE_UPLOADS.has(key)) throw codedError('asset_upload_server_already_running');
      ACTIVE_UPLOADS.add(key);
      held.push(key);
    });
  } finally {
    for (const key of held) ACTIVE_UPLOADS.delete(key);
  }
}

/**
 * A normal upload continues all records of its asset. An upload with its own recovery ids continues only the record
 * with these ids.
 */
function concerns(request: UploadRequest, record: AssetUploadRecoveryRecord): boolean {
  if (!request.recoveryIdentity) return record.assetId === request.assetId;
  if (record.writeId !== request.recoveryIdentity.writeId) return false;
  if (!isRecordOf(record, request)) throw codedError('asset_upload_server_recovery_identity_conflict');
  return true;
}

function activeKey(userId: string, id: string): string {
  return `${userId}\0${id}`;
}

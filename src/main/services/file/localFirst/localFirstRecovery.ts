/**
 * Continues uploads from their stored records, after their window or the program was closed or the user has signed in
 * again. The first access to a record from another run takes it over.
 */

import type {
  AssetLocalFirstListResult,
  AssetLocalFirstStartResult,
  LocalFirstGeometry,
  LocalFirstOperation,
  LocalFirstRecord,
  LocalFirstTakeover,
} from '../../../../shared/channels/assetLocalFirst.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { BoardId } from '../../../../shared/ids.ts';
import { isUuid } from '../../../../shared/records/shapes.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import type { AssetLocalFirstOutbox } from './assetLocalFirstOutbox.ts';
import {
  isRemoved,
  isUnfinished,
  LOCAL_FILE_UNAVAILABLE,
  type OutboxPatch,
  type AssetLocalFirstOutboxRecord as OutboxRecord,
} from './localFirstOutboxRecord.ts';
import { newUploadIds, type RemoteStep, type RemoteStepParts, succeed } from './localFirstRemoteStep.ts';
import {
  type AssetLocalFirstRoute,
  isSameRoute,
  type LocalFirstTransfers,
  type Transfer,
} from './localFirstTransfers.ts';

/**
 * The scope is the sign-in under which the request was made. It is compared with the current one
 * before and after waiting.
 */
export interface RecoveryRequest extends LocalFirstOperation {
  expectedAccountScope: AccountScope;
}

export type TakeoverRequest = RecoveryRequest & LocalFirstTakeover;

export interface RecoveryParts extends Pick<RemoteStepParts, 'loadPreparedBuffer' | 'accounts' | 'randomUUID'> {
  outbox: AssetLocalFirstOutbox;
  transfers: LocalFirstTransfers;
  remote: RemoteStep;
  processInstanceId: string;
}

/**
 * This error code has two effects: a retry keeps the old ids, and a removal leaves a tombstone
 * instead of deleting the record at once.
 */
const UNCERTAIN = 'asset_local_first_remote_uncertain';

/**
 * The stored record is the source of truth, and a transfer is its live counterpart in memory.
 * Changes go through the queue of their operation, which reads the record again, stores the next
 * revision and then updates the transfer. Uploads and cleanups are launched only after the queued
 * change has ended.
 */
export function createLocalFirstRecovery(parts: RecoveryParts) {
  const { outbox, transfers, remote, accounts } = parts;
  /** Failed uploads that were continued in the background. A retry by the window joins them. */
  const continued = new Set<string>();

  // Only lists: records of earlier runs or sign-ins are not taken over here. Removed uploads
  // appear under maintenance instead of records.
  async function listRecoverable(request: {
    expectedUserId: string;
    expectedAccountScope: AccountScope;
    boardId: BoardId;
    withElsewhere?: boolean;
  }): Promise<AssetLocalFirstListResult> {
    const { expectedUserId, expectedAccountScope: scope, boardId } = request;
    if (!expectedUserId || !boardId || !isOwnScope(scope, expectedUserId)) throw accountChanged();
    const { records, issues } = await outbox.list(expectedUserId);
    // The user may have signed out or switched accounts while the list was read, and the records
    // must not reach the next session.
    if (!isOwnScope(scope, expectedUserId)) throw accountChanged();
    const ofBoard = records.filter((record) => record.boardId === boardId);
    // Uploads of other boards that have no result yet, failed ones included. They are added only
    // on request.
    const isElsewhere = (record: OutboxRecord) => record.boardId !== boardId && !record.terminal && !isRemoved(record);
    return {
      records: ofBoard.flatMap((record) => (isRemoved(record) ? [] : [listedRecord(record)])),
      ...(request.withElsewhere && { elsewhere: records.filter(isElsewhere).map(nameOf) }),
      maintenance: ofBoard.flatMap(({ state, transferId, operationId }) =>
        state === 'tombstoned' || state === 'cleanup_pending' ? [{ state, boardId, transferId, operationId }] : [],
      ),
      issues: issues.map((issue) => ({
        code: issue.code,
        ...('count' in issue && { count: issue.count }),
        ...('operationId' in issue && { operationId: issue.operationId }),
        quarantined: issue.quarantined,
      })),
    };
  }

  /** Returns the stored record, after assigning it to this run and this sign-in. */
  async function currentRecord(request: RecoveryRequest): Promise<OutboxRecord> {
    const { operationId, transferId, boardId, expectedUserId, expectedAccountScope: scope } = request;
    if (!isUuid(operationId) || !transferId || !boardId) throw notFound();
    const { records } = await outbox.list(expectedUserId);
    // Both ids must match. A known operation with another transfer id counts as not found.
    const record = records.find((entry) => entry.operationId === operationId && entry.transferId === transferId);
    if (!record) throw notFound();
    if (record.boardId !== boardId) throw accountChanged();
    return adopt(record, scope);
  }

  // A record belongs to one run of the program and one sign-in. If it was stored with generation 3
  // and the user has signed in again as generation 4, it is adopted even within the same run.
  async function adopt(record: OutboxRecord, scope: AccountScope): Promise<OutboxRecord> {
    if (!isOwnScope(scope, record.userId)) throw accountChanged();
    const owner = { originProcessInstanceId: parts.processInstanceId, accountGeneration: scope.generation };
    const isOwn =
      record.originProcessInstanceId === owner.originProcessInstanceId &&
      record.accountGeneration === owner.accountGeneration;
    const adopted = isOwn ? record : await outbox.adopt(record, owner);
    // Checked again, because the sign-in can end during the write. The record may then already be
    // adopted, but the caller doesn't get it.
    if (!isOwnScope(scope, record.userId)) throw accountChanged();
    return adopted;
  }

  /** Changes the record after all changes that are already queued. A running transfer continues with the new record. */
  function change<Result>(request: RecoveryRequest, apply: (record: OutboxRecord) => Promise<Result>): Promise<Result> {
    // The record is read inside the queue. If it were read before, a change queued earlier could
    // make it outdated, and the next revision would be planned from old data.
    return transfers.runQueued(request.operationId, async () => {
      const record = await currentRecord(request);
      keep(record);
      return apply(record);
    });
  }

  function keep(record: OutboxRecord): OutboxRecord {
    const transfer = transfers.get(record.operationId);
    // Without this, a running transfer would go on with the previous revision.
    if (transfer) transfer.record = record;
    return record;
  }

  async function update(record: OutboxRecord, patch: OutboxPatch): Promise<OutboxRecord> {
    // Stores first and updates the transfer second. If storing fails, the transfer keeps the
    // record that is really on the disk.
    return keep(await outbox.update(record, patch));
  }

  /** Connects a running transfer to the new route, or creates a transfer from the record if none is running. */
  function transferFor(record: OutboxRecord, scope: AccountScope, route: AssetLocalFirstRoute | null): Transfer {
    const { operationId, transferId } = record;
    const live = transfers.get(operationId);
    const transfer: Transfer = live ?? { ...EMPTY_TRANSFER, operationId, transferId, scope, route };
    // Must be read before the result is reset below. A success stays marked as delivered only for
    // the same route; if window A was told and window B now resumes, the mark is cleared.
    const isSuccessTold = transfer.isDelivered && transfer.result?.status === 'succeeded';
    transfer.isDelivered = isSuccessTold && isSameRoute(transfer.route, route);
    Object.assign(transfer, { scope, route, record, isRemoved: isRemoved(record), result: null });
    // The status follows the stored state, not the earlier status of the transfer: everything but
    // a failed record counts as uploading here, even with a terminal result.
    transfer.status = record.state === 'failed' ? 'failed_unacked' : 'uploading';
    succeed(transfer, { isRecovered: true });
    // A live transfer is changed in place, so code that already holds it sees the new route and
    // record. Only a new one has to be added.
    return live ?? transfers.add(transfer);
  }

  /** Continues the upload unless it is already running. A failed upload waits for a retry. */
  async function goOn(transfer: Transfer): Promise<void> {
    // A step means that work is already running, and a second launch would duplicate it.
    if (transfer.step || transfer.status === 'failed_unacked') return;
    // With a terminal result the image is already uploaded, and only the settlement is left.
    if (transfer.record?.terminal) await remote.launchTerminalSettlement(transfer);
    else await remote.launchUpload(transfer);
  }

  async function resume(request: TakeoverRequest, route: AssetLocalFirstRoute): Promise<AssetLocalFirstStartResult> {
    const { withoutBytes = false, expectedAccountScope: scope } = request;
    const { transfer, answer } = await change(request, async (record) => {
      // The file is read even if the window doesn't want the bytes, because this is how a missing
      // file is noticed before the upload goes on. It is skipped only if the image is already
      // uploaded and no bytes are wanted.
      const bytes = record.terminal && withoutBytes ? undefined : await readPicture(record);
      return {
        transfer: transferFor(record, scope, route),
        answer: recoveryAnswer(record, withoutBytes ? undefined : bytes),
      };
    });
    // Outside the queue, so that launching doesn't hold up other changes to this operation.
    await goOn(transfer);
    return answer;
  }

  /**
   * Returns undefined if the local file is missing but the image is already uploaded. Otherwise a missing file means
   * that the upload has finally failed.
   */
  async function readPicture(record: OutboxRecord): Promise<Uint8Array | undefined> {
    try {
      return await parts.loadPreparedBuffer(record);
    } catch (error) {
      if (record.terminal) return undefined;
      // Only these two states may change to failed. A record that has already failed keeps its
      // first error code, on which the choice of ids in a retry depends.
      if (record.state === 'prepared' || record.state === 'uploading') {
        // With this code, isUnfinished returns false for the failed record, so continueUpload
        // leaves it alone.
        await update(record, { state: 'failed', errorCode: LOCAL_FILE_UNAVAILABLE });
      }
      throw error;
    }
  }

  async function retry(request: TakeoverRequest, route: AssetLocalFirstRoute): Promise<AssetLocalFirstStartResult> {
    const retried = await change(request, async (record) => {
      // The window may still show an error that background work has overtaken. If the upload has a
      // result with a pending release, or was continued in the background, null leads to a resume.
      // In other cases there is nothing to retry.
      if (record.state !== 'failed') {
        const isOpen = record.terminal !== null && record.serverReleaseState === 'pending';
        if (isOpen || continued.has(record.operationId)) return null;
        throw codedError('asset_local_first_retry_invalid');
      }
      // Loaded before the reset. If the file can't be read, the record stays failed and keeps its
      // error code.
      const bytes = await parts.loadPreparedBuffer(record);
      const reset = await resetFailed(record);
      // Leaves promotionState out of the answer. The window gets the other fields as in a resume.
      const { promotionState: _none, ...answer } = recoveryAnswer(reset, request.withoutBytes ? undefined : bytes);
      return { transfer: transferFor(reset, request.expectedAccountScope, route), answer };
    });
    // Runs as a separate queued change, which reads the record again.
    if (!retried) return resume(request, route);
    await goOn(retried.transfer);
    return retried.answer;
  }

  /**
   * After an uncertain error, the upload keeps its ids, so that the same lease and requests are used. After any other
   * error, it starts with new ids.
   */
  async function resetFailed(record: OutboxRecord): Promise<OutboxRecord> {
    // In planRetry, null leads to the state uploading and keeps the admission, while new ids lead
    // back to prepared without one.
    const newIds = record.errorCode === UNCERTAIN ? null : newUploadIds(parts.randomUUID);
    return keep(await outbox.resetFailedForRetry(record, newIds));
  }

  async function updateGeometry(request: RecoveryRequest & { geometry: LocalFirstGeometry }) {
    // Returns the geometry from the stored record. In planUpdate, a different geometry is refused
    // once the promotion state is no longer none.
    const { geometry } = await change(request, (record) => update(record, { geometry: request.geometry }));
    return { ok: true as const, geometry };
  }

  // Can be repeated: the first call stores a revision with the intent, and a second one finds it
  // and stores nothing. A committed promotion can't go back to an intent.
  async function markPromotionIntent(request: RecoveryRequest) {
    await change(request, async (record) => {
      if (record.state !== 'succeeded_unacked' || record.promotionState === 'committed') {
        throw codedError('asset_local_first_promotion_invalid');
      }
      if (record.promotionState === 'none') await update(record, { promotionState: 'intent' });
    });
    return { ok: true as const, promotionState: 'intent' as const };
  }

  // An upload that has not begun, or has failed with a certain error, is deleted at once. Others
  // first get a stored tombstone, so that the removal survives a crash and can be continued.
  async function tombstone(request: RecoveryRequest) {
    const removal = await change(request, async (record) => {
      if (record.state === 'cleanup_pending') return { ok: true, duplicate: true } as const;
      const transfer = transfers.get(record.operationId);
      // Set before the first write, so that a running step can already see the removal while the
      // record is being stored.
      if (transfer) transfer.isRemoved = true;
      // After an uncertain error the server may know the upload, so its record is still needed for
      // the cleanup.
      if (record.state === 'prepared' || (record.state === 'failed' && record.errorCode !== UNCERTAIN)) {
        await outbox.remove(record);
        if (transfer) transfers.forget(transfer);
        return { ok: true, duplicate: false, removed: true } as const;
      }
      // A repeated removal stores no new revision, but goes on to finish the cleanup.
      if (record.state !== 'tombstoned') await update(record, { state: 'tombstoned' });
      return null;
    });
    if (removal) return removal;
    await finishRemoval(request);
    return { ok: true, duplicate: false } as const;
  }

  /** A running upload cleans up when it ends. One of an earlier run is cleaned up in the background. */
  async function finishRemoval(request: RecoveryRequest): Promise<void> {
    const live = transfers.get(request.operationId);
    // Three cases: a live transfer with a result is cleaned up here, one that is still running
    // without a result is left to its own step, and otherwise a background removal is launched.
    if (live?.record?.terminal) {
      await live.step;
      // An empty task that waits until the changes queued before it are done.
      await transfers.runQueued(live.operationId, () => {});
      // The transfer may have been forgotten during the waits. It is dropped even if the cleanup
      // fails, and that error still reaches the caller.
      if (transfers.isLive(live)) await remote.cleanUp(live).finally(() => transfers.forget(live));
    } else if (!live?.step) {
      // The route is null, because no window expects a result from a removed upload.
      const transfer = await change(request, async (record) => transferFor(record, request.expectedAccountScope, null));
      // Not awaited, so the window gets its answer before the cleanup has ended.
      void remote.launchRemoval(transfer);
    }
  }

  /**
   * Continues an upload in the background if no window does. Returns null if there is nothing to do. The result stays
   * in the record until the board is opened; a window that still shows an error is notified of the success.
   */
  async function continueUpload(
    { operationId, userId }: Pick<OutboxRecord, 'operationId' | 'userId'>,
    scope: AccountScope,
  ): Promise<OutboxRecord | null> {
    const transfer = await transfers.runQueued(operationId, async () => {
      const live = transfers.get(operationId);
      const { records } = await outbox.list(userId);
      const stored = records.find((record) => record.operationId === operationId);
      // Checked inside the queue, so that a window that has just started or resumed this upload is
      // noticed. Its step, or the status preparing, means that the upload is in other hands.
      if (!stored || !isUnfinished(stored) || live?.step || live?.status === 'preparing') return null;
      const record = keep(await adopt(stored, scope));
      // Noted before the reset. Afterwards the record is no longer failed, and a retry by the
      // window would be rejected without this entry.
      continued.add(operationId);
      // Keeps the route of a live transfer, so that its window can still be told. Without one, the
      // upload runs with no route.
      return transferFor(record.state === 'failed' ? await resetFailed(record) : record, scope, live?.route ?? null);
    });
    if (!transfer) return null;
    await goOn(transfer);
    await transfer.step;
    // Read after the step has ended, so it includes the changes that the step has passed to the
    // transfer.
    return transfer.record;
  }

  // The user must match and the sign-in must still be the current one. A scope from an earlier
  // sign-in of the same user fails the second test.
  function isOwnScope(scope: AccountScope, userId: string): boolean {
    return scope.userId === userId && accounts.isAccountScopeCurrent(scope);
  }

  return {
    listRecoverable,
    resume,
    retry,
    updateGeometry,
    markPromotionIntent,
    tombstone,
    continueUpload,
  };
}

/**
 * Spread into each new transfer, so no transfer shares this object.
 */
const EMPTY_TRANSFER = {
  status: 'uploading' as const,
  record: null,
  result: null,
  isDelivered: false,
  isRemoved: false,
  step: null,
  cleanup: null,
};

/**
 * Nothing is prepared again during a recovery, so the time is 0. The keys bytes and terminal are
 * absent, not undefined, if there is no value.
 */
function recoveryAnswer(record: OutboxRecord, bytes: Uint8Array | undefined): AssetLocalFirstStartResult {
  const { operationId, transferId, assetId, mimeType, terminal, promotionState } = record;
  return {
    operationId,
    transferId,
    assetId,
    mimeType,
    timingsMs: { localPrepare: 0 },
    recovered: true,
    promotionState,
    ...(bytes && { bytes }),
    ...(terminal && { terminal }),
  };
}

function nameOf({ boardId, transferId, operationId, assetId, state, errorCode }: OutboxRecord) {
  // The cast holds because the filter in listRecoverable has already dropped removed records.
  return { boardId, transferId, operationId, assetId, state: state as LocalFirstRecord['state'], errorCode };
}

/**
 * Copies chosen fields only, so that the local path, the user id and the request ids don't reach
 * the window. Removed records must be filtered out before, as the state is cast.
 */
function listedRecord(record: OutboxRecord): LocalFirstRecord {
  const { version, boardId, nodeId, transferId, operationId, assetId, mimeType, geometry, terminal } = record;
  const { serverReleaseState, promotionState, errorCode } = record;
  return {
    version,
    state: record.state as LocalFirstRecord['state'],
    boardId,
    nodeId,
    transferId,
    operationId,
    assetId,
    mimeType,
    geometry,
    terminal,
    serverReleaseState,
    promotionState,
    errorCode,
  };
}

function accountChanged(): Error {
  return codedError('asset_local_first_account_changed');
}

function notFound(): Error {
  return codedError('asset_local_first_operation_not_found');
}

/** Uploads images that their boards already show, and reports the results to the windows. */
import { createPermits } from '../../../../shared/async/permits.ts';
import type {
  AssetLocalFirstResult,
  LocalFirstErrorCode,
  LocalFirstTimings,
} from '../../../../shared/channels/assetLocalFirst.ts';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import type { AuthSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import type { uploadAssetThroughServer } from '../assets/upload/assetServerUpload.ts';
import type {
  AssetUploadFailure,
  AssetUploadProgress,
  AssetUploadRemoteResult,
} from '../assets/upload/assetUploadContract.ts';
import type { AssetLocalFirstOutbox } from './assetLocalFirstOutbox.ts';
import { type AssetLocalFirstOutboxRecord, LOCAL_FILE_UNAVAILABLE, type UploadIds } from './localFirstOutboxRecord.ts';
import { createLocalFirstSettlement, type SettlementParts, uploadOf } from './localFirstSettlement.ts';
import { recordOf, type Transfer } from './localFirstTransfers.ts';

/**
 * These parts also carry everything the settlement needs, because createRemoteStep hands the whole
 * object on to createLocalFirstSettlement.
 */
export interface RemoteStepParts extends SettlementParts {
  outbox: Pick<AssetLocalFirstOutbox, 'resetFailedForRetry'>;
  uploadRemote: typeof uploadAssetThroughServer;
  /**
   * Returns the stored bytes after comparing them with the record. Throws `LOCAL_FILE_UNAVAILABLE` if they are missing
   * or different.
   */
  loadPreparedBuffer: (record: AssetLocalFirstOutboxRecord) => Promise<Uint8Array>;
  accounts: Pick<AuthSessionProvider, 'isAccountScopeCurrent'>;
  randomUUID: () => string;
}

/**
 * Uploads, removals and late settlements share these slots, so a long removal can hold up an
 * upload.
 */
export const REMOTE_CONCURRENCY_LIMIT = 5;
/**
 * Used for results without a measured upload: failures and successes restored from the record.
 */
const NO_TIMINGS: LocalFirstTimings = { queueAdmission: 0, executeRelease: 0, leaseSession: 0, r2Put: 0, finalize: 0 };
const ACCOUNT_CHANGED_CODES = ['asset_write_account_changed', 'asset_upload_server_account_changed'];
/**
 * The lease with these ids has ended before the image was uploaded, so the upload can start again with new ids. This
 * happens when an upload continues after a crash or standby with only a second left of its lease.
 */
const LEASE_ENDED_CODES = [
  'asset_upload_server_recovery_completed_without_result',
  'asset_upload_server_lease_expired',
  'account_write_lease_expired',
  'account_write_lease_already_released',
];

export type RemoteStep = ReturnType<typeof createRemoteStep>;

export function createRemoteStep(parts: RemoteStepParts) {
  const { transfers, accounts } = parts;
  const { settleRelease, cleanUp, finishRemoved } = createLocalFirstSettlement(parts);
  const permits = createPermits(REMOTE_CONCURRENCY_LIMIT);

  /** Resolves when the step has begun or ended, or immediately if all slots are in use. */
  async function launch(transfer: Transfer, step: (begun: () => void) => Promise<void>): Promise<void> {
    // Read before run, which may itself take a slot. With 5 steps active, 5 < 5 is false, so
    // launch returns without waiting for begun.
    const { active, limit } = permits.inspect();
    const { promise: begun, resolve } = Promise.withResolvers<void>();
    // The stored promise ends in a catch, which is why transfer.step never rejects and can be
    // awaited without a handler.
    transfer.step = permits
      .run(() => step(resolve))
      .catch((error: unknown) => {
        console.warn('[asset:local-first] remote step ended:', codeOf(error) ?? error, transfer.operationId);
      })
      .finally(() => {
        // Must come before forgetUnwatched, which keeps every transfer whose step is still set.
        transfer.step = null;
        transfers.forgetUnwatched(transfer);
        // Frees launch when a step ends without calling begun, as when assertCurrent throws. After
        // an earlier call it has no effect.
        resolve();
      });
    if (active < limit) await begun;
  }

  // Runs one upload from the stored record to the reported result. Since the transfer can be
  // removed, forgotten or lose its account during any await, those conditions are checked again
  // after the long waits.
  async function upload(transfer: Transfer, begun: () => void): Promise<void> {
    // The empty task only waits for record changes that were queued earlier, so the checks below
    // see their outcome.
    await transfers.runQueued(transfer.operationId, () => {});
    if (!transfers.isLive(transfer)) return;
    if (transfer.isRemoved) return finishRemoved(transfer);
    try {
      assertCurrent(transfer);
      // An upload that continues from an earlier run may already be in 'uploading' and needs no
      // write here.
      if (recordOf(transfer).state === 'prepared') await transfers.write(transfer, () => ({ state: 'uploading' }));
      transfer.status = 'uploading';
      // Called only after the state is stored, so a caller that waits in launch continues with a
      // record that says 'uploading'.
      begun();
      const remote = await send(transfer);
      if (!transfers.isLive(transfer)) return;
      // Usually noteProgress has already stored the result. This covers an upload that returns
      // without having reported its terminal phase.
      if (!recordOf(transfer).terminal) await recordTerminal(transfer, remote);
      // Must follow recordTerminal, which sets the release to 'pending'. A normal return of the
      // upload counts as a closed lease, so no settlement request is needed.
      await transfers.write(transfer, () => ({ serverReleaseState: 'settled' }));
      succeed(transfer, { timingsMs: remote.timingsMs });
    } catch (error) {
      if (!transfers.isLive(transfer)) return;
      // False means that a settlement failure has already gone to the window, so nothing more is
      // delivered here.
      if (!(await settleFailure(transfer, error))) return;
    }
    if (transfer.isRemoved) await finishRemoved(transfer);
    else if (transfer.status === 'succeeded_unacked' && !isCurrent(transfer)) {
      // The success stays in the record, but a window that has not yet received it is told that
      // the account changed.
      reportSettlementFailure(transfer, 'asset_local_first_account_changed');
    } else transfers.deliver(transfer);
  }

  async function send(transfer: Transfer): Promise<AssetUploadRemoteResult> {
    const buffer = await parts.loadPreparedBuffer(recordOf(transfer));
    // A function rather than a fixed request, because uploadOf has to read the record again:
    // beginAnew replaces the upload ids between the two attempts.
    const attempt = () =>
      parts.uploadRemote({
        ...uploadOf(transfer),
        buffer,
        onProgress: (progress) => noteProgress(transfer, progress),
      });
    try {
      return await attempt();
    } catch (error) {
      // Only an ended lease earns a second attempt, and a removed image is not started again. An
      // error from the second attempt goes straight to the caller.
      if (!LEASE_ENDED_CODES.includes(codeOf(error) ?? '') || transfer.isRemoved) throw error;
      await beginAnew(transfer);
      return attempt();
    }
  }

  // Takes the record through 'failed', the reset with new ids, and back to 'uploading'. Each stage
  // is awaited, so the second attempt cannot start with the old ids.
  async function beginAnew(transfer: Transfer): Promise<void> {
    await transfers.write(transfer, () => ({ state: 'failed', errorCode: 'asset_local_first_remote_failed' }));
    // The reset yields a whole record instead of a patch, so write cannot be used. It still runs
    // in the record's queue, so that the next change starts from the record it returns.
    await transfers.runQueued(transfer.operationId, async () => {
      transfer.record = await parts.outbox.resetFailedForRetry(recordOf(transfer), newUploadIds(parts.randomUUID));
    });
    await transfers.write(transfer, () => ({ state: 'uploading' }));
  }

  /** Persists the progress before the next step. The upload waits for this, and an error stops it. */
  async function noteProgress(transfer: Transfer, progress: AssetUploadProgress): Promise<void> {
    if (progress.phase === 'terminal') {
      await recordTerminal(transfer, progress.result);
      // The result is already stored at this point. What follows for a removed image or a changed
      // account is decided in upload, once the request has returned.
      if (transfer.isRemoved || !isCurrent(transfer)) return;
      // The window hears of the success before the lease is closed. If the request fails after
      // this, settleFailure finds the terminal result and only settles the release.
      succeed(transfer, { timingsMs: progress.result.timingsMs });
      transfers.deliver(transfer);
      return;
    }
    const { existingAsset, uploadId, assetObjectId } = progress;
    // The object id is kept only for an asset that existed before: existingAsset true with id 'a'
    // stores 'a', while false stores null.
    const admission = { existingAsset, uploadId, assetObjectId: existingAsset ? assetObjectId : null };
    const known = recordOf(transfer).admission;
    // Once the record names an existing asset, a repeated admission must match it exactly. The
    // text comparison also depends on the order of the keys.
    if (known?.existingAsset && JSON.stringify(known) !== JSON.stringify(admission)) {
      throw codedError('asset_local_first_admission_conflict');
    }
    // The first admission is kept when another arrives, because recordTerminal later uses it to
    // decide whether this upload created the object.
    await transfers.write(transfer, (record) => ({
      state: transfer.isRemoved ? 'tombstoned' : 'uploading',
      admission: record.admission ?? admission,
    }));
  }

  // Stores the success and decides whether the object may later be deleted. Without an admission,
  // existingAsset is undefined, undefined === false is false, and the object counts as not created
  // here, so cleanUp keeps it.
  async function recordTerminal(transfer: Transfer, remote: AssetUploadRemoteResult): Promise<void> {
    const { assetObjectId, assetObject } = remote;
    await transfers.write(transfer, ({ assetId, admission }) => {
      const isExact = assetObject.id === assetObjectId && assetObject.asset_id === assetId;
      const createdRemoteAsset = admission?.existingAsset === false && isExact;
      // 'cleanup_pending' marks an object that still has to be deleted; 'tombstoned' marks a
      // removed image with no object of its own to delete.
      const removedState = createdRemoteAsset ? 'cleanup_pending' : 'tombstoned';
      return {
        terminal: { status: 'succeeded', assetId, assetObjectId, createdRemoteAsset },
        serverReleaseState: 'pending',
        state: transfer.isRemoved ? removedState : 'succeeded_unacked',
      };
    });
  }

  /** Returns false if the result was already reported. */
  async function settleFailure(transfer: Transfer, error: unknown): Promise<boolean> {
    console.warn('[asset:local-first] upload failed:', codeOf(error) ?? error, transfer.operationId);
    // Without a terminal result the upload itself failed. With one, the image is stored and only
    // its lease remains to be closed.
    if (!recordOf(transfer).terminal) {
      const errorCode = errorCodeOf(error);
      transfer.status = 'failed_unacked';
      transfer.result = { ...namesOf(transfer), status: 'failed', errorCode, timingsMs: NO_TIMINGS };
      // This is a new result, so deliver has to be able to send it.
      transfer.isDelivered = false;
      const state = transfer.isRemoved ? 'tombstoned' : 'failed';
      // The record keeps the more exact reason, while the window gets the general code in
      // errorCode.
      const reason = codeOf(error) === LOCAL_FILE_UNAVAILABLE ? LOCAL_FILE_UNAVAILABLE : errorCode;
      await transfers
        .write(transfer, () => ({ state, errorCode: reason }))
        // Notify the window of the failure even if it can't be saved. The record keeps its last state.
        .catch((failure: unknown) => console.warn('[asset:local-first] failure not recorded:', codeOf(failure)));
      return true;
    }
    // Reached when noteProgress stored the result but returned before succeed, for example because
    // the account had changed.
    if (transfer.status !== 'succeeded_unacked') succeed(transfer, { isRecovered: true });
    return settleOrReport(transfer);
  }

  async function settleOrReport(transfer: Transfer): Promise<boolean> {
    try {
      await settleRelease(transfer);
      return true;
    } catch {
      reportSettlementFailure(transfer, 'asset_local_first_remote_uncertain');
      return false;
    }
  }

  function reportSettlementFailure(transfer: Transfer, errorCode: LocalFirstErrorCode): void {
    // A window that already has the success gets no failure after it.
    if (transfer.isDelivered) return;
    transfer.status = 'settlement_failed';
    transfer.result = { ...namesOf(transfer), status: 'failed', errorCode, timingsMs: NO_TIMINGS };
    transfers.deliver(transfer);
    // Reset this, because the success must still be sent once everything is released.
    transfer.isDelivered = false;
  }

  function isCurrent({ scope }: Transfer): boolean {
    return accounts.isAccountScopeCurrent(scope);
  }

  // Runs inside the step, because the account can change while the upload waits for a slot.
  function assertCurrent(transfer: Transfer): void {
    if (!isCurrent(transfer)) throw codedError('asset_upload_server_account_changed');
  }

  return {
    isCurrent,
    settleRelease,
    cleanUp,
    inspect: permits.inspect,
    launchUpload: (transfer: Transfer) => launch(transfer, (begun) => upload(transfer, begun)),
    // finishRemoved gets no begun callback, so with a free slot launch waits until the whole
    // removal has ended.
    launchRemoval: (transfer: Transfer) => launch(transfer, () => finishRemoved(transfer)),

    /** For an upload that had already ended: sends the result to its new route after everything is released. */
    launchTerminalSettlement: (transfer: Transfer) =>
      launch(transfer, async () => {
        if (transfer.isRemoved) return finishRemoved(transfer);
        if (!isCurrent(transfer)) return reportSettlementFailure(transfer, 'asset_local_first_account_changed');
        // The success is created only after the release, so a failed settlement cannot be followed
        // by a success in the same step.
        if (!(await settleOrReport(transfer))) return;
        succeed(transfer, { isRecovered: true });
        transfers.deliver(transfer);
      }),
  };
}

/**
 * All three ids change together, since uploadOf sends them as one recovery identity.
 */
export function newUploadIds(randomUUID: () => string): UploadIds {
  return { writeId: randomUUID(), beginRequestId: randomUUID(), finalizeRequestId: randomUUID() };
}

/** Creates the success result from the record. A result that was already sent is not sent again. */
export function succeed(
  transfer: Transfer,
  { timingsMs = NO_TIMINGS, isRecovered = false }: { timingsMs?: LocalFirstTimings; isRecovered?: boolean },
): void {
  const { terminal, promotionState } = recordOf(transfer);
  if (!terminal) return;
  const { assetObjectId, createdRemoteAsset } = terminal;
  // Copies the five known fields by name, so additional ones from the upload do not reach the
  // window.
  const { queueAdmission, executeRelease, leaseSession, r2Put, finalize } = timingsMs;
  transfer.status = 'succeeded_unacked';
  transfer.result = {
    ...namesOf(transfer),
    status: 'succeeded',
    assetObjectId,
    createdRemoteAsset,
    timingsMs: { queueAdmission, executeRelease, leaseSession, r2Put, finalize },
    ...(isRecovered && { recovered: true, promotionState }),
  };
}

function namesOf(transfer: Transfer): Pick<AssetLocalFirstResult, 'operationId' | 'transferId' | 'assetId'> {
  const { operationId, transferId, assetId } = recordOf(transfer);
  return { operationId, transferId, assetId };
}

/**
 * Uncertainty is tested first: an account-changed error that also has mutationUncertain set gives
 * 'asset_local_first_remote_uncertain'. A thrown null or undefined counts as a plain remote
 * failure.
 */
function errorCodeOf(error: unknown): LocalFirstErrorCode {
  const { mutationUncertain, retryWithSameRequestId } = (error ?? {}) as Partial<AssetUploadFailure>;
  if (mutationUncertain || retryWithSameRequestId) return 'asset_local_first_remote_uncertain';
  if (ACCOUNT_CHANGED_CODES.includes(codeOf(error) ?? '')) return 'asset_local_first_account_changed';
  return 'asset_local_first_remote_failed';
}

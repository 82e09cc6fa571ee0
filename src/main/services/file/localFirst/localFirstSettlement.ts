/** Releases what an upload has left open on the server, and deletes the objects of removed images. */
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import {
  resolveCreatedRemoteAssetExact,
  type scheduleCreatedAssetCleanupOrThrow,
} from '../assets/save/createdAssetCleanup.ts';
import type { settleAssetUploadThroughServer } from '../assets/upload/assetServerUpload.ts';
import { type LocalFirstTransfers, recordOf, type Transfer } from './localFirstTransfers.ts';

export interface SettlementParts {
  transfers: LocalFirstTransfers;
  settleRemote: typeof settleAssetUploadThroughServer;
  /** Resolves only if the deletion of exactly this object is scheduled. */
  scheduleCleanup: typeof scheduleCreatedAssetCleanupOrThrow;
}

const SETTLEMENT_ATTEMPTS = 3;
const CLEANUP_UNCONFIRMED = 'asset_local_first_cleanup_unconfirmed';

export function createLocalFirstSettlement({ transfers, settleRemote, scheduleCleanup }: SettlementParts) {
  /** Releases the write lease of a finished upload if it is still open. */
  async function settleRelease(transfer: Transfer): Promise<void> {
    const { terminal, serverReleaseState } = recordOf(transfer);
    if (!terminal || serverReleaseState === 'settled') return;
    const { result } = await settleOnServer(transfer);
    const isSame =
      !result || (result.assetObjectId === terminal.assetObjectId && result.assetObject.asset_id === terminal.assetId);
    if (!isSame) throw codedError('asset_local_first_terminal_settlement_conflict');
    await transfers.write(transfer, () => ({ serverReleaseState: 'settled' }));
  }

  async function settleOnServer(transfer: Transfer, attempt = 1): ReturnType<typeof settleRemote> {
    try {
      return await settleRemote({ ...uploadOf(transfer), sizeBytes: recordOf(transfer).sizeBytes });
    } catch (error) {
      if (attempt === SETTLEMENT_ATTEMPTS) throw error;
      return settleOnServer(transfer, attempt + 1);
    }
  }

  /** Cleans up everything that a removed image has left on the server. */
  async function finishRemoved(transfer: Transfer): Promise<void> {
    try {
      if (recordOf(transfer).terminal) await cleanUp(transfer);
      else await finishUnknown(transfer);
    } catch (error) {
      // The server deletes unused objects by itself, so continue if the request was not confirmed.
      if (codeOf(error) !== CLEANUP_UNCONFIRMED) throw error;
    } finally {
      transfers.forget(transfer);
    }
  }

  /** The state of the upload is unknown, so complete it first: the answer says whether it has created an object. */
  async function finishUnknown(transfer: Transfer): Promise<void> {
    const { result: remote } = await settleOnServer(transfer);
    const { userId, assetId } = recordOf(transfer);
    const exactAsset = resolveCreatedRemoteAssetExact({ remote, assetId });
    await transfers.removeRecord(transfer);
    if (exactAsset) await scheduleCleanup({ userId, exactAsset, expectedAccountScope: transfer.scope });
  }

  /**
   * Returns true if the object was created by this upload and its deletion is scheduled. An object that existed before
   * is kept.
   */
  async function cleanUp(transfer: Transfer): Promise<boolean> {
    if (!recordOf(transfer).terminal?.createdRemoteAsset) {
      await settleRelease(transfer);
      await transfers.removeRecord(transfer);
      return false;
    }
    transfer.cleanup ??= deleteCreatedObject(transfer).finally(() => {
      transfer.cleanup = null;
    });
    return transfer.cleanup;
  }

  async function deleteCreatedObject(transfer: Transfer): Promise<true> {
    await settleRelease(transfer);
    const { userId, assetId, terminal, state } = recordOf(transfer);
    if (state !== 'cleanup_pending') await transfers.write(transfer, () => ({ state: 'cleanup_pending' }));
    const exactAsset = terminal && { assetId, assetObjectId: terminal.assetObjectId };
    await scheduleCleanup({ userId, exactAsset, expectedAccountScope: transfer.scope });
    await transfers.removeRecord(transfer);
    return true;
  }

  return { settleRelease, cleanUp, finishRemoved };
}

export function uploadOf(transfer: Transfer) {
  const { userId, assetId, fileExt, mimeType, writeId, beginRequestId, finalizeRequestId } = recordOf(transfer);
  return {
    userId,
    hash: assetId,
    ext: fileExt,
    mimeType,
    expectedAccountScope: transfer.scope,
    recoveryIdentity: { writeId, beginRequestId, finalizeRequestId },
  };
}

/** What an upload leaves open on the server, and what of a removed picture has to go there. */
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
  /** Resolves only when exactly this object is scheduled. */
  scheduleCleanup: typeof scheduleCreatedAssetCleanupOrThrow;
}

const SETTLEMENT_ATTEMPTS = 3;
const CLEANUP_UNCONFIRMED = 'asset_local_first_cleanup_unconfirmed';

export function createLocalFirstSettlement({ transfers, settleRemote, scheduleCleanup }: SettlementParts) {
  /** Hands the write lease of a finished upload back, if that is still open. */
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

  /** Whatever a removed picture has left on the server. */
  async function finishRemoved(transfer: Transfer): Promise<void> {
    try {
      if (recordOf(transfer).terminal) await cleanUp(transfer);
      else await finishUnknown(transfer);
    } catch (error) {
      // The server collects unused objects by itself; the record says that this one was asked for.
      if (codeOf(error) !== CLEANUP_UNCONFIRMED) throw error;
    } finally {
      transfers.forget(transfer);
    }
  }

  /** Nobody knows how far the upload came: the server says it when the upload is brought to its end. */
  async function finishUnknown(transfer: Transfer): Promise<void> {
    const { result: remote } = await settleOnServer(transfer);
    const { userId, assetId } = recordOf(transfer);
    const exactAsset = resolveCreatedRemoteAssetExact({ remote, assetId });
    await transfers.removeRecord(transfer);
    if (exactAsset) await scheduleCleanup({ userId, exactAsset, expectedAccountScope: transfer.scope });
  }

  /** True when the deletion of a created object was scheduled; an object that was only found stays. */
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

/** Performs one read from the object store. The account's own images are saved for the next time. */
import { knownExtensionOf } from '../../../../../shared/assets/assetMimeUtils.ts';
import { codeOf, messageOf } from '../../../../../shared/errors/codedError.ts';
import type { AccountScope, AuthSessionProvider } from '../../../../supabase/auth/authSessionProvider.ts';
import type { AssetCacheEvent } from '../../../../utils/r2SessionMeter.ts';
import { localFileStorageService as files } from '../../../storage/localFileStorageService.ts';
import { ensureAssetDir, STORED_EXTENSIONS } from '../assetFolder.ts';
import { saveAssetOwner } from '../assetOwners.ts';
import { writeLocalAsset } from './assetCacheWrite.ts';
import { statusOfMissing } from './assetReadAuthorizationService.ts';
import type { AssetBytes, AssetReadFailure, AssetReadPresignClient } from './assetReadPresignClient.ts';
import { type AssetCacheRepairResult, repairResult } from './assetRepairResult.ts';

/**
 * One read as the caller asks for it. The scope is the account for which the read was started, and
 * it is compared with the current account again after the download.
 */
export interface RemoteReadRequest {
  assetId: string;
  scope: AccountScope;
  /**
   * Null reads as the account's own asset. With a board id, the bytes are returned but not written
   * to the local folder.
   */
  sharedBoardId: string | null;
  /** The existing local file. */
  localPath: string | null;
  /**
   * Called with the start, then with one outcome. A successful read through a board counts only
   * the start.
   */
  count: (event: AssetCacheEvent) => void;
}

/**
 * The report and the data travel separately: `result` describes what happened, while `remote`
 * holds the bytes.
 */
export interface AssetCacheResolution {
  result: AssetCacheRepairResult;
  /** The local file to use if the read failed. */
  localPath: string | null;
  /**
   * Set once the bytes have arrived and the account is unchanged, so it can be present even if
   * `result.ok` is false, as after a failed local write.
   */
  remote?: { buffer: Uint8Array; contentType: string | null; ext: string | null };
}

export interface RemoteReadServices {
  client: Pick<AssetReadPresignClient, 'readAsset'>;
  accounts: Pick<AuthSessionProvider, 'isAccountScopeCurrent'>;
}

const SERVER_AUTHORIZED = Object.freeze({ checked: true, row: null, reason: 'server_authorized' } as const);
const ACCOUNT_CHANGED = { reason: 'auth_account_changed', error: 'auth_account_changed' };

export async function readRemoteAsset(
  request: RemoteReadRequest,
  { client, accounts }: RemoteReadServices,
): Promise<AssetCacheResolution> {
  const { assetId, scope, sharedBoardId, localPath, count } = request;
  count('remote_read_start');
  // A rejected call becomes an ordinary failure, so both kinds take the same path below.
  const read = await client
    .readAsset({ assetId, expectedAccountScope: scope, sharedBoardId })
    .catch((error: unknown): AssetReadFailure => ({ ok: false, error: codeOf(error) ?? 'asset_read_presign_threw' }));
  // The fields build up in steps: `asked`, then `received`, then the outcome. Later spreads win,
  // so `localExists` describes the state before the read until a successful write overrides it.
  const asked = { assetId, localExists: localPath !== null, assetObject: SERVER_AUTHORIZED };
  if (!read.ok) {
    const status = statusOfMissing(read);
    count(status === 'remote_unavailable' ? status : 'remote_missing');
    return { result: repairResult(status, { ...asked, error: read.error }), localPath };
  }

  const received = { ...asked, remoteExists: true };
  // The user may have switched accounts during the download. The bytes are then dropped before
  // anything is written under the new account.
  if (!accounts.isAccountScopeCurrent(scope)) {
    count('remote_unavailable');
    return { result: repairResult('remote_unavailable', { ...received, ...ACCOUNT_CHANGED }), localPath };
  }
  const ext = STORED_EXTENSIONS.includes(read.fileExt) ? read.fileExt : knownExtensionOf(read.contentType);
  const remote = { buffer: read.buffer, contentType: read.contentType, ext };
  if (sharedBoardId !== null) {
    const reason = 'shared_remote_authorized';
    return { result: repairResult('shared_remote_authorized', { ...received, reason }), localPath: null, remote };
  }

  try {
    // The check is passed as a function so that it can be evaluated again during the write, not
    // just before it.
    const file = await keepLocally(read, request, () => accounts.isAccountScopeCurrent(scope));
    count('repaired_from_remote');
    // With an existing local file, the status is still `repaired_from_remote`, but `repaired` is
    // false. The reason holds just the file name, without its folder.
    const repair = { localExists: true, repaired: localPath === null, reason: files.basename(file) };
    return { result: repairResult('repaired_from_remote', { ...received, ...repair }), localPath: file, remote };
  } catch (error) {
    // The account changed during the write, so neither the bytes nor a path are returned.
    if (codeOf(error) === 'auth_account_changed') {
      count('remote_unavailable');
      return { result: repairResult('remote_unavailable', { ...received, ...ACCOUNT_CHANGED }), localPath: null };
    }
    // The image is still returned. Log the message only here, because it may contain a local path.
    console.warn('[asset-repair] the asset could not be kept:', messageOf(error));
    count('cache_write_failed');
    const failure = {
      reason: 'remote_available_local_cache_write_failed',
      error: codeOf(error) ?? 'asset_cache_write_failed',
    };
    return { result: repairResult('cache_write_failed', { ...received, ...failure }), localPath, remote };
  }
}

/**
 * The owner is recorded after the file is written, so a failed write leaves no new record. If
 * recording fails, the caller reports `cache_write_failed` although the file was written.
 */
async function keepLocally(
  read: AssetBytes,
  { assetId, scope }: RemoteReadRequest,
  isAccountCurrent: () => boolean,
): Promise<string> {
  const { buffer, contentAddressed, fileExt: ext } = read;
  const dir = await ensureAssetDir();
  const file = await writeLocalAsset({ dir, assetId, ext, buffer, contentAddressed, isAccountCurrent });
  await saveAssetOwner(scope.userId, assetId);
  return file;
}

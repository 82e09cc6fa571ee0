import { codedError } from '../../../../../shared/errors/codedError.ts';
import { sha256Of } from '../../../../utils/contentHash.ts';
import { durableFiles } from '../../../../utils/durableFiles.ts';
import { localFileStorageService as files } from '../../../storage/localFileStorageService.ts';

export interface AssetCacheWrite {
  dir: string;
  assetId: string;
  ext: string;
  buffer: Uint8Array;
  /** True if the asset id is the SHA-256 of the bytes. */
  contentAddressed: boolean;
  isAccountCurrent: () => boolean;
}

/** Saves bytes from the object store in the asset folder, and returns the path of the file. */
export async function writeLocalAsset(write: AssetCacheWrite): Promise<string> {
  const { dir, assetId, ext, buffer, isAccountCurrent } = write;
  // Check the content first, because a wrong file would be shown permanently to all accounts on this computer.
  if (write.contentAddressed && (await sha256Of(buffer)) !== assetId) throw codedError('asset_cache_checksum_mismatch');
  const file = files.join(dir, `${assetId}.${ext}`);
  const wasThere = (await durableFiles.statusOf(file)) !== null;
  if (!isAccountCurrent()) throw codedError('auth_account_changed');
  await durableFiles.replace(file, buffer);
  if (isAccountCurrent()) return file;
  // The account has changed during the download. A file that already existed may belong to another account, so keep it.
  if (!wasThere) await files.removeFile(file);
  throw codedError('auth_account_changed');
}

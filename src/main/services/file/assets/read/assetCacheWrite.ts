import { codedError } from '../../../../../shared/errors/codedError.ts';
import { sha256Of } from '../../../../utils/contentHash.ts';
import { durableFiles } from '../../../../utils/durableFiles.ts';
import { localFileStorageService as files } from '../../../storage/localFileStorageService.ts';

export interface AssetCacheWrite {
  dir: string;
  assetId: string;
  ext: string;
  buffer: Uint8Array;
  /** Whether the bytes have to be what the id says. */
  contentAddressed: boolean;
  isAccountCurrent: () => boolean;
}

/** Keeps bytes that came from the object store in the asset folder. Returns the file. */
export async function writeLocalAsset(write: AssetCacheWrite): Promise<string> {
  const { dir, assetId, ext, buffer, isAccountCurrent } = write;
  // The file would be served for good, to every account of this computer.
  if (write.contentAddressed && (await sha256Of(buffer)) !== assetId) throw codedError('asset_cache_checksum_mismatch');
  const file = files.join(dir, `${assetId}.${ext}`);
  const wasThere = (await durableFiles.statusOf(file)) !== null;
  if (!isAccountCurrent()) throw codedError('auth_account_changed');
  await durableFiles.replace(file, buffer);
  if (isAccountCurrent()) return file;
  // Fetched for an account that has left; what stood here before is somebody else's, too.
  if (!wasThere) await files.removeFile(file);
  throw codedError('auth_account_changed');
}

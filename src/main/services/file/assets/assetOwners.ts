/**
 * All accounts on this computer share the asset folder. This module records which accounts may use a file, because
 * knowing an id must not be enough to open another account's image. An account may use the files that it has saved here
 * or received from the server.
 */
import { uuid } from '../../../../shared/records/shapes.ts';
import { authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import { durableFiles } from '../../../utils/durableFiles.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { ensureAssetDir, findAssetFile } from './assetFolder.ts';

/**
 * This folder is next to the asset folder. It contains a folder for each account, with an empty file for each asset.
 */
const OWNERS_FOLDER = 'owners';
const UNSAFE = 'asset_owners_folder_unsafe';

/** Call this before the asset is made available to anyone. */
export async function saveAssetOwner(userId: string | null, assetId: string): Promise<void> {
  const mark = await markOf(userId, assetId);
  if (!mark || (await files.exists(mark))) return;
  await durableFiles.openFolder(files.dirname(mark), { create: true, unsafe: UNSAFE });
  await durableFiles.publishOnce(mark, '');
}

export async function isAssetOwner(userId: string | null, assetId: string): Promise<boolean> {
  const mark = await markOf(userId, assetId);
  return mark !== null && files.exists(mark);
}

/** Returns the asset's file, or null if it is not here or the signed-in account may not use it. */
export async function findOwnAssetFile(assetId: string | null | undefined): Promise<string | null> {
  const file = await findAssetFile(await ensureAssetDir(), assetId);
  const { userId } = authSessionProvider.captureAccountScope();
  return file && (await isAssetOwner(userId, assetId ?? '')) ? file : null;
}

async function markOf(userId: string | null, assetId: string): Promise<string | null> {
  const account = uuid.safeParse(userId).data;
  const parent = files.dirname(await ensureAssetDir());
  return account ? files.join(parent, OWNERS_FOLDER, account, encodeURIComponent(assetId)) : null;
}

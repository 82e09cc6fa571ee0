/**
 * All accounts of this computer share the asset folder. This remembers which of them may use a file, because an id alone
 * must not open the picture of another account: those that saved it here, and those to which the server gave it.
 */
import { uuid } from '../../../../shared/records/shapes.ts';
import { authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import { durableFiles } from '../../../utils/durableFiles.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { ensureAssetDir, findAssetFile } from './assetFolder.ts';

/** Beside the asset folder. It holds a folder for each account, with an empty file for each asset. */
const OWNERS_FOLDER = 'owners';
const UNSAFE = 'asset_owners_folder_unsafe';

/** Call it before anybody learns that the asset is here. */
export async function noteAssetOwner(userId: string | null, assetId: string): Promise<void> {
  const mark = await markOf(userId, assetId);
  if (!mark || (await files.exists(mark))) return;
  await durableFiles.openFolder(files.dirname(mark), { create: true, unsafe: UNSAFE });
  await durableFiles.publishOnce(mark, '');
}

export async function isAssetOwner(userId: string | null, assetId: string): Promise<boolean> {
  const mark = await markOf(userId, assetId);
  return mark !== null && files.exists(mark);
}

/** The asset's file, or null if the account that is signed in may not use it or it is not here. */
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

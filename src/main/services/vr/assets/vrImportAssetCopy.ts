/** The stored files of assets. Tours of one account share them by id, so copying a tour copies no files. */
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import type { VrProject } from '../../../../shared/vr/model.ts';
import { createId, isObject } from '../../../../shared/vr/values.ts';
import { vrAssetDir } from '../account/vrPaths.ts';
import { vrScopedLocalFileStorageService as files } from '../account/vrScopedLocalFileStorageService.ts';
import { collectImportedProjectAssetIds } from '../projects/vrProjectReferences.ts';

const ORIGINAL = /^original\.[a-z0-9]+$/i;

export function createAssetId(): string {
  return createId('vr_asset');
}

/** In lower case without the dot. Empty if there is no extension. */
export function extensionFromFileName(fileName: string): string {
  return files
    .extname(fileName)
    .toLowerCase()
    .replace(/[^a-z0-9]/g, '');
}

/** Returns null if the asset has no file on this computer. */
export async function findAssetOriginalPath(assetId: unknown): Promise<string | null> {
  const folder = vrAssetDir(assetId);
  const names = await files.readDir(folder).catch((error) => {
    if (codeOf(error) === 'ENOENT') return [];
    throw error;
  });
  const [name] = names.filter((entry) => ORIGINAL.test(entry)).sort();
  return name === undefined ? null : files.join(folder, name);
}

/** Checks that all files of the tour exist, so that another tour can use them. Returns the ids of the assets. */
export async function referenceImportedVrAssets(project: VrProject): Promise<string[]> {
  const assetIds = collectImportedProjectAssetIds(project);
  const sizes = collectExpectedAssetBytes(project);
  for (const assetId of assetIds) {
    const path = await findAssetOriginalPath(assetId);
    if (!path) throw codedError('vr_import_source_asset_not_found');
    const status = await files.lstat(path);
    if (!status.isFile() || status.size === 0) throw codedError(`vr_import_source_asset_unsafe:${assetId}`);
    const expected = sizes.get(assetId) ?? status.size;
    if (status.size !== expected) throw codedError(`vr_import_source_asset_size_mismatch:${assetId}`);
  }
  return assetIds;
}

/** Collects the file sizes that the project contains anywhere. */
function collectExpectedAssetBytes(value: unknown, sizes = new Map<string, number>()): Map<string, number> {
  if (!isObject(value)) return sizes;
  const { assetId, bytes } = value;
  if (typeof assetId === 'string' && typeof bytes === 'number' && bytes > 0) {
    if ((sizes.get(assetId) ?? bytes) !== bytes) {
      throw codedError(`vr_import_source_asset_metadata_conflict:${assetId}`);
    }
    sizes.set(assetId, bytes);
  }
  for (const member of Object.values(value)) collectExpectedAssetBytes(member, sizes);
  return sizes;
}

/** The library's files: one for each asset, shared by all accounts that use it, and one thumbnail for each item. */
import { codedError } from '../../../shared/errors/codedError.ts';
import { LIBRARY_KINDS } from '../../../shared/library/libraryTypePolicy.ts';
import { PATHS } from '../../utils/appPaths.ts';
import { sha256OfFile } from '../../utils/contentHash.ts';
import { saveAtomically } from '../file/saveAtomically.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';

export interface LibraryAssetLocation {
  filePath: string;
  /** Including the dot. */
  ext: string;
  dir: string;
}

const MIME_TYPES: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.glb': 'model/gltf-binary',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.mov': 'video/quicktime',
};
const SOUGHT_EXTENSIONS = ['.png', '.jpg', '.jpeg', '.webp', '.glb', '.fbx', '.mp4', '.webm', '.mov'];
const LONGEST_EXTENSION = 12;
/** Boards can also contain the last type. */
const KEPT_EXTENSIONS = new Set([...Object.values(LIBRARY_KINDS).flatMap(({ extensions }) => extensions), '.mkv']);

export function extToMime(ext: string): string {
  return MIME_TYPES[ext] ?? 'application/octet-stream';
}

/** Checks a name from a page, which must be a single valid path segment. */
export function isSafeName(name: unknown): name is string {
  return typeof name === 'string' && name !== '' && !/[/\\\0]/.test(name) && name !== '.' && name !== '..';
}

export function isSafeFileExt(ext: unknown): ext is string {
  return typeof ext === 'string' && ext.startsWith('.') && !/[/\\\0]/.test(ext) && ext.length <= LONGEST_EXTENSION;
}

/** New files must have one of these extensions, because other programs open them. Older files can have any. */
export function isLibraryExt(ext: unknown): boolean {
  return typeof ext === 'string' && KEPT_EXTENSIONS.has(ext.toLowerCase());
}

/** Returns the path of the asset in the library, or null if the name is not allowed. */
export function assetFile(assetId: unknown, ext: unknown): string | null {
  return isSafeName(assetId) && isSafeFileExt(ext) ? files.join(PATHS.LIBRARY_ASSETS(), `${assetId}${ext}`) : null;
}

export function thumbFile(itemId: unknown): string | null {
  return isSafeName(itemId) ? files.join(PATHS.LIBRARY_THUMBS(), `${itemId}.png`) : null;
}

export async function ensureLibraryFolders(): Promise<void> {
  for (const folder of [PATHS.LIBRARY_DIR(), PATHS.LIBRARY_ASSETS(), PATHS.LIBRARY_THUMBS()]) {
    await files.ensureDir(folder);
  }
}

/** Searches the library first, and then the other asset folders of this computer. */
export async function resolveAssetPath(
  assetId: unknown,
  preferredExt?: string | null,
): Promise<LibraryAssetLocation | null> {
  if (!isSafeName(assetId)) return null;
  const models = PATHS.MODEL_DIR();
  const folders = [PATHS.LIBRARY_ASSETS(), PATHS.ASSET_DIR(), models, files.join(models, 'by-asset')];
  const named = (dir: string, ext: string) => ({ filePath: files.join(dir, `${assetId}${ext}`), ext, dir });
  const own = files.join(models, assetId);
  const candidates = [
    ...(isSafeFileExt(preferredExt) ? folders.map((dir) => named(dir, preferredExt)) : []),
    ...folders.flatMap((dir) => SOUGHT_EXTENSIONS.map((ext) => named(dir, ext))),
    ...['.glb', '.fbx'].map((ext) => ({ filePath: files.join(own, `model${ext}`), ext, dir: own })),
  ];
  for (const candidate of candidates) if (await files.exists(candidate.filePath)) return candidate;
  return null;
}

/** Returns true if the file did not exist yet. The file appears only when it is complete. */
export async function copyFileIfMissing(target: string, source: string): Promise<boolean> {
  if (await isAlreadyStored(target, source)) return false;
  await saveAtomically(target, { copyFrom: source });
  return true;
}

/**
 * Returns whether the same file is already there, because accounts that save the same asset share it. Throws if the
 * existing file has different content: otherwise a user could open another user's asset by saving an item with its id.
 */
export async function isAlreadyStored(target: string, source: string): Promise<boolean> {
  if (!(await files.exists(target))) return false;
  if (target === source || (await sha256OfFile(target)) === (await sha256OfFile(source))) return true;
  throw codedError('library_asset_id_taken');
}

export async function removeQuietly(file: string | null): Promise<void> {
  // Ignore errors: a leftover file only takes up some space.
  if (file) await files.removeFile(file).catch(() => {});
}

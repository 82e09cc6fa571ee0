/** The library's files: one for each asset, whoever keeps it, and one small picture for each item. */
import { codedError } from '../../../shared/errors/codedError.ts';
import { PATHS } from '../../utils/appPaths.ts';
import { sha256OfFile } from '../../utils/contentHash.ts';
import { saveBeside } from '../file/saveBeside.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';

export interface LibraryAssetLocation {
  filePath: string;
  /** With its dot. */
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

export function extToMime(ext: string): string {
  return MIME_TYPES[ext] ?? 'application/octet-stream';
}

/** Names come from pages: each must stay one plain part of a path. */
export function isSafeName(name: unknown): name is string {
  return typeof name === 'string' && name !== '' && !/[/\\\0]/.test(name) && name !== '.' && name !== '..';
}

export function isSafeFileExt(ext: unknown): ext is string {
  return typeof ext === 'string' && ext.startsWith('.') && !/[/\\\0]/.test(ext) && ext.length <= LONGEST_EXTENSION;
}

/** Where the library keeps it; null for names that no file may have. */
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

/** In the library first, then wherever else this computer keeps assets. */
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

/** Returns true if the file was not there yet. It appears whole or not at all. */
export async function keepFile(target: string, source: string): Promise<boolean> {
  if (await isKept(target, source)) return false;
  await saveBeside(target, { copyFrom: source });
  return true;
}

/**
 * Accounts that save the same asset share its file. Throws if the file there has other content: saving an item under the id
 * of somebody else's asset must not open that asset.
 */
export async function isKept(target: string, source: string): Promise<boolean> {
  if (!(await files.exists(target))) return false;
  if (target === source || (await sha256OfFile(target)) === (await sha256OfFile(source))) return true;
  throw codedError('library_asset_id_taken');
}

export async function removeQuietly(file: string | null): Promise<void> {
  // What stays costs a little room and nothing else.
  if (file) await files.removeFile(file).catch(() => {});
}

/** The one folder that holds the assets of this computer, of all accounts: each file is named by its content. */
import { extToMime } from '../../../../shared/assets/assetMimeUtils.ts';
import { USER_ASSET_EXTENSIONS, USER_DOCUMENT_EXTENSIONS } from '../../../../shared/assets/assetReadPhysicalKey.ts';
import { PATHS } from '../../../utils/appPaths.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';

/** Of local pictures and videos; object keys take more. */
export const ASSET_EXTENSIONS = Object.freeze(['png', 'jpg', 'webp', 'gif', 'bmp', 'mp4']);

/** Of everything that a user's store holds, the usual ones first. */
export const STORED_EXTENSIONS: readonly string[] = [...USER_ASSET_EXTENSIONS, ...USER_DOCUMENT_EXTENSIONS];
const PLAIN_ID = /^[\w-]+$/;
const LISTING_LIFE_MS = 10_000;

const listings = new Map<string, { names: Promise<string[]>; until: number }>();
const tidied = new Set<string>();

/** Returns its path. */
export async function ensureAssetDir(): Promise<string> {
  const dir = await files.ensureDir(PATHS.ASSET_DIR());
  if (!tidied.has(dir)) {
    tidied.add(dir);
    void removeLeftovers(dir);
  }
  return dir;
}

/** The asset's file, whatever its extension, or null. */
export async function findAssetFile(dir: string, assetId: string | null | undefined): Promise<string | null> {
  if (!assetId || assetId.startsWith('.')) return null;
  if (PLAIN_ID.test(assetId)) {
    for (const extension of STORED_EXTENSIONS) {
      const file = files.join(dir, `${assetId}.${extension}`);
      if (await files.exists(file)) return file;
    }
  }
  const name = (await unusualNames(dir)).find((entry) => entry.startsWith(`${assetId}.`));
  return name ? files.join(dir, name) : null;
}

/**
 * Files with other extensions are few, and hardly one is added. A board that opens asks for many assets that are not there,
 * and they share one look through a folder that can hold ten thousand files.
 */
function unusualNames(dir: string): Promise<string[]> {
  const known = listings.get(dir);
  if (known && known.until > performance.now()) return known.names;
  const isUnusual = (name: string) => !STORED_EXTENSIONS.includes(files.extname(name).slice(1));
  const names = files.readDir(dir).then((all) => all.filter(isUnusual));
  listings.set(dir, { names, until: performance.now() + LISTING_LIFE_MS });
  names.catch(() => listings.delete(dir)); // Whoever waits for it learns why.
  return names;
}

/** Staging files that a crash of an earlier run left. Each can be as large as a picture. */
async function removeLeftovers(dir: string): Promise<void> {
  try {
    const staging = (await files.readDir(dir)).filter((name) => name.startsWith('.') && name.endsWith('.tmp'));
    for (const file of staging.map((name) => files.join(dir, name))) {
      if ((await files.lstat(file)).mtimeMs < performance.timeOrigin) await files.removeFile(file);
    }
  } catch {
    // The next start tries again.
  }
}

export function pathExists(path: string): Promise<boolean> {
  return files.exists(path);
}

/** In the form in which the bytes of an asset reach a window. */
export function dataUrlOf(bytes: Uint8Array, mimeType: string): string {
  const base64 = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64');
  return `data:${mimeType};base64,${base64}`;
}

/** Lower case, without the dot; null for a name without one. */
export function extensionOf(file: string): string | null {
  return files.extname(file).slice(1).toLowerCase() || null;
}

export function mimeTypeOfFile(file: string): string {
  return extToMime(extensionOf(file));
}

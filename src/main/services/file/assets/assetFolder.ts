/** The folder with the assets of all accounts on this computer. Each file is named after its content. */
import { extToMime } from '../../../../shared/assets/assetMimeUtils.ts';
import { USER_ASSET_EXTENSIONS, USER_DOCUMENT_EXTENSIONS } from '../../../../shared/assets/assetReadPhysicalKey.ts';
import { PATHS } from '../../../utils/appPaths.ts';
import { forEachIndependently } from '../../../utils/independentItems.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';

/** The extensions of local images and videos. Object keys allow more. */
export const ASSET_EXTENSIONS = Object.freeze(['png', 'jpg', 'webp', 'gif', 'bmp', 'mp4']);

/** All extensions in a user's storage, the most common ones first. */
export const STORED_EXTENSIONS: readonly string[] = [...USER_ASSET_EXTENSIONS, ...USER_DOCUMENT_EXTENSIONS];
const PLAIN_ID = /^[\w-]+$/;
const LISTING_LIFE_MS = 10_000;

const listings = new Map<string, { names: Promise<string[]>; until: number }>();
const tidied = new Set<string>();

/** Creates the folder if necessary, and returns its path. */
export async function ensureAssetDir(): Promise<string> {
  const dir = await files.ensureDir(PATHS.ASSET_DIR());
  if (!tidied.has(dir)) {
    tidied.add(dir);
    void removeLeftovers(dir);
  }
  return dir;
}

/** Returns the asset's file, whatever its extension, or null. */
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
 * Lists the files with uncommon extensions, which are few and rarely added. A board that opens asks for many missing
 * assets, and they share one listing of a folder that can contain ten thousand files.
 */
function unusualNames(dir: string): Promise<string[]> {
  const known = listings.get(dir);
  if (known && known.until > performance.now()) return known.names;
  const isUnusual = (name: string) => !STORED_EXTENSIONS.includes(files.extname(name).slice(1));
  const names = files.readDir(dir).then((all) => all.filter(isUnusual));
  listings.set(dir, { names, until: performance.now() + LISTING_LIFE_MS });
  names.catch(() => listings.delete(dir)); // The code that waits for the list gets the error.
  return names;
}

/** Deletes temporary files that a crash has left. Each can be as large as an image. */
async function removeLeftovers(dir: string): Promise<void> {
  const names = await files.readDir(dir).catch(() => []); // The next start tries again.
  const staging = names.filter((name) => name.startsWith('.') && name.endsWith('.tmp'));
  await forEachIndependently(staging, '[assets] leftover file not removed:', async (name) => {
    const file = files.join(dir, name);
    if ((await files.lstat(file)).mtimeMs < performance.timeOrigin) await files.removeFile(file);
  });
}

export function pathExists(path: string): Promise<boolean> {
  return files.exists(path);
}

/** Returns the bytes as a data URL, the form in which windows receive them. */
export function dataUrlOf(bytes: Uint8Array, mimeType: string): string {
  const base64 = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64');
  return `data:${mimeType};base64,${base64}`;
}

/** Returns the extension in lower case without the dot, or null if there is none. */
export function extensionOf(file: string): string | null {
  return files.extname(file).slice(1).toLowerCase() || null;
}

export function mimeTypeOfFile(file: string): string {
  return extToMime(extensionOf(file));
}

import { durableFiles } from '../../../utils/durableFiles.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { isBelow } from './paths.ts';

/**
 * Reads a file that an older version stored directly in the entry's folder. Returns null if it is missing, too large,
 * of unexpected size, or reached through a link.
 */
export async function readLegacyFile(
  { root, entryDir, name }: { root: string; entryDir: string; name: string },
  { maxBytes, exactBytes }: { maxBytes: number; exactBytes?: number },
): Promise<Buffer | null> {
  const file = files.join(entryDir, name);
  try {
    const [rootStatus, entryStatus] = await Promise.all([files.lstat(root), files.lstat(entryDir)]);
    if (!rootStatus.isDirectory() || !entryStatus.isDirectory()) return null;
    const [realRoot, realEntry, realFile] = await Promise.all([root, entryDir, file].map(files.realpath));
    if (!realRoot || !realEntry || !realFile) return null;
    if (!isBelow(realRoot, realEntry) || !isBelow(realEntry, realFile)) return null;
    const bytes = await durableFiles.read(file, { unsafe: 'legacy_cache_file_unsafe', maxBytes });
    return bytes?.length && (exactBytes === undefined || bytes.length === exactBytes) ? bytes : null;
  } catch {
    return null; // Treat every error with an old file as a cache miss.
  }
}

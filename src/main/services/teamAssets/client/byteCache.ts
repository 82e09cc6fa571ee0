/**
 * Caches verified images of team boards on disk. The server checks the permission for every read, even if the image is
 * cached.
 */
import { createHash } from 'node:crypto';
import { z } from 'zod';
import { MAX_ASSET_BYTES } from '../../../../shared/limits.ts';
import { sha256Hex, uuid, wholeNumber } from '../../../../shared/records/shapes.ts';
import { createFileCache, type FileCacheLimits } from '../../../utils/fileCache.ts';
import { teamText } from './rules.ts';

export type TeamAssetByteCache = ReturnType<typeof createTeamAssetByteCache>;

export const CACHE_ROOT_NAME = 'team-asset-byte-cache-v1';
const DEFAULT_MAX_BYTES = 2 * 1024 ** 3;

const entryScope = z.strictObject({ userId: uuid, boardId: teamText, assetId: sha256Hex });
type EntryScope = z.input<typeof entryScope>;

const header = z.strictObject({
  version: z.literal(1),
  mimeType: z.enum(['image/png', 'image/jpeg', 'image/webp']),
  sizeBytes: wholeNumber(1, MAX_ASSET_BYTES),
});

const KIND = {
  rootName: CACHE_ROOT_NAME,
  magic: 'TBTEAM01',
  maxHeaderBytes: 256,
  header,
  configInvalid: 'team_asset_byte_cache_config_invalid',
};

/** Never throws: an error counts as a missing entry. */
export function createTeamAssetByteCache({
  getRoot,
  maxBytes = DEFAULT_MAX_BYTES,
  maxEntryBytes = MAX_ASSET_BYTES,
}: Partial<FileCacheLimits> & Pick<FileCacheLimits, 'getRoot'>) {
  const cache = createFileCache(KIND, { getRoot, maxBytes, maxEntryBytes });

  return Object.freeze({
    async read(scope: EntryScope): Promise<{ buffer: Uint8Array; mimeType: string } | null> {
      const key = entryKey(scope);
      const entry = key && (await cache.read(key));
      return entry ? { buffer: entry.body, mimeType: entry.header.mimeType } : null;
    },

    /** Returns false if the file is not cached, because it is too large or not an image. */
    async write(scope: EntryScope, { buffer, mimeType }: { buffer: Uint8Array; mimeType: string }): Promise<boolean> {
      const key = entryKey(scope);
      const parsed = header.safeParse({ version: 1, mimeType, sizeBytes: buffer.length });
      return key !== null && parsed.success && cache.write(key, { header: parsed.data, body: buffer });
    },

    async remove(scope: EntryScope): Promise<boolean> {
      const key = entryKey(scope);
      return key !== null && cache.remove(key);
    },
  });
}

/** Hashes the scope, so that the file name reveals neither the account nor the board. */
function entryKey(scope: EntryScope): string | null {
  const { data } = entryScope.safeParse(scope);
  if (!data) return null;
  return createHash('sha256').update(`${data.userId}\0${data.boardId}\0${data.assetId}`).digest('hex');
}

/** Caches the previews of a board's images on disk. `boardThumbnailStore.ts` checks the permission for every read. */
import { createHash } from 'node:crypto';
import { z } from 'zod';
import { sha256Hex, uuid, wholeNumber } from '../../../../../shared/records/shapes.ts';
import { createFileCache, type FileCacheLimits } from '../../../../utils/fileCache.ts';
import { sharingBoardId } from '../read/assetReadPresignClient.ts';

export type ThumbnailScope = z.output<typeof thumbnailScope>;
export type CachedThumbnail = { buffer: Uint8Array } & Omit<z.output<typeof header>, 'version' | 'sizeBytes'>;
export type BoardThumbnailDiskCache = ReturnType<typeof createBoardThumbnailDiskCache>;

/** Increase this with every change to how previews are made, so that old ones are replaced. */
const FORMAT_VERSION = 2;
export const CACHE_ROOT_NAME = `board-thumbnail-cache-v${FORMAT_VERSION}`;
const DEFAULT_MAX_BYTES = 512 * 1024 * 1024;
export const DEFAULT_MAX_ENTRY_BYTES = 4 * 1024 * 1024;
const MAX_PIXEL_SIDE = 100_000;

const named = { userId: uuid, assetId: sha256Hex, level: z.literal(1) };
/** Either the account's own image, or one that it sees on another user's board. */
export const thumbnailScope = z.discriminatedUnion('scope', [
  z.strictObject({ ...named, scope: z.literal('personal'), boardId: z.null() }),
  z.strictObject({ ...named, scope: z.literal('shared'), boardId: sharingBoardId }),
]);

const pixelSide = wholeNumber(1, MAX_PIXEL_SIDE);
const header = z
  .strictObject({
    version: z.literal(FORMAT_VERSION),
    mimeType: z.enum(['image/png', 'image/jpeg', 'image/webp']),
    sizeBytes: wholeNumber(1),
    width: pixelSide,
    height: pixelSide,
    /**
     * The file in the asset folder from which the preview was made; null for an image that was read through a board.
     */
    sourceName: z
      .string()
      .regex(/^[0-9a-f]{64}\.[a-z0-9]{1,8}$/)
      .nullable(),
    sourceSize: wholeNumber(1).nullable(),
  })
  .refine(({ sourceName, sourceSize }) => (sourceName === null) === (sourceSize === null));

const KIND = {
  rootName: CACHE_ROOT_NAME,
  legacyRootNames: ['board-thumbnail-cache-v1'],
  magic: `TBTHUMB${FORMAT_VERSION}`,
  maxHeaderBytes: 512,
  header,
  configInvalid: 'board_thumbnail_cache_config_invalid',
};

export function createBoardThumbnailDiskCache({
  getRoot,
  maxBytes = DEFAULT_MAX_BYTES,
  maxEntryBytes = DEFAULT_MAX_ENTRY_BYTES,
}: Partial<FileCacheLimits> & Pick<FileCacheLimits, 'getRoot'>) {
  const cache = createFileCache(KIND, { getRoot, maxBytes, maxEntryBytes });

  return Object.freeze({
    has: (scope: ThumbnailScope): Promise<boolean> => cache.has(scopeKey(scope)),

    async read(scope: ThumbnailScope): Promise<CachedThumbnail | null> {
      const entry = await cache.read(scopeKey(scope), ({ sourceName }) => isSourceOf(scope, sourceName));
      if (!entry) return null;
      const { mimeType, width, height, sourceName, sourceSize } = entry.header;
      return { buffer: entry.body, mimeType, width, height, sourceName, sourceSize };
    },

    /** Never replaces an existing preview. Remove it first if it has changed. */
    async write(scope: ThumbnailScope, thumbnail: CachedThumbnail): Promise<boolean> {
      const { buffer: body, mimeType, width, height, sourceName, sourceSize } = thumbnail;
      if (!isSourceOf(scope, sourceName)) return false;
      return cache.write(scopeKey(scope), {
        header: { version: FORMAT_VERSION, mimeType, sizeBytes: body.length, width, height, sourceName, sourceSize },
        body,
      });
    },

    remove: (scope: ThumbnailScope): Promise<boolean> => cache.remove(scopeKey(scope)),
  });
}

/** Hashes the scope, so that the file name reveals neither the account nor the asset. */
function scopeKey({ userId, scope, boardId, assetId, level }: ThumbnailScope): string {
  return createHash('sha256')
    .update([userId, scope, boardId ?? '', assetId, level].join('\0'))
    .digest('hex');
}

function isSourceOf({ assetId }: ThumbnailScope, sourceName: string | null): boolean {
  return sourceName === null || sourceName.startsWith(`${assetId}.`);
}

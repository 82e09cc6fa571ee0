/**
 * Returns a cached preview only if the user may see the image at that moment: for the account's own images, the local
 * file must be unchanged; for images on another user's board, the server must confirm the permission again.
 */
import {
  type AccountScope,
  type AuthSessionProvider,
  authSessionProvider,
} from '../../../../supabase/auth/authSessionProvider.ts';
import { PATHS } from '../../../../utils/appPaths.ts';
import { bytesOf } from '../../../../utils/byteSlices.ts';
import { durableFiles } from '../../../../utils/durableFiles.ts';
import { localFileStorageService as files } from '../../../storage/localFileStorageService.ts';
import { ensureAssetDir, findAssetFile } from '../assetFolder.ts';
import { authorizeSharedAssetForRead } from '../read/assetReadAuthorizationService.ts';
import {
  type BoardThumbnailDiskCache,
  CACHE_ROOT_NAME,
  type CachedThumbnail,
  createBoardThumbnailDiskCache,
  DEFAULT_MAX_ENTRY_BYTES,
  type ThumbnailScope,
  thumbnailScope,
} from './boardThumbnailDiskCache.ts';

export interface ThumbnailRequest {
  assetId: string;
  /** Only level 1 exists. */
  level: number;
  /** The other user's board that shows the image. */
  sharedBoardId?: string | null;
}

export interface ThumbnailWrite extends ThumbnailRequest, Pick<CachedThumbnail, 'mimeType' | 'width' | 'height'> {
  /**
   * Unknown on purpose: the value is checked at run time, and a text, for example, is refused.
   */
  bytes: unknown;
}

export type BoardThumbnailReadResult =
  | { readonly hit: false }
  | {
      readonly hit: true;
      readonly bytes: Uint8Array;
      readonly mimeType: string;
      readonly width: number;
      readonly height: number;
    };

export interface BoardThumbnailStoreOptions {
  cache: BoardThumbnailDiskCache;
  maxEntryBytes?: number;
  accounts?: Pick<AuthSessionProvider, 'captureAccountScope' | 'isAccountScopeCurrent'>;
  authorize?: typeof authorizeSharedAssetForRead;
}

export type BoardThumbnailStore = ReturnType<typeof createBoardThumbnailStore>;

type Source = Pick<CachedThumbnail, 'sourceName' | 'sourceSize'>;

/**
 * The one answer for every kind of miss, so a caller can't tell a refused permission from a
 * missing preview.
 */
const MISS = Object.freeze({ hit: false } as const);
/**
 * Both fields are null together, because the cache's header allows only both or neither.
 */
const NO_SOURCE: Source = { sourceName: null, sourceSize: null };

export function createBoardThumbnailStore({
  cache,
  maxEntryBytes = DEFAULT_MAX_ENTRY_BYTES,
  accounts = authSessionProvider,
  authorize = authorizeSharedAssetForRead,
}: BoardThumbnailStoreOptions) {
  async function read(request: ThumbnailRequest): Promise<BoardThumbnailReadResult> {
    // Captured before the first await and compared again before the result is returned. Later
    // steps must use this value, not a fresh one.
    const account = accounts.captureAccountScope();
    const scope = scopeOf(request, account);
    if (!scope) return MISS;
    // Check the cache first, so that the server is asked only if there is an entry.
    if (scope.scope === 'shared' && !((await cache.has(scope)) && (await isAuthorized(scope)))) return MISS;
    const entry = await cache.read(scope);
    // Needed even after `has`, because the entry can disappear while the server is being asked.
    if (!entry) return MISS;
    // A failed check of the file counts as a change. The entry is removed, so going back to the
    // old file doesn't revive it.
    if (!(await isSourceUnchanged(scope, entry).catch(() => false))) {
      await cache.remove(scope);
      return MISS;
    }
    // The account can change during any of the awaits above, so this check must stay after the
    // last of them. Otherwise a preview could reach the next account.
    if (!accounts.isAccountScopeCurrent(account)) return MISS;
    const { buffer: bytes, mimeType, width, height } = entry;
    return Object.freeze({ hit: true, bytes, mimeType, width, height });
  }

  // Fails closed: a rejected request or an answer without `ok: true` means no permission.
  async function isAuthorized({ assetId, boardId: sharedBoardId }: ThumbnailScope): Promise<boolean> {
    const answer = await authorize({ assetId, sharedBoardId }).catch(() => null);
    return answer?.ok === true;
  }

  async function write(request: ThumbnailWrite): Promise<{ readonly ok: boolean }> {
    const account = accounts.captureAccountScope();
    const scope = scopeOf(request, account);
    const buffer = bytesOf(request.bytes)?.slice();
    // With the default limit, 4,194,304 bytes are still accepted and one more is refused, as is an
    // empty buffer.
    if (!scope || !buffer || buffer.length < 1 || buffer.length > maxEntryBytes) return done(false);
    // An image on another user's board has no local file to compare with, so its entry carries no
    // source. For an own image, a missing file or a failed lookup prevents the write.
    const source = scope.scope === 'shared' ? NO_SOURCE : await findSource(scope.assetId).catch(() => null);
    // Looking up the source takes time, so the account is compared again before anything is stored
    // under its id.
    if (!source || !accounts.isAccountScopeCurrent(account)) return done(false);
    const { mimeType, width, height } = request;
    return done(await cache.write(scope, { buffer, mimeType, width, height, ...source }));
  }

  /** Deletes a preview that a window could not decode, so that the next read creates a new one. */
  async function discard(request: ThumbnailRequest): Promise<{ readonly ok: boolean }> {
    // Needs neither the server's permission nor the source file, since no image is returned. It
    // reaches only entries under the key of the account that is signed in.
    const scope = scopeOf(request, accounts.captureAccountScope());
    return done(scope !== null && (await cache.remove(scope)));
  }

  return Object.freeze({ read, write, discard });
}

let shared: BoardThumbnailStore | null = null;

export function getBoardThumbnailStore(): BoardThumbnailStore {
  // A function, so the path is worked out when the cache asks for it. The cache lies beside the
  // database folder: for `/data/db` it is `/data/board-thumbnail-cache-v2`.
  const getRoot = () => files.join(files.dirname(PATHS.DB_DIR()), CACHE_ROOT_NAME);
  // Created at the first call and then shared by all callers.
  shared ??= createBoardThumbnailStore({ cache: createBoardThumbnailDiskCache({ getRoot }) });
  return shared;
}

/** Returns null if the request is invalid or nobody is signed in. */
function scopeOf({ assetId, level, sharedBoardId = null }: ThumbnailRequest, { userId }: AccountScope) {
  // An omitted board and null both mean an own image; any other value has to pass the check for a
  // shared board id.
  const scope = sharedBoardId === null ? 'personal' : 'shared';
  // The schema needs a user id, so a signed-out account fails here, as does level 2 or a malformed
  // asset id.
  return thumbnailScope.safeParse({ userId, scope, boardId: sharedBoardId, assetId, level }).data ?? null;
}

/**
 * Records the name and size that `isSourceUnchanged` compares later. Anything but a regular file
 * gives null.
 */
async function findSource(assetId: string): Promise<Source | null> {
  const file = await findAssetFile(await ensureAssetDir(), assetId);
  const status = file ? await durableFiles.statusOf(file) : null;
  return file && status?.isFile() ? { sourceName: files.basename(file), sourceSize: status.size } : null;
}

/**
 * Compares the file's size, not its content: an entry made from 11 bytes is dropped once the file
 * has 15.
 */
async function isSourceUnchanged({ scope }: ThumbnailScope, { sourceName, sourceSize }: Source): Promise<boolean> {
  // A shared entry must not name a local source.
  if (scope === 'shared') return sourceName === null;
  // A personal entry without a source can't be checked, so it counts as changed.
  if (!sourceName) return false;
  const status = await durableFiles.statusOf(files.join(await ensureAssetDir(), sourceName));
  return status?.isFile() === true && status.size === sourceSize;
}

function done(ok: boolean): { readonly ok: boolean } {
  return Object.freeze({ ok });
}

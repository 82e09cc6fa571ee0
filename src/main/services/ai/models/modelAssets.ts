/**
 * Finds the file of a model: on this computer, otherwise in the account's storage, from which it is saved here. All
 * accounts of this computer share the folder, so a file is returned only to its owners and to users who may read it
 * through a board.
 */

import { randomUUID } from 'node:crypto';
import { USER_ASSET_EXTENSIONS } from '../../../../shared/assets/assetReadPhysicalKey.ts';
import type { ModelAssetRequest, ModelAssetResolution } from '../../../../shared/channels/threed.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { namesTeamBoard } from '../../../../shared/teams/teamValues.ts';
import { type AccountScope, authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import { PATHS } from '../../../utils/appPaths.ts';
import { sha256Of } from '../../../utils/contentHash.ts';
import { isAssetOwner, saveAssetOwner } from '../../file/assets/assetOwners.ts';
import { authorizeSharedAssetForRead } from '../../file/assets/read/assetReadAuthorizationService.ts';
import { type AssetBytes, readAsset } from '../../file/assets/read/assetReadPresignClient.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';

/**
 * Turns an asset id into the path of a model file, downloading the file if needed. A request
 * passes the checks of id, boards and account, then the right to read through a board, then the
 * search on disk; only after that does fetchModel ask the remote storage and hand the bytes to
 * keep. The account captured at the start is compared again after waits, and a change ends in
 * ACCOUNT_CHANGED instead of a path. Expected failures come back as a status, not as exceptions.
 */
export interface ModelAssetsOptions {
  /** The folder for downloaded models. */
  folder?: () => string;
  /** Other folders that may contain the model. */
  libraries?: () => readonly string[];
  /**
   * Captures the account at the start of a request and tells later whether it is still the current
   * one.
   */
  accounts?: Pick<typeof authSessionProvider, 'captureAccountScope' | 'isAccountScopeCurrent'>;
  /**
   * Asked only if the request names a board.
   */
  authorize?: typeof authorizeSharedAssetForRead;
  read?: typeof readAsset;
  /**
   * Records which user owns an asset. Without a board, only an owner gets a file that is already
   * on disk.
   */
  owners?: { isAssetOwner: typeof isAssetOwner; saveAssetOwner: typeof saveAssetOwner };
}

const MODEL_ASSET_EXTENSIONS = ['glb', 'fbx', 'obj'];
/** The format in which a team stores a model together with its materials. */
const ARCHIVE = { extension: 'zip', type: 'application/zip' };
/**
 * Allows no dots or slashes, so the id can be used in file names and as a prefix.
 */
const ACCEPTED_ID = /^[\w-]{6,128}$/;
/**
 * The form of a content hash in lowercase. Only ids of this form are requested from the remote
 * storage.
 */
const CONTENT_HASH = /^[0-9a-f]{64}$/;
/**
 * Can be built here, above the definition of failed, because function declarations are hoisted.
 */
const ACCOUNT_CHANGED = failed('account_scope_changed', 'auth_account_changed');

export function createModelAssets({
  folder = () => files.join(PATHS.MODEL_DIR(), 'by-asset'),
  libraries = () => [PATHS.LIBRARY_ASSETS(), PATHS.ASSET_DIR()],
  accounts = authSessionProvider,
  authorize = authorizeSharedAssetForRead,
  read = readAsset,
  owners = { isAssetOwner, saveAssetOwner },
}: ModelAssetsOptions = {}) {
  /** Running downloads, so that two viewers of one model share a single download. */
  const underWay = new Map<string, Promise<ModelAssetResolution>>();

  async function resolveModelAssetLocalPath(request: ModelAssetRequest): Promise<ModelAssetResolution> {
    const assetId = typeof request.assetId === 'string' ? request.assetId.trim() : '';
    if (!ACCEPTED_ID.test(assetId)) return failed('missing_asset_id');
    // Null and undefined mean that no board was given. An empty string stays in the list and is
    // refused below.
    const boards = [request.sharedBoardId, request.ownedBoardId].filter((id) => id !== null && id !== undefined);
    const [boardId = null] = boards;
    // If both boards are given, they must be identical. Ids with surrounding spaces are refused,
    // not trimmed.
    if (boards.some((id) => !id || id !== id.trim() || id !== boardId)) return failed('board_scope_invalid');

    const scope = accounts.captureAccountScope();
    if (!scope.userId) return failed('no_remote_session');
    if (boardId) {
      const right = await authorize({ assetId, sharedBoardId: boardId });
      if (!accounts.isAccountScopeCurrent(scope)) return ACCOUNT_CHANGED;
      if (!right.ok) {
        // A refusal must not carry a status that says authorized, so that one is replaced.
        const status = right.status === 'shared_remote_authorized' ? 'remote_unavailable' : right.status;
        return failed(status, right.reason ?? 'model_asset_board_read_denied');
      }
    }
    // With a board, the right was checked above; without one, the user must be an owner. Anyone
    // else isn't told that the file exists here and goes on to the download, where the storage
    // decides.
    const local = boardId || (await owners.isAssetOwner(scope.userId, assetId)) ? await findLocally(assetId) : null;
    if (!accounts.isAccountScopeCurrent(scope)) return ACCOUNT_CHANGED;
    if (local) return local;
    // User and generation are part of the key, so a download is never shared between accounts or
    // sign-ins. The board is included because the right to read depends on it.
    const key = [scope.userId, scope.generation, boardId ?? '', assetId].join(':');
    // The entry is removed on success and on failure, so a failed download can be tried again. The
    // removal runs later than the set below, as finally calls back asynchronously.
    const running = underWay.get(key) ?? fetchModel(assetId, boardId, scope).finally(() => underWay.delete(key));
    underWay.set(key, running);
    return running;
  }

  async function findLocally(assetId: string): Promise<ModelAssetResolution | null> {
    // The dot after the id keeps a longer id with the same beginning from matching. Temporary
    // files start with .presign- and so don't match either.
    const kept = await files.findFileByPrefix(await files.ensureDir(folder()), `${assetId}.`);
    if (kept) return found('local_available', kept);
    // Goes through the libraries in order and tries the extensions within each, so any match in
    // the first library wins over the second.
    const fileIn = async (extensions: readonly string[]) => {
      for (const library of libraries()) {
        for (const extension of extensions) {
          const file = files.join(library, `${assetId}.${extension}`);
          if (await files.exists(file)) return file;
        }
      }
      return null;
    };
    const model = await fileIn(MODEL_ASSET_EXTENSIONS);
    if (model) return found('local_available', model);
    // If the id belongs to a local file of another kind, the request ends here, and no download is
    // tried.
    const other = await fileIn(
      USER_ASSET_EXTENSIONS.filter((extension) => !MODEL_ASSET_EXTENSIONS.includes(extension)),
    );
    return other ? failed('presign_not_applicable', 'model_asset_id_is_local_non_model') : null;
  }

  async function fetchModel(assetId: string, boardId: ProjectId | null, scope: AccountScope) {
    // Shorter ids are accepted for the local search, but they can't be requested remotely.
    if (!CONTENT_HASH.test(assetId)) return failed('presign_not_applicable', 'model_asset_id_not_canonical');
    // A rejection becomes an answer, so the code below handles thrown and returned failures alike.
    const answer = await read({ assetId, expectedAccountScope: scope, sharedBoardId: boardId }).catch(
      (error: unknown) => ({ ok: false as const, error: codeOf(error) ?? messageOf(error) }),
    );
    if (!accounts.isAccountScopeCurrent(scope)) return ACCOUNT_CHANGED;
    if (!answer.ok) {
      const isMissing = 'notFound' in answer && answer.notFound;
      return failed(isMissing ? 'remote_missing' : 'remote_unavailable', answer.error);
    }
    const extension = extensionOf(answer, boardId);
    if (!extension) return failed('remote_missing', 'model_asset_presign_non_model');
    // A saved file is never downloaded again, so check that it is the right one.
    if (answer.contentAddressed && (await sha256Of(answer.buffer)) !== assetId) {
      return failed('remote_unavailable', 'model_asset_content_mismatch');
    }
    const kept = await keep(answer.buffer, `${assetId}.${extension}`, scope);
    // A board can withdraw its permission, so reading through a board doesn't make the user an owner.
    if (kept.ok && !boardId) {
      await owners
        .saveAssetOwner(scope.userId, assetId)
        .catch((error) => console.warn('[threed] a model will be fetched again:', messageOf(error)));
    }
    return kept;
  }

  // Writes under a temporary name and then renames, so findLocally can't pick up a half-written
  // model. The account is checked before and after the rename; if it has changed, the file is
  // removed again and no path is returned.
  async function keep(bytes: Uint8Array, name: string, scope: AccountScope): Promise<ModelAssetResolution> {
    const file = files.join(folder(), name);
    const staging = files.join(folder(), `.presign-${name}-${randomUUID()}.tmp`);
    try {
      await files.writeFile(staging, bytes);
      if (!accounts.isAccountScopeCurrent(scope)) {
        await files.removeFile(staging);
        return ACCOUNT_CHANGED;
      }
      await files.rename(staging, file);
    } catch (error) {
      await files.removeFile(staging).catch(() => {}); // Ignore errors: a leftover temporary file is never used as a model.
      return failed('cache_write_failed', messageOf(error));
    }
    if (accounts.isAccountScopeCurrent(scope)) return found('repaired_from_presigned_remote', file);
    await files.removeFile(file);
    return ACCOUNT_CHANGED;
  }

  return { resolveModelAssetLocalPath };
}

/**
 * The named extension goes first: .GLB becomes glb. If it isn't a model format, the content type
 * can still show a glb file. A zip needs both the extension and the type, and is accepted only for
 * a team board.
 */
function extensionOf({ fileExt, contentType }: AssetBytes, boardId: ProjectId | null): string | null {
  const named = fileExt.trim().replace(/^\./, '').toLowerCase();
  if (MODEL_ASSET_EXTENSIONS.includes(named)) return named;
  if (contentType === 'model/gltf-binary') return 'glb';
  const isArchive = named === ARCHIVE.extension && contentType === ARCHIVE.type;
  return isArchive && namesTeamBoard(boardId) ? named : null;
}

function found(status: ModelAssetResolution['status'], localPath: string): ModelAssetResolution {
  return { ok: true, status, localPath };
}

function failed(status: ModelAssetResolution['status'], error: string | null = null): ModelAssetResolution {
  return { ok: false, status, localPath: null, error };
}

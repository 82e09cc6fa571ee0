/** The only client for files that belong to a team. See `clientContract.ts` for its functions. */
import { PATHS } from '../../utils/appPaths.ts';
import { httpFetch } from '../../utils/http.ts';
import { requestJson as apiServer } from '../ai/server/paidAiServerClient.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import { CACHE_ROOT_NAME, createTeamAssetByteCache, type TeamAssetByteCache } from './client/byteCache.ts';
import { createTeamAssetReads } from './client/reads.ts';
import type { ClientParts } from './client/rules.ts';
import { createTeamAssetTransportV2 } from './client/transportV2.ts';
import { createTeamAssetUploads } from './client/uploads.ts';
import type { TeamAssetDesktopClient } from './clientContract.ts';

/**
 * Assembles one frozen client from upload functions, a cached `read` and the transport of the
 * second protocol. The three groups share the same `requestJson`, `fetch` and `env`, so replacing
 * one of these replaces it for the whole client. Only `read` gets the byte cache.
 */
export interface TeamAssetClientOptions extends Partial<ClientParts> {
  /** Null disables the disk cache. */
  byteCache?: TeamAssetByteCache | null;
}

/**
 * Defaults fill in only members that are missing or undefined. An explicit `byteCache: null`
 * therefore stays null and reaches the reads as "no cache", while leaving it out creates one below
 * the user data folder.
 */
export function createTeamAssetDesktopClient({
  requestJson = apiServer,
  fetch = httpFetch,
  env = process.env,
  byteCache = createTeamAssetByteCache({ getRoot: () => files.join(PATHS.USER_DATA_DIR(), CACHE_ROOT_NAME) }),
}: TeamAssetClientOptions = {}): TeamAssetDesktopClient {
  const parts = { requestJson, fetch, env };
  return Object.freeze({
    ...createTeamAssetUploads(parts),
    read: createTeamAssetReads({ ...parts, cache: byteCache }),
    ...createTeamAssetTransportV2(parts),
  });
}

export const teamAssetDesktopClient = createTeamAssetDesktopClient();

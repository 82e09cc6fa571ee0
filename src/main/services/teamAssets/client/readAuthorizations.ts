/**
 * Asks the server whether the account may read assets through a team board. Opening a board causes many such requests,
 * so those within a few milliseconds are sent together. Permissions are not cached: every read asks again.
 */

import { z } from 'zod';
import { parseAssetReadPhysicalKey } from '../../../../shared/assets/assetReadPhysicalKey.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { sha256Hex } from '../../../../shared/records/shapes.ts';
import { READ_TARGET_SECONDS } from '../../../../shared/teamAssets/uploadV2Targets.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import { type ClientParts, clientError, guardAccount, resolveSignedHost, signedPath } from './rules.ts';

export const TEAM_READ_BATCH_ROUTE = '/api/team/assets/read-presign/batch';
const MAX_READ_BATCH = 32;
const BATCH_WINDOW_MS = 8;

export interface TeamAssetReadGrant {
  url: string;
  /** The file extension of the stored object. */
  fileExt: string;
  /** The SHA-256 of the bytes. */
  digest: string;
  /** True for a file in the file library, which allows more formats than boards do. */
  isLibraryFile: boolean;
}

interface ReadBatch {
  boardId: ProjectId;
  scope: AccountScope;
  reads: Map<string, PromiseWithResolvers<TeamAssetReadGrant>>;
  timer: NodeJS.Timeout;
}

const refusal = z.strictObject({
  assetId: sha256Hex,
  error: z.string().regex(/^team_[a-z0-9_]{1,96}$/),
  status: z.union([403, 404, 409, 410, 503].map((status) => z.literal(status))),
});
const grant = z.strictObject({
  success: z.literal(true),
  assetId: sha256Hex,
  url: z.string(),
  expiresInSeconds: z.literal(READ_TARGET_SECONDS),
  checksumSha256: sha256Hex.optional(),
});
const batchAnswer = z.strictObject({ success: z.literal(true), results: z.array(z.union([refusal, grant])) });

export function createReadAuthorizations({ requestJson, env }: ClientParts) {
  const open = new Map<string, ReadBatch>();

  async function flush(key: string): Promise<void> {
    const batch = open.get(key);
    if (!batch) return;
    open.delete(key);
    clearTimeout(batch.timer);
    const { boardId, reads } = batch;
    try {
      const account = guardAccount(batch.scope);
      const assetIds = [...reads.keys()];
      const answer = await requestJson(TEAM_READ_BATCH_ROUTE, {
        method: 'POST',
        body: { boardId, assetIds },
        expectedAccountScope: account.scope,
      });
      account.assertCurrent();
      const results = readResults(answer, assetIds, resolveSignedHost(env));
      for (const [index, read] of [...reads.values()].entries()) {
        const result = results[index];
        if (result instanceof Error) read.reject(result);
        else if (result) read.resolve(result);
      }
    } catch (error) {
      for (const read of reads.values()) read.reject(error);
    }
  }

  return {
    authorize(boardId: ProjectId, assetId: string, scope: AccountScope): Promise<TeamAssetReadGrant> {
      const key = JSON.stringify([scope.userId, scope.generation, boardId]);
      let batch = open.get(key);
      if (!batch) {
        batch = { boardId, scope, reads: new Map(), timer: setTimeout(() => void flush(key), BATCH_WINDOW_MS) };
        open.set(key, batch);
      }
      const read = batch.reads.get(assetId) ?? Promise.withResolvers<TeamAssetReadGrant>();
      batch.reads.set(assetId, read);
      if (batch.reads.size === MAX_READ_BATCH) void flush(key);
      return read.promise;
    },
  };
}

/**
 * Returns the results in the order of the requested ids. One invalid result rejects the whole batch, because it can't
 * be assigned to an id.
 */
function readResults(answer: unknown, assetIds: readonly string[], host: string): (TeamAssetReadGrant | Error)[] {
  const invalid = () => clientError('team_asset_desktop_read_response_invalid');
  const { data } = batchAnswer.safeParse(answer);
  if (data?.results.length !== assetIds.length) throw invalid();
  return data.results.map((result, index) => {
    if (result.assetId !== assetIds[index]) throw invalid();
    if ('error' in result) return codedError(result.error, { status: result.status });
    const read = readGrant(result, host);
    if (!read) throw invalid();
    return read;
  });
}

/** Checks that the signed URL leads to the requested asset, and that it expires soon. */
function readGrant({ url, assetId, checksumSha256 }: z.output<typeof grant>, host: string): TeamAssetReadGrant | null {
  const path = signedPath(url, host);
  if (path === null) return null;
  const { pathname, searchParams } = new URL(url);
  const object = path === pathname ? parseAssetReadPhysicalKey(path.slice(1), { assetId }) : null;
  if (!object || searchParams.get('X-Amz-Expires') !== String(READ_TARGET_SECONDS)) return null;
  const isLibraryFile = checksumSha256 !== undefined;
  return { url, fileExt: object.fileExt, digest: checksumSha256 ?? assetId, isLibraryFile };
}

/** Reads team assets. Every read is authorized again; the bytes then come from the disk cache or the object store. */
import { z } from 'zod';
import { hasImageMagicForMime } from '../../../../shared/assets/imageSignatures.ts';
import { MAX_ASSET_BYTES, MAX_TEAM_VIDEO_BYTES } from '../../../../shared/limits.ts';
import { readExact } from '../../../../shared/records/exactRecord.ts';
import { sha256Hex } from '../../../../shared/records/shapes.ts';
import { MIME_BY_EXT } from '../../../../shared/teamAssets/uploadV2Values.ts';
import { sha256Of } from '../../../utils/contentHash.ts';
import type { TeamAssetAuthorization, TeamAssetBytes, TeamAssetReadInput } from '../clientContract.ts';
import type { TeamAssetByteCache } from './byteCache.ts';
import { createReadAuthorizations, type TeamAssetReadGrant } from './readAuthorizations.ts';
import { type ClientParts, clientError, type FetchBytes, guardAccount, hasVideoMagic, teamText } from './rules.ts';

/**
 * Library files may also be GIF or BMP. Board assets are checked against `MIME_BY_EXT` alone.
 */
const LIBRARY_MIME_BY_EXT: Readonly<Record<string, string>> = {
  ...MIME_BY_EXT,
  gif: 'image/gif',
  bmp: 'image/bmp',
};

const readInput = z.strictObject({
  boardId: teamText,
  assetId: sha256Hex,
  expectedAccountScope: z.custom<TeamAssetReadInput['expectedAccountScope']>(),
  authorizeOnly: z.boolean().optional(),
});

interface ReadBytes {
  buffer: Uint8Array;
  mimeType: string;
}

/**
 * All reads of one client share this instance of the authorizations, because requests can only be
 * batched within it.
 */
export function createTeamAssetReads({ cache, ...parts }: ClientParts & { cache: TeamAssetByteCache | null }) {
  const authorizations = createReadAuthorizations(parts);

  // The literal `true` or `false` selects the result type; the third overload accepts a flag known
  // only at runtime.
  function read(input: TeamAssetReadInput & { authorizeOnly: true }): Promise<TeamAssetAuthorization>;
  function read(input: TeamAssetReadInput & { authorizeOnly?: false }): Promise<TeamAssetBytes>;
  function read(
    input: TeamAssetReadInput & { authorizeOnly?: boolean },
  ): Promise<TeamAssetBytes | TeamAssetAuthorization>;
  async function read(input: TeamAssetReadInput & { authorizeOnly?: boolean }) {
    const { boardId, assetId, expectedAccountScope, authorizeOnly } = readExact(readInput, input, () =>
      clientError('team_asset_desktop_input_invalid'),
    );
    // The account can change during any `await` below, so the guard is asked again after each one,
    // before the result is used or returned.
    const account = guardAccount(expectedAccountScope);
    const grant = await authorizations.authorize(boardId, assetId, account.scope);
    account.assertCurrent();
    // Answers from the grant alone, without touching the cache or the object store.
    if (authorizeOnly) return Object.freeze({ assetId, authorized: true as const });

    const entry = { userId: account.scope.userId ?? '', boardId, assetId };
    const cached = await cache?.read(entry);
    account.assertCurrent();
    // The cached bytes are checked against the fresh grant, because the cache key contains the
    // asset id but not the checksum, which can differ from the id for library files.
    if (cached && (await isSound(cached, grant))) {
      account.assertCurrent();
      return Object.freeze({ assetId, ...cached });
    }
    // An entry that fails the check is dropped, and the read continues as if nothing had been
    // cached.
    if (cached) await cache?.remove(entry);
    account.assertCurrent();

    const fetched = await fetchObject(
      parts.fetch,
      grant.url,
      grant.fileExt === 'mp4' ? MAX_TEAM_VIDEO_BYTES : MAX_ASSET_BYTES,
    );
    account.assertCurrent();
    // Must come before the write, so that mismatched bytes never reach the cache.
    if (!(await isSound(fetched, grant))) throw clientError('team_asset_desktop_read_mismatch');
    // The result is ignored, since caching is optional. The cache header accepts only PNG, JPEG
    // and WebP, so MP4, GIF and BMP files are downloaded on every read.
    await cache?.write(entry, fetched);
    account.assertCurrent();
    return Object.freeze({ assetId, ...fetched });
  }
  return read;
}

/** Returns whether the bytes match the asset's checksum and the declared format. */
async function isSound({ buffer, mimeType }: ReadBytes, grant: TeamAssetReadGrant): Promise<boolean> {
  const { fileExt, digest, isLibraryFile } = grant;
  // For a board asset the digest is the asset id itself; for a library file it is the checksum
  // that the server sent.
  if (buffer.length < 1 || (await sha256Of(buffer)) !== digest) return false;
  // Videos return here, because the image size limit and signatures below don't apply to them.
  if (fileExt === 'mp4') return mimeType === 'video/mp4' && hasVideoMagic(buffer);
  // A library file must have exactly the type of its extension: a `gif` declared as `image/png`
  // fails. For a board image, any type in `MIME_BY_EXT` is enough, whatever its extension.
  if (isLibraryFile && LIBRARY_MIME_BY_EXT[fileExt] !== mimeType) return false;
  const isKnown = isLibraryFile || Object.values(MIME_BY_EXT).some((known) => known === mimeType);
  return isKnown && buffer.length <= MAX_ASSET_BYTES && hasImageMagicForMime(buffer, mimeType);
}

export async function fetchObject(fetch: FetchBytes, url: string, maxBytes: number): Promise<ReadBytes> {
  // A redirect makes the request fail, so the bytes can't come from a host other than the one
  // checked for the grant.
  const response = await fetch(url, { redirect: 'error' });
  if (!response.ok || !response.body) {
    // Cancelling the unread body releases the connection.
    await response.body?.cancel();
    throw clientError('team_asset_desktop_read_failed', { status: response.status });
  }
  const buffer = await readBoundedResponseBody(response, response.body, maxBytes);
  // Parameters and case are dropped: `Image/PNG; charset=x` becomes `image/png`.
  const mimeType = response.headers.get('content-type')?.split(';', 1)[0]?.trim().toLowerCase() ?? '';
  return { buffer, mimeType };
}

/** Never reads more bytes than the server has announced. */
async function readBoundedResponseBody(
  response: Response,
  body: ReadableStream<Uint8Array>,
  maxBytes: number,
): Promise<Uint8Array> {
  const mismatch = () => clientError('team_asset_desktop_read_mismatch');
  const announced = response.headers.get('content-length') ?? '';
  // A missing, zero or malformed length becomes Infinity, which exceeds the limit and is refused
  // before any memory is allocated.
  const length = /^[1-9]\d*$/.test(announced) ? Number(announced) : Infinity;
  if (length > maxBytes) {
    await body.cancel();
    throw mismatch();
  }
  // This memory is not cleared. It is returned only if the chunks have filled it completely, which
  // the last check ensures.
  const bytes = Buffer.allocUnsafeSlow(length);
  let received = 0;
  // Leaving the loop early cancels the stream.
  for await (const chunk of body) {
    // Checked before copying: with 10 bytes announced and 8 received, a chunk of 3 would make 11
    // and is rejected.
    if (received + chunk.length > length) throw mismatch();
    bytes.set(chunk, received);
    received += chunk.length;
  }
  // Catches a body that ended too early, which would leave uninitialized bytes at the end.
  if (received !== length) throw mismatch();
  return bytes;
}

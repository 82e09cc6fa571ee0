/**
 * Reads assets from the object store. For every read, the API server checks whether the account may read the asset,
 * either as its own or through a board, and signs a URL that is valid for one minute.
 */
import { z } from 'zod';
import { isContentAddressed } from '../../../../../shared/assets/assetReadPhysicalKey.ts';
import { withDeadline } from '../../../../../shared/async/deadline.ts';
import { createPermits } from '../../../../../shared/async/permits.ts';
import { codedError, codeOf } from '../../../../../shared/errors/codedError.ts';
import { plainText, sha256Hex } from '../../../../../shared/records/shapes.ts';
import {
  type AccountScope,
  type AuthSessionProvider,
  authSessionProvider,
} from '../../../../supabase/auth/authSessionProvider.ts';
import { httpFetch } from '../../../../utils/http.ts';
import { createStallTimer } from '../../../../utils/stallTimer.ts';
import { requestJson as defaultTransport, type RequestJson } from '../../../ai/server/paidAiServerClient.ts';
import { accountScope } from '../upload/assetUploadShapes.ts';
import {
  ASSET_READ_PRESIGN_TTL_SECONDS,
  type AssetOwner,
  objectKeyFromUrl,
  resolveSignedUrlPolicy,
  type SignedUrlSettings,
} from './signedReadAddress.ts';

export interface AssetReadRequest {
  assetId: string;
  expectedAccountScope: AccountScope;
  /** The board that permits the read. Without it, the asset must belong to the account. */
  sharedBoardId?: string | null;
}

export interface AssetReadFailure {
  ok: false;
  error: string;
  routeUnavailable?: true;
  notFound?: true;
  /** "registry" means that the asset does not exist for this account, "object" that its bytes are missing. */
  missingKind?: 'registry' | 'object';
}

export interface AssetAuthorization {
  ok: true;
  fileExt: string;
}

export interface AssetBytes {
  ok: true;
  buffer: Uint8Array<ArrayBuffer>;
  contentType: string | null;
  fileExt: string;
  size: number;
  /** True if the asset id is the SHA-256 of the bytes, false for original files in the file library. */
  contentAddressed: boolean;
}

export interface AssetReadPresignOptions extends SignedUrlSettings {
  requestJson?: RequestJson;
  fetch?: typeof httpFetch;
  accountScopeProvider?: Pick<AuthSessionProvider, 'isAccountScopeCurrent'>;
  timeoutMs?: number;
}

export type AssetReadPresignClient = ReturnType<typeof createAssetReadPresignClient>;

/** The unread response of the object store. */
export interface OpenedAsset {
  ok: true;
  /** True if the asset belongs to the account, also if it was read through a board. */
  isOwn: boolean;
  response: Response;
}

interface SignedRead {
  ok: true;
  url: string;
  fileExt: string;
  contentAddressed: boolean;
  isOwn: boolean;
}

export const ASSET_READ_PRESIGN_ROUTE = '/api/assets/read-presign';
/** More simultaneous requests would only wait in the server's database and slow each other down. */
export const ASSET_READ_MAX_CONCURRENT_PRESIGN_REQUESTS = 4;
export const ASSET_READ_FETCH_TIMEOUT_MS = 60_000;
const ASSET_READ_MAX_SIGNED_FETCH_ATTEMPTS = 2;
const REFUSALS = ['http_401', 'http_403'];
const ROUTE_MISSING = JSON.stringify({ error: 'not_found' });

/** The id of a board that permits reading its images. */
export const sharingBoardId = plainText.max(200);
const readRequest = z.object({
  assetId: z.string().trim().pipe(sha256Hex),
  expectedAccountScope: accountScope,
  sharedBoardId: sharingBoardId.nullish(),
});

const signed = {
  success: z.literal(true),
  url: z.string().min(1),
  expiresInSeconds: z.literal(ASSET_READ_PRESIGN_TTL_SECONDS),
};
const owned = {
  ...signed,
  assetOwnerUserId: z.string().nullable(),
  assetOwnerOrganizationId: z.string().nullish(),
};
const ownAnswer = z.union([
  z.strictObject(signed).transform((answer) => ({ ...answer, owner: null })),
  z.strictObject(owned).transform(withOwner),
]);
const boardAnswer = z.strictObject({ ...owned, boardId: z.string() }).transform(withOwner);

/** Expected errors are returned, not thrown. */
export function createAssetReadPresignClient({
  requestJson = defaultTransport,
  fetch = httpFetch,
  accountScopeProvider: accounts = authSessionProvider,
  timeoutMs = ASSET_READ_FETCH_TIMEOUT_MS,
  ...settings
}: AssetReadPresignOptions = {}) {
  const policy = resolveSignedUrlPolicy(settings);
  const presignRequests = createPermits(ASSET_READ_MAX_CONCURRENT_PRESIGN_REQUESTS);

  async function presign(input: AssetReadRequest): Promise<SignedRead | AssetReadFailure> {
    const request = readRequest.safeParse(input);
    if (!request.success) return failure('asset_read_client_input_invalid');
    const { assetId, expectedAccountScope: scope, sharedBoardId } = request.data;
    if (!accounts.isAccountScopeCurrent(scope)) return failure('auth_account_changed');
    const body = sharedBoardId ? { assetId, boardId: sharedBoardId } : { assetId };
    let answer: unknown;
    try {
      answer = await presignRequests.run(() =>
        requestJson(ASSET_READ_PRESIGN_ROUTE, { method: 'POST', body, expectedAccountScope: scope }),
      );
    } catch (error) {
      return presignFailure(error);
    }
    if (!accounts.isAccountScopeCurrent(scope)) return failure('auth_account_changed');
    return readAnswer(answer, request.data) ?? failure('asset_read_presign_response_invalid');
  }

  function readAnswer(answer: unknown, request: z.output<typeof readRequest>): SignedRead | null {
    const { assetId, expectedAccountScope, sharedBoardId } = request;
    const schema = sharedBoardId ? boardAnswer : ownAnswer;
    const { data } = schema.safeParse(answer);
    if (!data || !policy || ('boardId' in data && data.boardId !== sharedBoardId)) return null;
    const own = { userId: expectedAccountScope.userId, organizationId: null };
    const owner = data.owner ?? own;
    const object = objectKeyFromUrl(data.url, { policy, assetId, owner });
    if (!object) return null;
    return {
      ok: true,
      url: data.url,
      fileExt: object.fileExt,
      contentAddressed: isContentAddressed(object),
      isOwn: owner.userId === own.userId,
    };
  }

  async function fetchObject({ url, fileExt, contentAddressed }: SignedRead): Promise<AssetBytes | AssetReadFailure> {
    // Several images are read at once, and can take minutes on a slow connection.
    const { signal, watch, stop } = createStallTimer(timeoutMs, () => codedError('asset_read_signed_fetch_timeout'));
    try {
      const response = await fetch(url, { headers: { Accept: 'application/octet-stream' }, redirect: 'error', signal });
      const { status } = response;
      if (status >= 200 && status < 300 && response.body) {
        const buffer = new Uint8Array(await new Response(watch(response.body)).arrayBuffer());
        const contentType = response.headers.get('content-type')?.split(';', 1)[0]?.trim().toLowerCase() || null;
        return { ok: true, buffer, contentType, fileExt, size: buffer.length, contentAddressed };
      }
      await response.body?.cancel();
      if (status === 404) return { ...failure('not_found'), notFound: true, missingKind: 'object' };
      return failure(`http_${status}`);
    } catch {
      return failure(signal.aborted ? 'asset_read_signed_fetch_timeout' : 'asset_read_signed_fetch_failed');
    } finally {
      stop();
    }
  }

  return Object.freeze({
    async authorizeAsset(request: AssetReadRequest): Promise<AssetAuthorization | AssetReadFailure> {
      const read = await presign(request);
      return read.ok ? { ok: true, fileExt: read.fileExt } : read;
    },

    /** For players that read a video in parts. The timeout ends when the response begins. */
    async openAsset(
      request: AssetReadRequest,
      { range }: { range: string | null },
    ): Promise<OpenedAsset | AssetReadFailure> {
      const read = await presign(request);
      if (!read.ok) return read;
      const headers = { Accept: 'application/octet-stream', ...(range && { Range: range }) };
      const response = await withDeadline((signal) => fetch(read.url, { headers, redirect: 'error', signal }), {
        ms: timeoutMs,
        code: 'asset_read_signed_fetch_timeout',
      }).catch(() => null);
      if (!accounts.isAccountScopeCurrent(request.expectedAccountScope)) return failure('auth_account_changed');
      return response ? { ok: true, isOwn: read.isOwn, response } : failure('asset_read_signed_fetch_failed');
    },

    async readAsset(request: AssetReadRequest): Promise<AssetBytes | AssetReadFailure> {
      for (let attempt = 1; ; attempt += 1) {
        const read = await presign(request);
        if (!read.ok) return read;
        const object = await fetchObject(read);
        if (!accounts.isAccountScopeCurrent(request.expectedAccountScope)) return failure('auth_account_changed');
        // The URL may have expired on the way, so request a new one.
        const isRefused = !object.ok && REFUSALS.includes(object.error);
        if (!isRefused || attempt === ASSET_READ_MAX_SIGNED_FETCH_ATTEMPTS) return object;
      }
    },
  });
}

function withOwner<Answer extends { assetOwnerUserId: string | null; assetOwnerOrganizationId?: string | null }>({
  assetOwnerUserId,
  assetOwnerOrganizationId,
  ...answer
}: Answer) {
  const owner: AssetOwner = { userId: assetOwnerUserId, organizationId: assetOwnerOrganizationId ?? null };
  return { ...answer, owner };
}

function presignFailure(error: unknown): AssetReadFailure {
  const code = codeOf(error)?.trim() || 'asset_read_presign_failed';
  const { status, payload } = (error ?? {}) as { status?: unknown; payload?: unknown };
  if (status !== 404) return failure(code);
  if (code === 'asset_read_not_found') return { ...failure('not_found'), notFound: true, missingKind: 'registry' };
  const isRouteMissing = code === 'not_found' && JSON.stringify(payload) === ROUTE_MISSING;
  return isRouteMissing ? { ...failure('asset_read_route_unavailable'), routeUnavailable: true } : failure(code);
}

function failure(error: string): AssetReadFailure {
  return { ok: false, error };
}

let shared: AssetReadPresignClient | null = null;

/**
 * The whole process shares one client, so that the limit of simultaneous requests applies to all. It is created late,
 * because its settings are loaded during startup.
 */
function client(): AssetReadPresignClient {
  shared ??= createAssetReadPresignClient();
  return shared;
}

export const authorizeAsset: AssetReadPresignClient['authorizeAsset'] = (request) => client().authorizeAsset(request);
export const readAsset: AssetReadPresignClient['readAsset'] = (request) => client().readAsset(request);
export const openAsset: AssetReadPresignClient['openAsset'] = (...request) => client().openAsset(...request);

/** Downloads the catalog's media from the public host, over HTTPS and without credentials. */
import { withDeadline } from '../../../../shared/async/deadline.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { httpFetch } from '../../../utils/http.ts';
import { isAllowedOnlineMediaKey, isVersionedOnlineLibraryMediaKey } from './mediaKeys.ts';

/**
 * Failures come back as a value with a short error text, so callers test ok instead of catching.
 */
export type PublicMedia =
  { ok: true; buffer: Uint8Array; contentType: string | null; size: number } | { ok: false; error: string };

interface MediaVersion {
  /** The version of the item. It is added to the URL, so that no proxy cache returns outdated bytes. */
  updatedAt?: string | null | undefined;
}

const PUBLIC_ONLINE_LIBRARY_MEDIA_FETCH_TIMEOUT_MS = 60_000;
/**
 * Two redirects allow up to three requests for one download.
 */
const MAX_PUBLIC_ONLINE_LIBRARY_MEDIA_REDIRECTS = 2;
const HEADERS = { 'user-agent': 'Tarvexbrd/1.0 online-library-media' };
/** Used if no host is configured. */
const DEFAULT_ORIGIN = 'https://media.tarvexbrd.app';

export async function fetchPublicOnlineLibraryMedia(
  key: string,
  { updatedAt }: MediaVersion = {},
  {
    request = httpFetch,
    timeoutMs = PUBLIC_ONLINE_LIBRARY_MEDIA_FETCH_TIMEOUT_MS,
  }: { request?: typeof httpFetch; timeoutMs?: number } = {},
): Promise<PublicMedia> {
  const address = buildPublicOnlineLibraryMediaUrl(key, { updatedAt });
  if (!address) return { ok: false, error: 'invalid_online_library_media_key' };
  try {
    // One deadline covers all redirects and the reading of the body, not each request separately.
    return await withDeadline((signal) => follow(address, request, signal), { ms: timeoutMs, code: 'timeout' });
  } catch (error) {
    // Node's fetch often reports a network failure as a general error with the real code in its
    // cause. A code on the error itself comes first, then that of the cause, then the message.
    // ECONNREFUSED becomes "econnrefused".
    const cause = (error as { cause?: unknown } | null)?.cause;
    return {
      ok: false,
      error: (codeOf(error) ?? codeOf(cause))?.toLowerCase() ?? (messageOf(error) || 'request_failed'),
    };
  }
}

/** Creates an error whose message contains the reason. The code is the same for all reasons. */
export function mediaFailure(reason: string): Error {
  return codedError('r2_download_failed', { message: `r2_download_failed: ${reason || 'unknown'}` });
}

export function buildPublicOnlineLibraryMediaUrl(key: string, { updatedAt }: MediaVersion = {}): string | null {
  const normalized = key.replaceAll('\\', '/');
  // The check runs on the key with forward slashes, the same form that goes into the URL.
  if (!isAllowedOnlineMediaKey(normalized)) return null;
  // A blank setting counts as not set. Slashes at the end are removed because one is added below.
  const origin = (process.env.R2_PUBLIC_URL_BASE?.trim() || DEFAULT_ORIGIN).replace(/\/+$/, '');
  // Each part is encoded on its own so that the slashes between them survive: "a b/c#1.png"
  // becomes "a%20b/c%231.png".
  const path = normalized.split('/').map(encodeURIComponent).join('/');
  // A key that already contains a version needs no query.
  const version =
    updatedAt && !isVersionedOnlineLibraryMediaKey(normalized) ? `?v=${encodeURIComponent(updatedAt)}` : '';
  return `${origin}/${path}${version}`;
}

async function follow(first: string, request: typeof httpFetch, signal: AbortSignal): Promise<PublicMedia> {
  // URL.parse returns null for an invalid address instead of throwing, and the loop turns that
  // into an error value.
  let address = URL.parse(first);
  for (let redirects = 0; ; redirects += 1) {
    if (!address) return { ok: false, error: redirects ? 'invalid_redirect_url' : 'invalid_public_url' };
    if (address.protocol !== 'https:') {
      return { ok: false, error: redirects ? 'redirect_https_required' : 'https_required' };
    }
    // Redirects are followed by hand so that every new address passes the HTTPS check above before
    // it is requested.
    const response = await request(address, { redirect: 'manual', headers: HEADERS, signal });
    const location = response.status >= 300 && response.status < 400 ? response.headers.get('location') : null;
    if (response.status === 200) {
      const buffer = new Uint8Array(await response.arrayBuffer());
      return { ok: true, buffer, contentType: response.headers.get('content-type'), size: buffer.length };
    }
    // The body of a redirect or an error is not needed, and canceling it frees the connection.
    await response.body?.cancel();
    if (location === null) return { ok: false, error: `http_${response.status}` };
    // Reached with redirects at 2 when the third response is yet another redirect.
    if (redirects === MAX_PUBLIC_ONLINE_LIBRARY_MEDIA_REDIRECTS) return { ok: false, error: 'redirect_limit' };
    // The location may be relative, so it is resolved against the current address.
    address = URL.parse(location, address);
  }
}

/**
 * Downloads a file from a URL that a window names. Such URLs come from boards and server answers, so they may lead to
 * the web and to the configured servers, but not into the local network.
 */
import { type LookupAllOptions, lookup } from 'node:dns';
import { isIP, type LookupFunction } from 'node:net';
import { pipeline } from 'node:stream/promises';
import { codedError } from '../../../shared/errors/codedError.ts';
import { createPool, httpFetch } from '../../utils/http.ts';
import { objectStoreDomain } from '../../utils/objectStoreDomain.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import { isBlockedIp } from './assets/web/publicAddresses.ts';

/**
 * The first request counts as round 0, so up to five redirects are followed with six requests, and
 * a sixth redirect ends in `download_redirect_limit`.
 */
const MAX_REDIRECTS = 5;
const SERVER_SETTINGS = ['PAID_AI_SERVER_BASE_URL', 'PUBLIC_API_BASE_URL', 'SUPABASE_URL', 'R2_PUBLIC_URL_BASE'];

/** Checks the address when the connection is opened, because the DNS entry may change after an earlier check. */
const lookUpPublicAddress: LookupFunction = (hostname, options, callback) => {
  // `all: true` overrides what the connection asked for, so that a host with one blocked address
  // among several is refused as a whole.
  lookup(hostname, { ...options, all: true } as LookupAllOptions, (error, addresses) => {
    const isBlocked = !error && addresses.some(({ address }) => isBlockedIp(address));
    const failure = isBlocked ? codedError('download_address_blocked') : error;
    // The connection expects the form that it asked for: a list, or one address with its family.
    // After an error there may be no addresses, hence the optional access.
    if (options.all) callback(failure, addresses);
    else callback(failure, addresses?.[0]?.address ?? '', addresses?.[0]?.family);
  });
};
const publicPool = createPool({ connect: { lookup: lookUpPublicAddress } });

export async function downloadToFile(
  url: string,
  file: string,
  { maxBytes, isServer = isConfiguredServer }: { maxBytes: number; isServer?: (address: URL) => boolean },
): Promise<void> {
  const response = await requestFile(url, isServer);
  if (!response.ok || !response.body) throw new Error(`Download failed: ${response.status}`);
  // `pipeline` closes both streams on failure but doesn't delete what has already been written to
  // `file`.
  await pipeline(upTo(maxBytes, response.body), files.createWriteStream(file));
}

async function* upTo(maxBytes: number, body: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
  let received = 0;
  for await (const chunk of body) {
    // Counts before passing a chunk on. With a limit of 10, two chunks of 6 bytes write the first
    // and fail at 12, while exactly 10 bytes are accepted.
    received += chunk.length;
    if (received > maxBytes) throw codedError('download_buffer_too_large');
    yield chunk;
  }
}

async function requestFile(url: string, isServer: (address: URL) => boolean): Promise<Response> {
  let address = URL.parse(url);
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
    if (!address || !['http:', 'https:'].includes(address.protocol)) throw codedError('download_address_invalid');
    const isOwn = isServer(address);
    const host = address.hostname.replace(/^\[|\]$/g, '');
    // A literal IP address is never looked up, so the check in the pool would miss it. The
    // brackets of an IPv6 host are removed above because `isIP` doesn't recognize them.
    if (!isOwn && isIP(host) && isBlockedIp(host)) throw codedError('download_address_blocked');
    // Redirects are followed by hand so that each new address passes the same checks, and the pool
    // is chosen again for it.
    const response = await httpFetch(address, { redirect: 'manual', ...(!isOwn && { pool: publicPool }) });
    const location = response.status >= 300 && response.status < 400 ? response.headers.get('location') : null;
    if (!location) return response;
    await response.body?.cancel();
    // A relative location is resolved against the current address. One that can't be parsed
    // becomes null, which the next round refuses.
    address = URL.parse(location, address);
  }
  throw codedError('download_redirect_limit');
}

function isConfiguredServer({ origin, hostname }: URL): boolean {
  // A setting that isn't a valid URL gives undefined, which equals no origin.
  const servers = SERVER_SETTINGS.map((name) => URL.parse(process.env[name]?.trim() ?? '')?.origin);
  return servers.includes(origin) || hostname.endsWith(`.${objectStoreDomain()}`);
}

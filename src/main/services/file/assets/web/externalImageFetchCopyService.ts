/**
 * Downloads an image from a URL in a request from a window or in an answer of a server. The connection goes to exactly
 * the IP address that was checked, so that a second DNS lookup can't lead into the local network.
 */
import { lookup as resolveName } from 'node:dns/promises';
import type { IncomingMessage } from 'node:http';
import { request as sendHttps } from 'node:https';
import type { LookupFunction } from 'node:net';
import { hasImageMagicForMime } from '../../../../../shared/assets/imageSignatures.ts';
import { withDeadline } from '../../../../../shared/async/deadline.ts';
import { type CodedError, codedError, codeOf } from '../../../../../shared/errors/codedError.ts';
import { MAX_ASSET_BYTES } from '../../../../../shared/limits.ts';
import { readMappedHost } from '../../../../utils/http.ts';
import { isBlockedIp } from './publicAddresses.ts';

export interface ExternalImage {
  buffer: Buffer<ArrayBuffer>;
  /** The type according to the content. */
  mimeType: string;
  sizeBytes: number;
  /** The URL after all redirects. */
  finalUrl: string;
}

export interface ExternalImageOptions {
  maxRedirects?: number;
  maxBytes?: number;
  /** The maximum time without any data on the connection. */
  connectTimeoutMs?: number;
  /** Starts again for each redirect. */
  totalTimeoutMs?: number;
  lookup?: (host: string) => Promise<HostAddress[]>;
  request?: typeof sendHttps;
}

export interface HostAddress {
  address: string;
  family: number;
}

interface ImageServer {
  host: string;
  target: HostAddress;
  port: number;
  /** Replaces the trusted certificate authorities. */
  ca: string | undefined;
}

type Answer = Pick<ExternalImage, 'buffer' | 'mimeType'> | { location: string };

export const MAX_REDIRECTS = 3;
export const CONNECT_TIMEOUT_MS = 5_000;
export const TOTAL_TIMEOUT_MS = 15_000;
export const ALLOWED_IMAGE_TYPES = Object.freeze(['image/png', 'image/jpeg', 'image/jpg', 'image/webp', 'image/gif']);

const SIGNED_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp'];
const HEADERS = {
  accept: 'image/png,image/jpeg,image/webp,image/gif',
  'user-agent': 'Tarvexbrd/1.0 external-image-copy',
};

/** Windows show these messages unchanged. */
const MESSAGES = {
  invalid_external_image_url: 'External image URL is invalid.',
  external_image_https_required: 'Only HTTPS image URLs can be copied.',
  external_image_host_required: 'External image URL host is required.',
  external_image_dns_empty: 'External image host did not resolve.',
  external_image_private_ip_blocked: 'External image URL resolved to a blocked address.',
  external_image_remote_ip_mismatch: 'External image connection address changed after validation.',
  external_image_type_blocked: 'External URL did not return an allowed image type.',
  external_image_length_invalid: 'External image response length is invalid.',
  external_image_too_large: 'External image is too large.',
  external_image_magic_blocked: 'External URL body is not an allowed image.',
  external_image_type_mismatch: 'External image content type does not match its bytes.',
  external_image_timeout: 'External image request timed out.',
  external_image_connect_timeout: 'External image connection timed out.',
  external_image_redirect_limit: 'External image redirected too many times.',
};

export async function fetchExternalImageBuffer(
  { url }: { url: string },
  options: ExternalImageOptions = {},
): Promise<ExternalImage> {
  const { maxRedirects = MAX_REDIRECTS } = options;
  let address = assertHttpsUrl(url);
  for (let redirects = 0; ; redirects += 1) {
    const answer = await requestExternalImage(address, options);
    if ('buffer' in answer) return { ...answer, sizeBytes: answer.buffer.length, finalUrl: address.href };
    if (redirects === maxRedirects) throw failure('external_image_redirect_limit');
    address = assertHttpsUrl(new URL(answer.location, address).href);
  }
}

export function assertHttpsUrl(text: string): URL {
  const address = URL.parse(String(text ?? '').trim());
  if (!address) throw failure('invalid_external_image_url');
  if (address.protocol !== 'https:') throw failure('external_image_https_required');
  if (!address.hostname) throw failure('external_image_host_required');
  return address;
}

/** Throws if any address of the host is blocked, because it is unknown which of them a connection would use. */
export async function resolvePublicAddress(host: string, lookup = lookUpHost): Promise<HostAddress> {
  const addresses = await lookup(host);
  const [first] = addresses;
  if (!first) throw failure('external_image_dns_empty');
  if (addresses.some((found) => isBlockedIp(found.address))) throw failure('external_image_private_ip_blocked');
  return first;
}

/** Sends one request to one URL, after checking its host. */
export async function requestExternalImage(address: URL, options: ExternalImageOptions = {}): Promise<Answer> {
  const host = address.hostname.replace(/^\[|\]$/g, '');
  // The configured object store may run on this computer.
  const mapped = readMappedHost(host);
  const target = mapped ? { address: mapped.address, family: 4 } : await resolvePublicAddress(host, options.lookup);
  const server = { host, target, port: mapped?.port ?? (Number(address.port) || 443), ca: mapped?.ca };
  try {
    return await withDeadline((signal) => exchange(address, { server, signal }, options), {
      ms: options.totalTimeoutMs || TOTAL_TIMEOUT_MS,
      code: 'external_image_timeout',
    });
  } catch (error) {
    throw codeOf(error) === 'external_image_timeout' ? failure('external_image_timeout') : error;
  }
}

async function exchange(
  address: URL,
  { server, signal }: { server: ImageServer; signal: AbortSignal },
  { request = sendHttps, connectTimeoutMs, maxBytes }: ExternalImageOptions,
): Promise<Answer> {
  const { host, target, port, ca } = server;
  const call = request({
    hostname: host,
    port,
    ca,
    path: address.pathname + address.search,
    headers: HEADERS,
    signal,
    agent: false, // An open connection might lead to an address that was checked for another request.
    lookup: createPinnedLookup(target),
    timeout: connectTimeoutMs || CONNECT_TIMEOUT_MS,
  });
  const stalled = new Promise<never>((_resolve, reject) => {
    call.once('timeout', () => {
      reject(failure('external_image_connect_timeout'));
      call.destroy();
    });
  });
  const answered = new Promise<IncomingMessage>((resolve, reject) => {
    call.once('response', resolve);
    call.on('error', reject);
  });
  call.end();
  return Promise.race([
    stalled,
    answered.then((response) => readAnswer(response, target, maxBytes || MAX_ASSET_BYTES)),
  ]);
}

async function readAnswer(response: IncomingMessage, target: HostAddress, maxBytes: number): Promise<Answer> {
  try {
    const { statusCode: status = 0, headers } = response;
    const peer = response.socket.remoteAddress;
    if (peer && normalizeIpAddress(peer) !== normalizeIpAddress(target.address))
      throw failure('external_image_remote_ip_mismatch');
    if (status >= 300 && status < 400 && headers.location) return { location: headers.location };
    if (status < 200 || status >= 300) {
      const message = `External image request failed with status ${status}.`;
      throw codedError('external_image_http_error', { message });
    }
    assertAllowedContentHeaders(headers, maxBytes);
    const buffer = await readBody(response, maxBytes);
    const mimeType = detectImageMime(buffer);
    if (!mimeType) throw failure('external_image_magic_blocked');
    if (mimeType !== normalizeMimeType(headers['content-type'])) throw failure('external_image_type_mismatch');
    return { buffer, mimeType };
  } finally {
    response.destroy();
  }
}

export function assertAllowedContentHeaders(headers: IncomingMessage['headers'], maxBytes = MAX_ASSET_BYTES): void {
  if (!ALLOWED_IMAGE_TYPES.includes(normalizeMimeType(headers['content-type']))) {
    throw failure('external_image_type_blocked');
  }
  const length = Number(headers['content-length'] || 0);
  if (!Number.isFinite(length) || length < 0) throw failure('external_image_length_invalid');
  if (length > maxBytes) throw failure('external_image_too_large');
}

async function readBody(response: IncomingMessage, maxBytes: number): Promise<Buffer<ArrayBuffer>> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of response as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size > maxBytes) throw failure('external_image_too_large');
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

export function detectImageMime(bytes: Uint8Array): string | null {
  if (bytes.length < 4) return null;
  return SIGNED_TYPES.find((type) => hasImageMagicForMime(bytes, type)) ?? null;
}

/** Returns the type in lower case without parameters, and with a single name for JPEG. */
export function normalizeMimeType(value: string | null | undefined): string {
  const type = (value ?? '').split(';', 1).join('').trim().toLowerCase();
  return type === 'image/jpg' ? 'image/jpeg' : type;
}

function lookUpHost(host: string): Promise<HostAddress[]> {
  return resolveName(host, { all: true, order: 'ipv4first' });
}

/** Makes a connection use the checked IP address, even if the DNS entry has changed since. */
export function createPinnedLookup({ address, family }: HostAddress): LookupFunction {
  return (_host, options, callback) => {
    if (options.all) callback(null, [{ address, family }]);
    else callback(null, address, family);
  };
}

export function normalizeIpAddress(address: string): string {
  return address.toLowerCase().replace(/^::ffff:(?=\d+\.)/, '');
}

function failure(code: keyof typeof MESSAGES): CodedError {
  return codedError(code, { message: MESSAGES[code] });
}

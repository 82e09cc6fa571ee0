/** Reads the head of a public page. The connection goes to exactly the IP address that was checked. */
import type { IncomingMessage } from 'node:http';
import { request as sendHttps } from 'node:https';
import { isIP } from 'node:net';
import { withDeadline } from '../../../../shared/async/deadline.ts';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { decodeKoreanText } from '../../sheets/files/engine/koreanEncoding.ts';
import {
  createPinnedLookup,
  type HostAddress,
  normalizeIpAddress,
} from '../assets/web/externalImageFetchCopyService.ts';
import { isBlockedIp } from '../assets/web/publicAddresses.ts';
import { assertStrictHttpsUrl } from './linkAddress.ts';

export interface PublicPageOptions {
  lookup: (host: string) => Promise<HostAddress[]>;
  request?: typeof sendHttps;
}

export const MAX_REDIRECTS = 3;
export const CONNECT_TIMEOUT_MS = 5_000;
export const TOTAL_TIMEOUT_MS = 15_000;
const MAX_HTML_BYTES = 512 * 1024;
const HTML_TYPES = ['text/html', 'application/xhtml+xml'];
const HEADERS = {
  accept: HTML_TYPES.join(),
  // The head is searched in the uncompressed bytes.
  'accept-encoding': 'identity',
  'user-agent': 'Tarvexbrd/1.0 link-preview',
};
const CHARSET = /charset=["']?\s*([\w-]+)/i;
/** Stops at the next tag. Otherwise, a page with many unclosed tags would block the program for half a minute. */
const META_CHARSET = /<meta[^<>]+charset=["']?\s*([\w-]+)/i;
const KOREAN_CHARSET = /^(?:euc-kr|ks_c_5601-1987|(?:cp|ms|x-windows-|windows-)949)$/i;
const HEAD_END = /<\/head[\t\n\f\r ]*>/i;
/**
 * An end tag may be split between two chunks. Its first part is at most this long, except with an unusual number of
 * spaces.
 */
const HEAD_END_REACH = 64;

export async function fetchPublicHtml(url: URL, options: PublicPageOptions): Promise<{ html: string; url: URL }> {
  let address = url;
  for (let redirects = 0; ; redirects += 1) {
    const answer = await requestPublicHtml(address, options);
    if ('html' in answer) return { html: answer.html, url: address };
    if (redirects === MAX_REDIRECTS) throw codedError('link_preview_redirect_limit');
    const next = URL.parse(answer.location, address);
    if (!next) throw codedError('link_preview_redirect_invalid');
    address = assertStrictHttpsUrl(next.href);
  }
}

type Answer = { html: string } | { location: string };

async function requestPublicHtml(address: URL, { lookup, request = sendHttps }: PublicPageOptions): Promise<Answer> {
  const target = await resolvePublicAddress(address.hostname, lookup);
  const exchange = async (signal: AbortSignal) => {
    const call = request({
      hostname: address.hostname,
      port: 443,
      path: address.pathname + address.search,
      headers: HEADERS,
      signal,
      agent: false, // An open connection might lead to an address that was checked for another request.
      lookup: createPinnedLookup(target),
      timeout: CONNECT_TIMEOUT_MS,
    });
    const response = await new Promise<IncomingMessage>((resolve, reject) => {
      call.once('timeout', () => call.destroy(codedError('link_preview_connect_timeout')));
      call.once('response', resolve);
      call.on('error', reject);
      call.end();
    });
    try {
      return readLocation(response, target) ?? { html: await readHead(response, response.headers['content-type']) };
    } finally {
      response.destroy();
    }
  };
  try {
    return await withDeadline(exchange, { ms: TOTAL_TIMEOUT_MS, code: 'link_preview_timeout' });
  } catch (cause) {
    throw codeOf(cause)?.startsWith('link_preview_') ? cause : codedError('link_preview_request_failed', { cause });
  }
}

/** Throws if any address of the host is blocked, because it is unknown which of them a connection would use. */
async function resolvePublicAddress(host: string, lookup: PublicPageOptions['lookup']): Promise<HostAddress> {
  const addresses = await lookup(host).catch((cause: unknown) => {
    throw codedError('link_preview_dns_failed', { cause });
  });
  if (!addresses.length) throw codedError('link_preview_dns_empty');
  if (addresses.some(({ address }) => isBlockedIp(address))) throw codedError('link_preview_private_ip_blocked');
  const found = addresses.find(({ address }) => isIP(address));
  if (!found) throw codedError('link_preview_dns_invalid');
  return found;
}

function readLocation(response: IncomingMessage, target: HostAddress): { location: string } | null {
  const { statusCode: status = 0, headers, socket } = response;
  if (normalizeIpAddress(socket.remoteAddress ?? '') !== normalizeIpAddress(target.address)) {
    throw codedError('link_preview_remote_ip_mismatch');
  }
  if (status >= 300 && status < 400) {
    if (!headers.location) throw codedError('link_preview_redirect_missing');
    return { location: headers.location };
  }
  if (status < 200 || status >= 300) throw codedError('link_preview_http_error', { status });
  const [type = ''] = (headers['content-type'] ?? '').split(';', 1);
  if (!HTML_TYPES.includes(type.trim().toLowerCase())) throw codedError('link_preview_html_required');
  return null;
}

/** Reads up to the end tag of the head. The rest of the page is not downloaded. */
export async function readHead(body: AsyncIterable<Uint8Array>, contentType = ''): Promise<string> {
  const pieces: Buffer[] = [];
  let size = 0;
  let tail = '';
  for await (const chunk of body) {
    const piece = Buffer.from(chunk.subarray(0, MAX_HTML_BYTES - size));
    const text = tail + piece.toString('latin1');
    const end = HEAD_END.exec(text);
    if (end) {
      pieces.push(piece.subarray(0, end.index + end[0].length - tail.length));
      break;
    }
    pieces.push(piece);
    size += piece.length;
    if (size === MAX_HTML_BYTES) throw codedError('link_preview_too_large');
    tail = text.slice(-HEAD_END_REACH);
  }
  return decodeHtml(Buffer.concat(pieces), contentType);
}

/** Many Korean shops still use EUC-KR, whose titles would be unreadable as UTF-8. */
function decodeHtml(html: Buffer, contentType: string): string {
  const charset = CHARSET.exec(contentType)?.[1] ?? META_CHARSET.exec(html.toString('latin1'))?.[1] ?? 'utf-8';
  if (KOREAN_CHARSET.test(charset)) return decodeKoreanText(html);
  try {
    return new TextDecoder(charset).decode(html);
  } catch {
    return html.toString('utf8'); // The declared encoding doesn't exist.
  }
}

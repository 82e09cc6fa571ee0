/** Decides which linked pages may be read: only public ones. */
import { isIP } from 'node:net';
import { codedError } from '../../../../shared/errors/codedError.ts';

/**
 * These are compared with the whole host. "home.arpa" is needed here too, because the ending
 * ".home.arpa" doesn't match the bare name.
 */
const LOCAL_NAMES = ['localhost', 'local', 'internal', 'home.arpa'];
const LOCAL_ENDINGS = ['.home', '.home.arpa', '.internal', '.lan', '.local', '.localhost', '.localdomain'];

export function assertStrictHttpsUrl(value: unknown): URL {
  // The URL parser silently drops tabs and line breaks, so they must be refused in the raw text.
  if (typeof value !== 'string' || !value || /[\s\0]/.test(value)) throw codedError('link_preview_url_invalid');
  if (!/^https:\/\//i.test(value)) throw codedError('link_preview_https_required');
  const [authority = ''] = value.slice('https://'.length).split(/[/?#]/, 1);
  if (authority.includes('@')) throw codedError('link_preview_credentials_blocked');
  const address = URL.parse(value);
  if (!address) throw codedError('link_preview_url_invalid');
  if (address.username || address.password) throw codedError('link_preview_credentials_blocked');
  // A parsed URL contains no default port.
  if (address.port) throw codedError('link_preview_port_blocked');
  if (!isPublicName(address.hostname)) throw codedError('link_preview_public_host_required');
  return address;
}

export function normalizeLinkUrl(value: unknown): string {
  return assertStrictHttpsUrl(value).href;
}

function isPublicName(hostname: string): boolean {
  const host = hostname.replace(/^\[|\]$/g, '').toLowerCase();
  const isName = host.includes('.') && !host.endsWith('.') && !isIP(host);
  return isName && !LOCAL_NAMES.includes(host) && !LOCAL_ENDINGS.some((ending) => host.endsWith(ending));
}

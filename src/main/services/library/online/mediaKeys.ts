/** The keys of the catalog's images and files on the public media host. */

const UUID = '[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}';
const SHA256 = '[0-9a-f]{64}';
const NAME = '[\\w.-]';
const VERSIONED = [
  `thumbs/v1/${UUID}/${SHA256}\\.webp`,
  `items/v1/${UUID}/${SHA256}/${NAME}{1,200}`,
  `ambientcg-v2/(?:${NAME}+/)+${SHA256}/texture-1k-color\\.jpg`,
].map((form) => new RegExp(`^online-library/${form}$`, 'i'));

/** Returns null if the key is ambiguous or could lead out of its folder. */
export function validateExactObjectKey(value: unknown): string | null {
  if (typeof value !== 'string' || !value || /[\\%?#\s\u0000-\u001f\u007f]/.test(value)) return null;
  return value.split('/').some((segment) => segment === '' || segment === '.' || segment.includes('..')) ? null : value;
}

/** Returns whether the key contains a version, so that its content never changes. */
export function isVersionedOnlineLibraryMediaKey(value: unknown): boolean {
  const key = validateExactObjectKey(value);
  return key !== null && VERSIONED.some((form) => form.test(key));
}

export function isAllowedOnlineMediaKey(value: string): boolean {
  const key = value.replaceAll('\\', '/');
  return key.startsWith('online-library/') && !key.includes('..');
}

/** Records refer to media by key or by URL on the configured host. Returns null for a URL on any other host. */
export function storedUrlToR2Key(stored: unknown, origin = process.env.R2_PUBLIC_URL_BASE): string | null {
  const value = typeof stored === 'string' ? stored.trim() : '';
  const base = (origin ?? '').trim().replace(/\/+$/, '');
  if (!/^https?:\/\//i.test(value)) return value.replace(/^\/+/, '') || null;
  if (!base || !value.startsWith(`${base}/`)) return null;
  try {
    return decodeURIComponent(value.slice(base.length + 1).split(/[?#]/, 1)[0] ?? '') || null;
  } catch {
    return null; // The text contains an invalid percent-encoding.
  }
}

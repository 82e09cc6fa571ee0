/** Validates signed upload URLs for published tours. The program never uploads to any other URL. */
import { z } from 'zod';
import { codedError } from '../../errors/codedError.ts';
import { readExact } from '../../records/exactRecord.ts';
import { memberOf } from '../../records/memberOf.ts';
import { canonicalTime, sha256Hex, wholeNumber } from '../../records/shapes.ts';
import { CANONICAL_EXTENSION_BY_MIME, MAX_ASSET_MAP_BYTES } from './publishedObjects.ts';
import { CONFIG_MIME, incrementalSlug } from './publishShapes.ts';
import { RESERVED_SLUGS } from './vrPublishSlugPolicy.ts';

/**
 * Each authority must carry exactly this lifetime twice, in expiresInSeconds and in the
 * X-Amz-Expires parameter of its URL, and expiresAtMs is calculated from it.
 */
export const PRESIGN_TTL_SECONDS = 300;
export const MAX_OBJECT_BYTES = 2 * 1024 ** 3;
export const MAX_CONFIG_BYTES = 8 * 1024 ** 2;
export const CACHE_CONTROL = 'public, max-age=31536000, immutable';
export { MAX_ASSET_MAP_BYTES };

const MAX_URL_LENGTH = 8192;
const MAX_KEY_LENGTH = 512;
/**
 * Matches the keys that generationKey builds when the generation id is a lowercase UUID. It
 * captures the slug and the file name without extension. The slug is only matched loosely, so
 * isObject must still validate it.
 */
const GENERATION_KEY =
  /^vr\/([a-z0-9-]+)\/[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}\/(config|asset-map)\.json$/;
/**
 * Matches the keys that sharedAssetKey builds and captures the hash, the role and the extension,
 * which isObject compares with the other fields.
 */
const ASSET_KEY = /^_vr-assets\/v1\/[A-Za-z0-9_-]{8,128}\/([0-9a-f]{64})\/(high|original|thumbnail)\.([a-z0-9]+)$/;
/**
 * Must stay in alphabetical order, because isSignedAddress sorts the names from the URL and
 * compares the joined lists. Apart from host, these are the headers that the schema below
 * requires.
 */
const SIGNED_HEADERS = [
  'cache-control',
  'content-length',
  'content-type',
  'host',
  'if-none-match',
  'x-amz-checksum-sha256',
];

/**
 * Checks each field on its own. The signing date must be in whole seconds, because X-Amz-Date has
 * no milliseconds, and in the years 2020 to 2100.
 */
const authority = z.strictObject({
  key: z.string().max(MAX_KEY_LENGTH),
  contentType: z.string(),
  contentLength: wholeNumber(1),
  checksumSha256: sha256Hex,
  expiresInSeconds: z.literal(PRESIGN_TTL_SECONDS),
  signingDate: canonicalTime.refine((time) => /^20[2-9]\d.*\.000Z$|^2100.*\.000Z$/.test(time)),
  url: z.string().max(MAX_URL_LENGTH),
  headers: z.strictObject({
    'cache-control': z.literal(CACHE_CONTROL),
    'content-length': z.string(),
    'content-type': z.string(),
    'if-none-match': z.literal('*'),
    'x-amz-checksum-sha256': z.string(),
  }),
});

export type VrPublishIncrementalPutAuthority = Readonly<z.output<typeof authority>>;
export type NormalizedPutAuthority = VrPublishIncrementalPutAuthority & { readonly expiresAtMs: number };

/** `storeDomain` is the domain to which all URLs of the object store must belong. */
export function normalizeVrPublishIncrementalPutAuthority(value: unknown, storeDomain: string): NormalizedPutAuthority {
  const invalid = () => codedError('vr_incremental_put_authority_invalid');
  const put = readExact(authority, value, invalid);
  const { headers, contentLength, contentType, checksumSha256, signingDate } = put;
  // The schema can't compare fields with each other, so this checks that the headers, the key and
  // the URL all describe the same object. The length is compared as text, so a header of "012"
  // doesn't match a length of 12.
  const isValid =
    isObject(put) &&
    headers['content-length'] === String(contentLength) &&
    headers['content-type'] === contentType &&
    headers['x-amz-checksum-sha256'] === base64OfHex(checksumSha256) &&
    isSignedAddress(put, storeDomain);
  if (!isValid) throw invalid();
  return Object.freeze({ ...put, expiresAtMs: Date.parse(signingDate) + PRESIGN_TTL_SECONDS * 1000 });
}

/**
 * The checksum header holds the base64 form of the raw bytes, not of the hex text: "00ff" becomes
 * the bytes 0 and 255, and then "AP8=".
 */
export function base64OfHex(hex: string): string {
  const bytes = hex.match(/../g) ?? [];
  return btoa(String.fromCharCode(...bytes.map((byte) => Number.parseInt(byte, 16))));
}

/**
 * The form of the key decides which rules apply: a captured slug means a config or asset map, and
 * everything else must be a shared asset.
 */
function isObject({ key, contentType, contentLength, checksumSha256 }: VrPublishIncrementalPutAuthority): boolean {
  const [, slug, file] = GENERATION_KEY.exec(key) ?? [];
  if (slug) {
    const isSlug = incrementalSlug.safeParse(slug).success && !RESERVED_SLUGS.includes(slug);
    const maxBytes = file === 'config' ? MAX_CONFIG_BYTES : MAX_ASSET_MAP_BYTES;
    return isSlug && contentType === CONFIG_MIME && contentLength <= maxBytes;
  }
  // If the key has neither form, all three values are undefined. The comparison with the checksum
  // then fails, even if the extension of an unknown MIME type is undefined too.
  const [, sha256, role, extension] = ASSET_KEY.exec(key) ?? [];
  // The name of a shared asset must contain the hash of its content. Only originals may have a
  // format other than WebP.
  return (
    sha256 === checksumSha256 &&
    extension === memberOf(CANONICAL_EXTENSION_BY_MIME, contentType) &&
    (role === 'original' || extension === 'webp') &&
    contentLength <= MAX_OBJECT_BYTES
  );
}

function isSignedAddress({ url, key, signingDate }: VrPublishIncrementalPutAuthority, storeDomain: string): boolean {
  // The URL parser strips surrounding spaces, so they are rejected before parsing. An invalid URL
  // gives null, which fails the protocol check below.
  const address = url === url.trim() ? URL.parse(url) : null;
  if (address?.protocol !== 'https:' || address.username || address.password || address.port || address.hash) {
    return false;
  }
  const host = /^[a-z0-9][a-z0-9-]{1,61}[a-z0-9]\.[0-9a-f]{32}\.(.+)$/.exec(address.hostname.toLowerCase());
  // A map keeps one value for each name, so duplicates show up below as a size that differs from
  // the number of parameters.
  const query = new Map(address.searchParams);
  // For example, 2026-01-31T10:20:30.000Z becomes 20260131T102030Z. Its first eight characters
  // must be the date in the credential.
  const basicDate = signingDate.replace(/[-:]|\.000/g, '');
  const signedHeaders = (query.get('X-Amz-SignedHeaders') ?? '').split(';').filter(Boolean).sort();
  const credential = /^[A-Za-z0-9]{8,128}\/(\d{8})\/auto\/s3\/aws4_request$/.exec(query.get('X-Amz-Credential') ?? '');
  return (
    host?.[1] === storeDomain &&
    address.pathname === `/${key}` &&
    // There must be exactly eight parameters without duplicates.
    [...address.searchParams].length === 8 &&
    query.size === 8 &&
    query.get('X-Amz-Algorithm') === 'AWS4-HMAC-SHA256' &&
    query.get('X-Amz-Content-Sha256') === 'UNSIGNED-PAYLOAD' &&
    credential?.[1] === basicDate.slice(0, 8) &&
    query.get('X-Amz-Date') === basicDate &&
    query.get('X-Amz-Expires') === String(PRESIGN_TTL_SECONDS) &&
    /^[0-9a-f]{64}$/.test(query.get('X-Amz-Signature') ?? '') &&
    signedHeaders.join() === SIGNED_HEADERS.join() &&
    query.get('x-id') === 'PutObject'
  );
}

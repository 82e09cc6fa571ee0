/** Validates signed URLs of the object store. Each URL must belong to exactly the expected object. */
import { parseAssetReadPhysicalKey } from '../assets/assetReadPhysicalKey.ts';
import { isPlainRecord } from '../board/content/plainValues.ts';
import { isUuid } from '../records/shapes.ts';
import type { TeamAssetUploadV2SignedTarget, TeamAssetUploadV2TransferAction } from './uploadV2Messages.ts';
import {
  EXT_BY_MIME,
  hasControlCharacters,
  isExactPlainRecord,
  isTeamImageMimeType,
  refuse,
  requireMessage,
  rules,
} from './uploadV2Values.ts';

export type TargetSurface = 'put_canonical' | 'put_proof' | 'read';

/**
 * The ids, type, extension and size come from the caller, and `validateTargetPolicy` derives the
 * expected path and headers from them instead of taking them from the answer.
 */
export interface TargetContext {
  organizationId: string;
  assetId: string;
  mimeType: string;
  /**
   * Compared as whole strings with the parsed hostname, which is lower case and has no port, so a
   * subdomain needs its own entry.
   */
  trustedHostnames: readonly string[];
  /** Only set for uploads. */
  uploadId?: string;
  /**
   * Optional here because reads don't need it, but both upload surfaces refuse a context without a
   * matching extension and a valid size.
   */
  fileExt?: string;
  sizeBytes?: number;
}

/**
 * An upload target must state exactly this lifetime; 299 is refused just like 301.
 */
export const UPLOAD_TARGET_SECONDS = 300;
export const READ_TARGET_SECONDS = 60;
const MAX_URL_BYTES = 8_192;
/**
 * An upload target must have exactly these lower-case names, in any order. A read target must have
 * an empty headers object.
 */
const PUT_HEADER_KEYS = ['cache-control', 'content-length', 'content-type', 'if-none-match', 'x-amz-checksum-sha256'];

/** Checks only the structure. `validateTargetPolicy` checks whether the URL belongs to the right object. */
export function validateTransferActionShape(value: unknown): TeamAssetUploadV2TransferAction {
  const code = 'team_asset_upload_v2_action_invalid';
  if (!isPlainRecord(value)) refuse(code);
  // With this kind, `kind` must be the only key, so an action that also carries a target is
  // refused.
  if (value.kind === 'skip_put') return requireMessage<{ kind: 'skip_put' }>(value, { kind: rules.anything }, code);
  if (value.kind !== 'put_canonical' && value.kind !== 'put_proof') refuse(code);
  // `validateTargetShape` throws its own codes for a bad target, so `code` is reported here only
  // when keys are missing or extra.
  return requireMessage<Exclude<TeamAssetUploadV2TransferAction, { kind: 'skip_put' }>>(
    value,
    { kind: rules.anything, target: (target) => Boolean(validateTargetShape(target, 'upload')) },
    code,
  );
}

export function validateTargetShape(value: unknown, use: 'upload' | 'read'): TeamAssetUploadV2SignedTarget {
  const [headerKeys, seconds] = use === 'upload' ? [PUT_HEADER_KEYS, UPLOAD_TARGET_SECONDS] : [[], READ_TARGET_SECONDS];
  return requireMessage<TeamAssetUploadV2SignedTarget>(
    value,
    {
      url: isBoundedUrl,
      // Refusing here instead of returning false reports the headers code and not the general
      // target code.
      headers: (headers) => isExactPlainRecord(headers, headerKeys) || refuse('team_asset_upload_v2_headers_invalid'),
      expiresInSeconds: rules.only(seconds),
    },
    'team_asset_upload_v2_target_invalid',
  );
}

/**
 * Checks the context first, then the shape, then the path and finally the headers, so the error
 * code names the earliest failure. Returns the target object it was given.
 */
export function validateTargetPolicy(
  surface: TargetSurface,
  target: unknown,
  context: TargetContext,
): TeamAssetUploadV2SignedTarget {
  const { organizationId, assetId, mimeType, trustedHostnames } = context;
  rules.organizationId(organizationId, {});
  rules.assetId(assetId, {});
  if (surface === 'read') {
    if (!isTeamImageMimeType(mimeType)) refuse('team_asset_upload_v2_media_invalid');
    const signed = validateTargetShape(target, 'read');
    // The path starts with a slash, but the key parser gets the key without it.
    const key = decodeExactPath(signed.url, trustedHostnames).slice(1);
    if (!parseAssetReadPhysicalKey(key, { assetId, fileExt: EXT_BY_MIME[mimeType] })) {
      refuse('team_asset_upload_v2_path_invalid');
    }
    return signed;
  }
  // The rule reads the MIME type from its second argument, so jpg passes only with image/jpeg.
  rules.media(context.fileExt, { mimeType });
  rules.size(context.sizeBytes, {});
  const signed = validateTargetShape(target, 'upload');
  const path = uploadPath(surface, context);
  if (decodeExactPath(signed.url, trustedHostnames) !== path) refuse('team_asset_upload_v2_path_invalid');
  const expected = putHeaders(context);
  // The shape check already proved that there are no other headers, so comparing these five values
  // is enough.
  if (!PUT_HEADER_KEYS.every((name) => signed.headers[name] === expected[name])) {
    refuse('team_asset_upload_v2_headers_invalid');
  }
  return signed;
}

/**
 * The proof path contains the upload id, so two uploads of the same image have separate proof
 * objects but share one canonical path.
 */
function uploadPath(surface: string, { organizationId, assetId, fileExt, uploadId }: TargetContext): string {
  const folder = `/organizations/${organizationId}`;
  if (surface === 'put_canonical') return `${folder}/${assetId}.${fileExt}`;
  if (surface !== 'put_proof') refuse('team_asset_upload_v2_target_surface_invalid');
  if (!isUuid(uploadId)) refuse('team_asset_upload_v2_upload_id_invalid');
  return `${folder}/proofs/${uploadId}/${assetId}.${fileExt}`;
}

function putHeaders({ assetId, mimeType, sizeBytes }: TargetContext): Record<string, string> {
  return {
    'cache-control': 'public, max-age=31536000, immutable',
    'content-length': String(sizeBytes),
    'content-type': mimeType,
    'if-none-match': '*',
    'x-amz-checksum-sha256': checksumHexToBase64(assetId),
  };
}

/**
 * The asset id is the SHA-256 in hex. Each pair of digits becomes one byte, for example "ff"
 * becomes 255, so 64 digits give 32 bytes and 44 Base64 characters.
 */
export function checksumHexToBase64(assetId: string): string {
  rules.assetId(assetId, {});
  const bytes = assetId.match(/../g)?.map((pair) => Number.parseInt(pair, 16)) ?? [];
  return btoa(String.fromCharCode(...bytes));
}

function isBoundedUrl(url: unknown): boolean {
  if (typeof url !== 'string' || url === '' || url !== url.trim() || hasControlCharacters(url)) return false;
  // The limit counts UTF-8 bytes, so a character outside ASCII uses two to four of them.
  return new TextEncoder().encode(url).length <= MAX_URL_BYTES;
}

/**
 * Returns the path exactly as written in the URL. A URL parser would resolve dots and escapes first, which could hide
 * that the URL belongs to another object.
 */
function decodeExactPath(url: string, trustedHostnames: readonly string[]): string {
  const code = 'team_asset_upload_v2_url_invalid';
  // Captures what follows the host up to the first "?" or "#", so query parameters don't take part
  // in the path comparison. A URL without a path gives an empty string, and one without "://"
  // gives undefined.
  const [, path] = /^[a-z][a-z\d+.-]*:\/\/[^/?#]*([^?#]*)/i.exec(url) ?? [];
  const address = URL.parse(url);
  // The URL parser treats a backslash in an https URL as a slash, but the expression above
  // doesn't, so the two could disagree about where the host ends.
  if (path === undefined || !address || url.includes('\\')) refuse(code);
  // An escaped slash would turn into a separator when decoded, and "%zz" isn't an escape at all.
  const hasBadEscape = /%(?![\da-f]{2})|%2f/i.test(path);
  // Escaped dots count too: "%2e%2E" becomes "..", which a URL parser would resolve to the parent
  // folder.
  const hasDots = path.split('/').some((segment) => ['.', '..'].includes(segment.replace(/%2e/gi, '.')));
  if (hasBadEscape || hasDots || !isPlainAddress(address) || !trustedHostnames.includes(address.hostname)) refuse(code);
  try {
    // Decoding comes last, after the checks on the raw text. An escaped letter such as "%61"
    // therefore compares equal to "a".
    return decodeURIComponent(path);
  } catch {
    return refuse(code); // The path isn't valid UTF-8.
  }
}

function isPlainAddress({ protocol, username, password, port, hash }: URL): boolean {
  // The parser leaves `port` empty for the default port, so ":443" is accepted and ":8443" is not.
  return protocol === 'https:' && !username && !password && !port && !hash;
}

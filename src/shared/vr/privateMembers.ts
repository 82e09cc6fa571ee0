/** Removes private fields from tours before they are published or exported. */
import { isObject } from './values.ts';

export const FORBIDDEN_KEYS: readonly string[] = Object.freeze([
  'absolutePath',
  'expectedAccountScope',
  'localPath',
  'objectKey',
  'ownerScope',
  'presignedUrl',
  'presignedURL',
  'releaseCapability',
  'resolvedAssetMap',
  'sourcePath',
]);
const PRIVATE_KEY_PATTERN = /api[_-]?key|authorization|cookie|credential|password|secret|session|token/i;
/** Private fields in asset references: details about the original file. */
export const PRIVATE_ASSET_KEYS: readonly string[] = Object.freeze([
  'bytes',
  'downscaled',
  'originalFileName',
  'originalHeight',
  'originalWidth',
  'policyVersion',
  'sha256',
  'source',
  'sourceSha256',
  'variantPolicyVersion',
  'variantRole',
  'variants',
]);

/**
 * Caches the result for each field name. A large tour has a hundred thousand fields, but only a few hundred different
 * names.
 */
const knownKeys = new Map<string, boolean>();
const MOST_KNOWN_KEYS = 10_000;

/** Returns whether a field with this name is private in any record. */
export function isForbiddenKey(key: string): boolean {
  const known = knownKeys.get(key);
  if (known !== undefined) return known;
  const isForbidden = FORBIDDEN_KEYS.includes(key) || PRIVATE_KEY_PATTERN.test(key);
  if (knownKeys.size < MOST_KNOWN_KEYS) knownKeys.set(key, isForbidden);
  return isForbidden;
}

export function isPrivateMember(key: string, owner: Readonly<Record<string, unknown>>): boolean {
  return isForbiddenKey(key) || (Boolean(owner.assetId) && PRIVATE_ASSET_KEYS.includes(key));
}

/** Returns a copy without private fields, including those in nested records. */
export function withoutPrivateMembers<Value>(value: Value): Value;
export function withoutPrivateMembers(value: unknown): unknown {
  if (Array.isArray(value)) return value.map((item) => withoutPrivateMembers(item));
  if (!isObject(value)) return value;
  const members = Object.entries(value).filter(([key]) => !isPrivateMember(key, value));
  return Object.fromEntries(members.map(([key, member]) => [key, withoutPrivateMembers(member)]));
}

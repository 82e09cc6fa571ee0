/** Members that never leave this computer with a published or exported tour, whoever put them there. */
import { isRecord } from './values.ts';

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
/** In a record that names an asset: how its file came about. */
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

/** A large tour has a hundred thousand members, but only a few hundred names for them. */
const knownKeys = new Map<string, boolean>();
const MOST_KNOWN_KEYS = 10_000;

/** Wherever it is. */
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

/** A copy without them, at every depth. */
export function withoutPrivateMembers<Value>(value: Value): Value;
export function withoutPrivateMembers(value: unknown): unknown {
  if (Array.isArray(value)) return value.map((item) => withoutPrivateMembers(item));
  if (!isRecord(value)) return value;
  const members = Object.entries(value).filter(([key]) => !isPrivateMember(key, value));
  return Object.fromEntries(members.map(([key, member]) => [key, withoutPrivateMembers(member)]));
}

/**
 * Decides which signed URLs may be read: only those for the requested object of the expected owner, in the program's
 * own object store.
 */
import { type AssetPhysicalKey, parseAssetReadPhysicalKey } from '../../../../../shared/assets/assetReadPhysicalKey.ts';
import { objectStoreDomain } from '../../../../utils/objectStoreDomain.ts';

export interface SignedUrlPolicy {
  readonly bucket: string;
  readonly allowedHosts: readonly string[];
}

export interface SignedUrlSettings {
  assetBucket?: string;
  allowedSignedUrlHosts?: readonly string[];
  env?: Record<string, string | undefined>;
}

export type AssetOwner = Pick<AssetPhysicalKey, 'userId' | 'organizationId'>;

export const ASSET_READ_PRESIGN_TTL_SECONDS = 60;

const DEFAULT_ASSET_BUCKET = 'tarvexboard-assets';
const BUCKET_PATTERN = /^[a-z0-9][a-z0-9-]{1,61}[a-z0-9]$/;
const R2_ACCOUNT_ID_PATTERN = /^[0-9a-f]{32}$/;
const HOST_PATTERN = /^(?=.{2,253}$)(?:[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?\.)*[a-z0-9][a-z0-9-]{0,61}[a-z0-9]$/;
const MAX_HOSTS = 8;

/** Returns null if the settings name no object store. An invalid bucket name is not replaced by the default one. */
export function resolveSignedUrlPolicy({
  assetBucket,
  allowedSignedUrlHosts: hosts,
  env = process.env,
}: SignedUrlSettings = {}): SignedUrlPolicy | null {
  const bucket = assetBucket ?? env.R2_BUCKET ?? DEFAULT_ASSET_BUCKET;
  if (!BUCKET_PATTERN.test(bucket)) return null;
  if (hosts && areHosts(hosts)) return Object.freeze({ bucket, allowedHosts: Object.freeze([...hosts]) });
  const accountId = env.R2_ACCOUNT_ID?.trim() ?? '';
  if (!R2_ACCOUNT_ID_PATTERN.test(accountId)) return null;
  return Object.freeze({ bucket, allowedHosts: Object.freeze([`${bucket}.${accountId}.${objectStoreDomain(env)}`]) });
}

/** Returns the object to which the URL leads, or null if it is not exactly the expected one. */
export function objectKeyFromUrl(
  url: string,
  { policy, assetId, owner }: { policy: SignedUrlPolicy; assetId: string; owner: AssetOwner },
): AssetPhysicalKey | null {
  const [, path = ''] = /^https:\/\/[^/?#]+(\/[^?#]*)\?[^#\s]*$/.exec(url) ?? [];
  const address = URL.parse(url);
  if (!address || !isPlainAddress(address) || !policy.allowedHosts.includes(address.hostname)) return null;
  // Check the raw path, because escapes and dots could lead to a different object.
  if (path !== address.pathname || path.includes('%')) return null;
  const prefix = address.hostname.startsWith(`${policy.bucket}.`) ? '/' : `/${policy.bucket}/`;
  const key = path.startsWith(prefix) ? parseAssetReadPhysicalKey(path.slice(prefix.length), { assetId }) : null;
  return key && key.userId === owner.userId && key.organizationId === owner.organizationId ? key : null;
}

function isPlainAddress({ username, password, port, searchParams }: URL): boolean {
  const lives = searchParams.getAll('X-Amz-Expires');
  return !username && !password && !port && lives.join() === String(ASSET_READ_PRESIGN_TTL_SECONDS);
}

function areHosts(hosts: readonly string[]): boolean {
  const distinct = new Set(hosts);
  const isList = distinct.size === hosts.length && hosts.length >= 1 && hosts.length <= MAX_HOSTS;
  return isList && hosts.every((host) => HOST_PATTERN.test(host));
}

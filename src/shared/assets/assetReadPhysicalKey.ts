/** The keys of assets in the object store. A key contains the owner, but says nothing about who may read the asset. */
import { isUuid } from '../records/shapes.ts';

export interface AssetPhysicalKey {
  /** Null if the asset belongs to an organization. */
  readonly userId: string | null;
  readonly organizationId: string | null;
  /** The SHA-256 hash of the content, except for keys that start with "file-library/". */
  readonly assetId: string;
  readonly fileExt: string;
  readonly r2Key: string;
}

export const USER_ASSET_EXTENSIONS = Object.freeze([
  ...['png', 'jpg', 'webp', 'gif', 'bmp'],
  ...['mp4', 'mov', 'webm', 'mkv'],
  ...['glb', 'fbx', 'obj'],
]);
export const USER_DOCUMENT_EXTENSIONS = Object.freeze(['pdf', 'ppt', 'pptx', 'dwg']);
const ORGANIZATION_EXTENSIONS = [...USER_ASSET_EXTENSIONS, 'pdf', 'ppt', 'pptx', 'zip'];

const OPERATION_KEY = '[A-Za-z0-9][\\w-]{15,127}';
/** Matches the key of one instance of a document on a board. */
export const DOCUMENT_OPERATION_KEY_PATTERN = new RegExp(`^${OPERATION_KEY}$`);

/** The file library stores original files below this prefix. Their ids are not hashes. */
const FILE_LIBRARY_PREFIX = 'file-library/';

const ASSET = '(?<assetId>[0-9a-f]{64})';
const SHAPES = [
  keyShape(`users/(?<userId>[^/]+)/assets/${ASSET}`, USER_ASSET_EXTENSIONS),
  keyShape(`organizations/(?<organizationId>org_[\\w-]{1,120})/${ASSET}`, ORGANIZATION_EXTENSIONS),
  keyShape(`users/(?<userId>[^/]+)/documents/${ASSET}/${OPERATION_KEY}`, USER_DOCUMENT_EXTENSIONS),
];

/** Returns null unless the text is a valid key and matches the wanted object. */
export function parseAssetReadPhysicalKey(
  key: unknown,
  wanted: { assetId?: string | null; fileExt?: string | null } = {},
): AssetPhysicalKey | null {
  if (typeof key !== 'string') return null;
  const name = key.startsWith(FILE_LIBRARY_PREFIX) ? key.slice(FILE_LIBRARY_PREFIX.length) : key;
  for (const shape of SHAPES) {
    const { assetId, fileExt, userId = null, organizationId = null } = shape.exec(name)?.groups ?? {};
    if (!assetId || !fileExt || (userId !== null && !isUuid(userId))) continue;
    if (assetId !== (wanted.assetId ?? assetId) || fileExt !== (wanted.fileExt ?? fileExt)) return null;
    return Object.freeze({ userId, organizationId, assetId, fileExt, r2Key: key });
  }
  return null;
}

/** Returns whether the id of the object is the hash of its content. */
export function isContentAddressed({ r2Key }: Pick<AssetPhysicalKey, 'r2Key'>): boolean {
  return !r2Key.startsWith(FILE_LIBRARY_PREFIX);
}

export function r2KeyForAsset(userId: string | null | undefined, assetId: string, ext: string): string | null {
  return userId ? `users/${userId}/assets/${assetId}.${ext}` : null;
}

function keyShape(path: string, extensions: readonly string[]): RegExp {
  return new RegExp(`^${path}\\.(?<fileExt>${extensions.join('|')})$`);
}

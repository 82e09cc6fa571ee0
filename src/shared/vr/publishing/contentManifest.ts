/**
 * The list of all files of a published tour. Files are identified by the hash of their content, so that the server can
 * reuse files from earlier publications.
 */
import { z } from 'zod';
import { codedError } from '../../errors/codedError.ts';
import { readExact } from '../../records/exactRecord.ts';
import { sha256Hex, wholeNumber } from '../../records/shapes.ts';
import { MAX_CONFIG_BYTES } from './packageManifest.ts';
import { CONFIG_MIME, CONFIG_PATH, viewerVersion } from './publishShapes.ts';

export const CONTENT_MANIFEST_VERSION = 2;
/** Panoramas are stored in several sizes. The source and the "standard" size are never uploaded. */
export const PUBLIC_VARIANT_ROLES: readonly string[] = Object.freeze(['original', 'high', 'thumbnail']);

/**
 * Types must be lower case, and the only parameter allowed is the charset UTF-8, as in "text/html;
 * charset=utf-8".
 */
const MIME = /^[a-z0-9!#$&^_.+-]+\/[a-z0-9!#$&^_.+-]+(?:;\s*charset=utf-8)?$/;
/**
 * The group captures the asset id: "assets/vr_asset_a1.webp" gives "vr_asset_a1". Subfolders and a
 * second dot don't match.
 */
const ASSET_PATH = /^assets\/(vr_asset_[A-Za-z0-9_-]+)\.[a-z0-9]+$/;
/**
 * The groups are the policy version, without leading zeros, and the role. Both are part of the id,
 * so they can be checked against the fields of an object.
 */
const GENERATED_VARIANT = /^vr_asset_pv([1-9]\d*)_[0-9a-f]{64}_(source|high|standard|thumbnail)$/;
const MAX_PATH_LENGTH = 512;
const pixels = wholeNumber(1).nullable();

const contentObject = z
  .strictObject({
    logicalPath: z.string().max(MAX_PATH_LENGTH),
    assetId: z.string().nullable(),
    variantRole: z.enum(['config', 'original', 'high', 'thumbnail']),
    sha256: sha256Hex,
    size: wholeNumber(1),
    mime: z.string().regex(MIME),
    width: pixels,
    height: pixels,
    policyVersion: wholeNumber(1).nullable(),
  })
  .refine(isConsistent);

/**
 * The objects stay unknown here, because normalizeContentManifest reads them one by one and
 * reports a bad one with its own error code.
 */
const contentManifest = z.strictObject({
  version: z.literal(CONTENT_MANIFEST_VERSION),
  viewerVersion,
  objectCount: wholeNumber(1),
  totalBytes: wholeNumber(1),
  objects: z.array(z.unknown()),
});

export type VrPublishContentObject = Readonly<z.output<typeof contentObject>>;
export type VrPublishContentManifest = Readonly<
  Omit<z.output<typeof contentManifest>, 'objects'> & { objects: readonly VrPublishContentObject[] }
>;

/** Returns a validated copy, which results in the same JSON text as the original. */
export function normalizeContentManifest(value: unknown): VrPublishContentManifest {
  const invalid = () => codedError('vr_publish_content_diff_manifest_invalid');
  const { objects: given, ...manifest } = readExact(contentManifest, value, invalid);
  const objects = given.map((object) =>
    readExact(contentObject, object, () => codedError('vr_publish_content_diff_object_invalid')),
  );
  const paths = objects.map(({ logicalPath }) => logicalPath);
  // The strict comparison also rules out duplicate paths. Null counts as one value in the set of
  // asset ids, which fits because the single config object is the one without an id. Sizes of 10
  // and 20 need an objectCount of 2 and a totalBytes of 30.
  const isValid =
    // Paths are ASCII, so comparing strings gives the same order as comparing bytes.
    paths.every((path, index) => index === 0 || String(paths[index - 1]) < path) &&
    new Set(objects.map(({ assetId }) => assetId)).size === objects.length &&
    objects.filter(({ variantRole }) => variantRole === 'config').length === 1 &&
    manifest.objectCount === objects.length &&
    manifest.totalBytes === objects.reduce((sum, { size }) => sum + size, 0);
  if (!isValid) throw invalid();
  return Object.freeze({ ...manifest, objects: Object.freeze(objects) });
}

export function isMime(value: unknown): value is string {
  return typeof value === 'string' && MIME.test(value);
}

/** Returns undefined if the path doesn't belong to an asset. */
export function assetIdOfPath(path: string): string | undefined {
  return ASSET_PATH.exec(path)?.[1];
}

/**
 * An id with "pv3" that ends in "_high" gives the role "high" and version 3; ids of another form
 * count as originals. The roles "source" and "standard" are recognized too, but contentObject
 * doesn't allow them, so such files are rejected.
 */
export function variantOf(assetId: string): { variantRole: string; policyVersion: number | null } {
  const [, version, role] = GENERATED_VARIANT.exec(assetId) ?? [];
  return role
    ? { variantRole: role, policyVersion: Number(version) }
    : { variantRole: 'original', policyVersion: null };
}

/**
 * Compares the fields of one object with each other, after the schema has checked them separately.
 */
function isConsistent(object: {
  logicalPath: string;
  assetId: string | null;
  variantRole: string;
  size: number;
  mime: string;
  width: number | null;
  height: number | null;
  policyVersion: number | null;
}): boolean {
  const { logicalPath, assetId, variantRole, size, mime, width, height, policyVersion } = object;
  // Width and height are either both known or both null, so the checks below only need to look at
  // the width.
  if ((width === null) !== (height === null)) return false;
  if (variantRole === 'config') {
    const isConfig = logicalPath === CONFIG_PATH && mime === CONFIG_MIME && size <= MAX_CONFIG_BYTES;
    return isConfig && assetId === null && width === null && !policyVersion;
  }
  // The id in the path must be the given one, so a path can't point to the file of another asset.
  if (assetId === null || assetIdOfPath(logicalPath) !== assetId) return false;
  const variant = variantOf(assetId);
  if (variant.variantRole !== variantRole || variant.policyVersion !== policyVersion) return false;
  // Originals may have another format and unknown dimensions. Generated variants must be WebP with
  // known dimensions.
  return variantRole === 'original' || (mime === 'image/webp' && width !== null);
}

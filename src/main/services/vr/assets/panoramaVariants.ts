/** The files that are made from an imported panorama: the original, two sizes for the viewer and a thumbnail. */
import { createHash } from 'node:crypto';
import { z } from 'zod';
import { MAX_TOUR_PANORAMA_MEGAPIXELS } from '../../../../shared/limits.ts';
import { recordOf } from '../../../../shared/records/looseValues.ts';
import { sha256Hex, wholeNumber } from '../../../../shared/records/shapes.ts';
import {
  VR_MAX_EQUIRECT_WIDTH,
  VR_SCENE_THUMBNAIL_HEIGHT,
  VR_SCENE_THUMBNAIL_WIDTH,
} from '../../../../shared/vr/constants/vrProjectConstants.ts';
import type { VrImageRef } from '../../../../shared/vr/model.ts';

export type PanoramaRole = (typeof ROLES)[number];
export type SourceFormat = keyof typeof FORMAT_POLICY;
export type PanoramaLeaf = z.output<typeof leafShape>;
export type PanoramaLeaves = Record<PanoramaRole, PanoramaLeaf>;

/**
 * Increase this with every change of sizes or encoder settings, because ids of one version must always have the same
 * content.
 */
export const PANORAMA_VARIANT_POLICY_VERSION = 1;
/** Enough for common 10K sources, but far less than what a small malicious file can unpack to. */
export const PANORAMA_MAX_INPUT_PIXELS = MAX_TOUR_PANORAMA_MEGAPIXELS * 1024 ** 2;

export const ROLES = ['source', 'high', 'standard', 'thumbnail'] as const;
export const FORMAT_POLICY = {
  jpeg: { extension: 'jpg', mimeType: 'image/jpeg' },
  png: { extension: 'png', mimeType: 'image/png' },
  webp: { extension: 'webp', mimeType: 'image/webp' },
} as const;

export const VARIANTS = {
  high: {
    size: { width: VR_MAX_EQUIRECT_WIDTH, withoutEnlargement: true },
    encoding: { quality: 90, effort: 5 },
  },
  standard: {
    size: { width: 4096, withoutEnlargement: true },
    encoding: { quality: 87, effort: 5 },
  },
  thumbnail: {
    size: { width: VR_SCENE_THUMBNAIL_WIDTH, height: VR_SCENE_THUMBNAIL_HEIGHT, fit: 'cover' },
    encoding: { quality: 82, effort: 4 },
  },
} as const;

const leafShape = z.object({
  assetId: z.string(),
  fileName: z.string(),
  ext: z.string(),
  extension: z.string(),
  mimeType: z.string(),
  width: wholeNumber(1),
  height: wholeNumber(1),
  bytes: wholeNumber(1),
  sha256: sha256Hex,
  sourceSha256: sha256Hex,
  variantRole: z.enum(ROLES),
  policyVersion: z.literal(PANORAMA_VARIANT_POLICY_VERSION),
});

/** The same file gets the same ids in every tour of the account, so it is converted and stored only once. */
function assetIdFor(sourceSha256: string, role: PanoramaRole): string {
  const derived = `vr-panorama:${PANORAMA_VARIANT_POLICY_VERSION}:${role}:${sourceSha256}`;
  const identity = role === 'source' ? sourceSha256 : createHash('sha256').update(derived).digest('hex');
  return `vr_asset_pv${PANORAMA_VARIANT_POLICY_VERSION}_${identity}_${role}`;
}

export function createLeaf(
  role: PanoramaRole,
  format: SourceFormat,
  sourceSha256: string,
  file: Pick<PanoramaLeaf, 'width' | 'height' | 'bytes' | 'sha256'>,
): PanoramaLeaf {
  const { extension, mimeType } = FORMAT_POLICY[format];
  const { width, height, bytes, sha256 } = file;
  return {
    assetId: assetIdFor(sourceSha256, role),
    fileName: `${role}.${extension}`,
    ext: extension,
    extension,
    mimeType,
    width,
    height,
    bytes,
    sha256,
    sourceSha256,
    variantRole: role,
    policyVersion: PANORAMA_VARIANT_POLICY_VERSION,
  };
}

/** Returns the reference that a scene stores. The scene shows the high variant. */
export function groupOf({ source, high, standard, thumbnail }: PanoramaLeaves) {
  return {
    ...high,
    source,
    variants: { high, standard },
    thumbnail,
    variantPolicyVersion: PANORAMA_VARIANT_POLICY_VERSION,
    originalWidth: source.width,
    originalHeight: source.height,
    ...(source.width > high.width && { downscaled: true as const }),
  } satisfies VrImageRef;
}

/** Returns the files in a stored group that can belong to this source. */
export function readLeaves(image: unknown, sourceSha256: string): Partial<PanoramaLeaves> {
  const { source, variants, thumbnail } = recordOf(image);
  const stored = { source, thumbnail, ...recordOf(variants) };
  const leaves = ROLES.flatMap((role) => {
    const { data: leaf } = leafShape.safeParse(recordOf(stored)[role]);
    const isOwn = leaf?.assetId === assetIdFor(sourceSha256, role) && leaf.variantRole === role;
    return isOwn ? [[role, leaf] as const] : [];
  });
  return Object.fromEntries(leaves);
}

/** Names the files after the one that the user has selected. */
export function withDisplayFileNames(leaves: PanoramaLeaves, stem: string): PanoramaLeaves {
  const named = ROLES.map((role) => {
    const suffix = role === 'source' ? '' : `.${role}`;
    return [role, { ...leaves[role], fileName: `${stem}${suffix}.${leaves[role].extension}` }] as const;
  });
  return { ...leaves, ...Object.fromEntries(named) };
}

/**
 * Normalizes the references of a tour to its files: the images of scenes, the media of info hotspots, and floor plans.
 */
import type { LooseRecord } from '../records/looseValues.ts';
import { finiteNumber, numberOf } from '../records/numbers.ts';
import type { VrFloorplanImageRef, VrImageLeafRef, VrImageRef, VrMediaAssetRef } from './model.ts';
import { cleanNullableString, objectOf, stringOf } from './values.ts';

/** Normalizes the image of a scene with all its versions. Without an asset id, all other fields are removed. */
export function normalizeVrSceneImageRef(value: unknown): VrImageRef {
  // The id is checked on the normalized leaf, so an empty id counts as missing. The early return
  // keeps the four basic fields as null instead of leaving them out.
  const shown = normalizeVrSceneImageLeafRef(value);
  if (shown.assetId === null) return { assetId: null, fileName: null, width: null, height: null };
  const { thumbnail, source, variants, variantPolicyVersion, originalWidth, originalHeight, downscaled } =
    objectOf(value);
  // A version without an asset id becomes null here. If only `standard` is usable, `variants`
  // contains just that one; if neither is, the whole field is left out.
  const sizes = { high: leafOrNone(objectOf(variants).high), standard: leafOrNone(objectOf(variants).standard) };
  // The basic fields from `shown` stay even when they are null, while the fields that pass through
  // `known` are absent when they have no value.
  return {
    ...shown,
    ...known({
      thumbnail: leafOrNone(thumbnail),
      source: leafOrNone(source),
      variants: sizes.high || sizes.standard ? known(sizes) : null,
      variantPolicyVersion: countOf(variantPolicyVersion, 1),
      originalWidth: countOf(originalWidth, 1),
      originalHeight: countOf(originalHeight, 1),
      downscaled: downscaled === true ? downscaled : null,
    }),
  };
}

/**
 * For optional images: turns the empty reference into null, so callers need only one check.
 */
export function normalizeOptionalSceneImageRef(value: unknown): VrImageRef | null {
  const image = normalizeVrSceneImageRef(value);
  return image.assetId === null ? null : image;
}

/** Normalizes the reference to a single file, without its other versions. */
export function normalizeVrSceneImageLeafRef(value: unknown): VrImageLeafRef {
  const source = objectOf(value);
  // `contentType` also replaces an empty `mimeType`, but `size` is read only if `bytes` is null or
  // undefined. An unusable `bytes` therefore isn't replaced by `size`.
  return {
    ...fileOf(source),
    ...extensionsOf(source),
    ...known({
      mimeType: stringOf(source.mimeType) || stringOf(source.contentType) || null,
      bytes: countOf(source.bytes ?? source.size, 0),
      sha256: cleanNullableString(source.sha256),
      sourceSha256: cleanNullableString(source.sourceSha256),
      variantRole: cleanNullableString(source.variantRole),
      policyVersion: countOf(source.policyVersion, 1),
    }),
  };
}

/**
 * Unlike the leaf of a scene image, this keeps `mimeType` as null when it is unknown and doesn't
 * read `contentType`.
 */
export function normalizeMediaAssetRef(value: unknown): VrMediaAssetRef | null {
  const source = objectOf(value);
  const { assetId, fileName, width, height } = fileOf(source);
  const mimeType = stringOf(source.mimeType) || null;
  return assetId === null ? null : { assetId, fileName, mimeType, width, height, ...extensionsOf(source) };
}

export function normalizeFloorplanImageRef(value: unknown): VrFloorplanImageRef | null {
  const media = normalizeMediaAssetRef(value);
  if (!media) return null;
  // Takes `mimeType` out and adds it back only if it is known, because the media reference would
  // carry it as null.
  const { mimeType, ...image } = media;
  return { ...image, ...known({ mimeType }) };
}

/**
 * The `|| null` turns empty strings and a size of 0 into null, so a width of 0 means unknown. A
 * null `assetId` is the sign by which the callers reject a reference.
 */
function fileOf({ assetId, fileName, width, height }: LooseRecord) {
  return {
    assetId: stringOf(assetId) || null,
    fileName: stringOf(fileName) || null,
    width: finiteNumber(width, 0) || null,
    height: finiteNumber(height, 0) || null,
  };
}

/** Sets both names of the field, because older versions read `ext` and newer ones `extension`. */
function extensionsOf(source: LooseRecord): { ext: string; extension: string } | undefined {
  // With only `ext: 'jpg'`, both fields become 'jpg'. If both are set, each keeps its own value.
  // With neither, the result is undefined, and spreading that adds no fields.
  const ext = stringOf(source.ext);
  const extension = stringOf(source.extension);
  return ext || extension ? { ext: ext || extension, extension: extension || ext } : undefined;
}

function leafOrNone(value: unknown): VrImageLeafRef | null {
  const leaf = normalizeVrSceneImageLeafRef(value);
  return leaf.assetId === null ? null : leaf;
}

/**
 * Accepts whole numbers from `min` up to the largest safe integer. With a minimum of 1, a 0 gives
 * null, and `known` then drops the field.
 */
function countOf(value: unknown, min: number): number | null {
  const count = numberOf(value);
  return Number.isSafeInteger(count) && count >= min ? count : null;
}

/**
 * Mirrors `known` in the type: each field becomes optional and can no longer be null.
 */
type Known<Fields> = { [Key in keyof Fields]?: NonNullable<Fields[Key]> };

/** Removes fields that are null. */
function known<Fields extends object>(fields: Fields): Known<Fields> {
  // Compares with null exactly, so a `bytes` of 0 survives. Nested objects aren't searched, which
  // is why `variants` gets its own call.
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== null)) as Known<Fields>;
}

/** Determines the file extension and path of a tour's assets in an export. */
import { memberOf } from '../records/memberOf.ts';
import { cleanString, objectOf, stringOf } from './values.ts';

/**
 * The directory and the URL prefix must name the same folder, because the path and the URL of an
 * asset are built from them separately.
 */
export const VR_STATIC_ASSET_DIR = 'assets';
export const VR_STATIC_ASSET_URL_PREFIX = './assets';
export const VR_ASSET_EXTENSION_FALLBACK = 'jpg';

export const VR_ASSET_KIND_PANORAMA = 'panorama';
export const VR_ASSET_KIND_THUMBNAIL = 'thumbnail';
export const VR_ASSET_KIND_INFO_IMAGE = 'info-image';
export const VR_ASSET_KIND_INFO_VIDEO = 'info-video';
export const VR_ASSET_KIND_FLOORPLAN = 'floorplan';
export const VR_ASSET_KIND_NADIR = 'nadir';
export const VR_ASSET_KIND_AUDIO = 'audio';

const EXTENSION_BY_KIND: Readonly<Record<string, string>> = {
  [VR_ASSET_KIND_PANORAMA]: 'jpg',
  [VR_ASSET_KIND_THUMBNAIL]: 'jpg',
  [VR_ASSET_KIND_INFO_IMAGE]: 'jpg',
  [VR_ASSET_KIND_INFO_VIDEO]: 'mp4',
  [VR_ASSET_KIND_FLOORPLAN]: 'png',
  [VR_ASSET_KIND_NADIR]: 'png',
  [VR_ASSET_KIND_AUDIO]: 'mp3',
};

/**
 * The keys must be in lower case, because the MIME type is converted before the lookup. It has to
 * match as a whole: 'video/mp4; codecs=x' isn't found.
 */
const EXTENSION_BY_MIME_TYPE: Readonly<Record<string, string>> = {
  'image/jpeg': 'jpg',
  'image/jpg': 'jpg',
  'image/png': 'png',
  'image/webp': 'webp',
  'image/gif': 'gif',
  'video/mp4': 'mp4',
  'video/webm': 'webm',
  'video/quicktime': 'mov',
  'audio/mpeg': 'mp3',
  'audio/mp3': 'mp3',
  'audio/mp4': 'm4a',
  'audio/wav': 'wav',
  'audio/x-wav': 'wav',
  'audio/webm': 'webm',
};

/**
 * Without an ID the result is undefined and not a path with an empty name. The ID is inserted as
 * it is, while the URL contains it in encoded form.
 */
export function buildStaticVrAssetPath(assetRef: unknown, fallbackKind?: string): string | undefined {
  const assetId = assetIdOf(assetRef);
  return assetId && `${VR_STATIC_ASSET_DIR}/${assetId}.${resolveVrAssetExtension(assetRef, fallbackKind)}`;
}

export function buildStaticVrAssetUrl(assetRef: unknown, fallbackKind?: string): string | undefined {
  // Unpaired surrogates can't be encoded.
  const assetId = assetIdOf(assetRef)?.toWellFormed();
  return (
    assetId &&
    `${VR_STATIC_ASSET_URL_PREFIX}/${encodeURIComponent(assetId)}.${resolveVrAssetExtension(assetRef, fallbackKind)}`
  );
}

/** Uses the extension in the reference, or that of the file name, the MIME type or the kind of asset. */
export function resolveVrAssetExtension(assetRef: unknown, fallbackKind: string = VR_ASSET_KIND_PANORAMA): string {
  // A reference that is just an ID has none of these fields, so its extension comes from
  // `fallbackKind`.
  const { ext, extension, fileName, name, mimeType, contentType, type, kind } = objectOf(assetRef);
  // Each step returns undefined if it finds nothing, and the last one always returns an extension.
  // For { ext: '.', extension: 'png', fileName: 'a.tar.GZ' }, `ext` isn't blank and is chosen over
  // `extension`, but nothing remains of it, so the file name gives 'gz'.
  return (
    normalizeVrAssetExtension(cleanString(ext, extension)) ??
    extensionFromVrAssetFileName(cleanString(fileName, name)) ??
    extensionFromVrAssetMimeType(cleanString(mimeType, cleanString(contentType, type))) ??
    defaultExtensionForVrAssetKind(cleanString(kind, fallbackKind))
  );
}

export function normalizeVrAssetId(value: unknown): string | undefined {
  return stringOf(value).trim() || undefined;
}

/**
 * Removes everything except letters and digits, so no dot or slash gets into the path: '.JPG'
 * becomes 'jpg' and 'tar.gz' becomes 'targz'.
 */
export function normalizeVrAssetExtension(value: unknown): string | undefined {
  return (
    stringOf(value)
      .toLowerCase()
      .replace(/[^a-z0-9]/g, '') || undefined
  );
}

/**
 * Only letters and digits between the last dot and the end count. Neither 'a.' nor 'a. b' has an
 * extension.
 */
export function extensionFromVrAssetFileName(fileName: unknown): string | undefined {
  return normalizeVrAssetExtension(/\.([a-z0-9]+)$/i.exec(stringOf(fileName).trim())?.[1]);
}

export function extensionFromVrAssetMimeType(mimeType: unknown): string | undefined {
  return memberOf(EXTENSION_BY_MIME_TYPE, stringOf(mimeType).trim().toLowerCase());
}

/**
 * An unknown kind gives 'jpg'. Because memberOf finds nothing for inherited names, a kind of
 * 'constructor' is unknown too.
 */
export function defaultExtensionForVrAssetKind(kind: unknown): string {
  return memberOf(EXTENSION_BY_KIND, stringOf(kind).trim()) ?? VR_ASSET_EXTENSION_FALLBACK;
}

/**
 * A reference can be the ID itself or an object with an `assetId`. Null has to be excluded
 * explicitly, because its typeof is 'object'.
 */
function assetIdOf(assetRef: unknown): string | undefined {
  const isId = typeof assetRef !== 'object' || assetRef === null;
  return normalizeVrAssetId(isId ? assetRef : objectOf(assetRef).assetId);
}

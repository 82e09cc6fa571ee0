/** The keys of published tours in the object store. */
import { memberOf } from '../../records/memberOf.ts';

/** Shared files are named after their content, so the extension must always be the same for a MIME type. */
export const CANONICAL_EXTENSION_BY_MIME: Readonly<Record<string, string>> = Object.freeze({
  'image/avif': 'avif',
  'image/gif': 'gif',
  'model/gltf-binary': 'glb',
  'model/gltf+json': 'gltf',
  'image/jpeg': 'jpg',
  'audio/mp4': 'm4a',
  'video/mp4': 'mp4',
  'video/quicktime': 'mov',
  'audio/mpeg': 'mp3',
  'image/png': 'png',
  'audio/wav': 'wav',
  'video/webm': 'webm',
  'image/webp': 'webp',
});

export const MIN_UPLOAD_TARGETS = 2;
/** The config, the asset map and 255 files. */
export const MAX_UPLOAD_TARGETS = 257;
export const MAX_ASSET_MAP_BYTES = 900 * 1024;

export function generationKey(slug: string, generationId: string, file: 'config.json' | 'asset-map.json'): string {
  return `vr/${slug}/${generationId}/${file}`;
}

/** Returns undefined for file types that pages can't show. */
export function sharedAssetKey(
  ownerScope: string,
  { sha256, variantRole, mime }: { sha256: string; variantRole: string; mime: string },
): string | undefined {
  const extension = memberOf(CANONICAL_EXTENSION_BY_MIME, mime);
  return extension && `_vr-assets/v1/${ownerScope}/${sha256}/${variantRole}.${extension}`;
}

export type UploadTargetKind = 'config' | 'asset_map' | 'asset';

export function targetKindOf(ordinal: number): UploadTargetKind {
  if (ordinal === 0) return 'config';
  return ordinal === 1 ? 'asset_map' : 'asset';
}

/**
 * Collects the stored files of a tour for an export. Names and types come from the actual files, not from the tour's
 * data.
 */
import { codedError } from '../../../../shared/errors/codedError.ts';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import type { VrExportManifest, VrExportManifestAsset } from '../../../../shared/vr/exports/vrExportManifest.ts';
import { buildVrAssetDataEntryPath } from '../../../../shared/vr/exports/vrExportZipPlanner.ts';
import { isObject, stringOf } from '../../../../shared/vr/values.ts';
import { normalizeVrAssetExtension } from '../../../../shared/vr/vrAssetReferenceModel.ts';
import { findAssetOriginalPath } from '../assets/vrImportAssetCopy.ts';

export interface VrExportAssetSource {
  readonly assetId: string;
  /** "assets/<asset id>.<extension of the stored file>" */
  readonly archivePath: string;
  /** The same path with the extension from the tour's data. */
  readonly manifestArchivePath: string;
  /** The path of the script that contains the file in an offline tour. */
  readonly jsArchivePath: string;
  /** The path of the stored file. */
  readonly sourcePath: string;
  readonly mimeType: string;
}

const VR_EXPORT_BINARY_MIME_FALLBACK = 'application/octet-stream';
const VR_EXPORT_MIME_BY_EXTENSION: Readonly<Record<string, string>> = {
  gif: 'image/gif',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
  webp: 'image/webp',
  mp4: 'video/mp4',
  mov: 'video/quicktime',
  webm: 'video/webm',
  mp3: 'audio/mpeg',
  m4a: 'audio/mp4',
  wav: 'audio/wav',
};
const MIME_TYPE = /^[a-z0-9.+-]+\/[a-z0-9.+-]+$/;

/** Returns one entry for each asset in the manifest, in the same order. Throws if a file is missing. */
export async function collectManifestAssetSources(manifest: VrExportManifest): Promise<VrExportAssetSource[]> {
  const sources: VrExportAssetSource[] = [];
  for (const asset of manifest.assets) sources.push(await resolveManifestAssetSource(asset));
  return sources;
}

async function resolveManifestAssetSource(asset: VrExportManifestAsset): Promise<VrExportAssetSource> {
  const assetId = asset.assetId.trim();
  const manifestArchivePath = asset.path.trim();
  if (!assetId || !manifestArchivePath) throw codedError('vr_export_asset_manifest_invalid');
  const sourcePath = await findAssetOriginalPath(assetId);
  if (!sourcePath) throw codedError('vr_export_asset_missing', { message: `vr_export_asset_missing:${assetId}` });
  const archivePath = replacePathExtension(manifestArchivePath, extensionOf(sourcePath));
  return {
    assetId,
    archivePath,
    manifestArchivePath,
    jsArchivePath: buildVrAssetDataEntryPath(assetId),
    sourcePath,
    mimeType:
      mimeTypeOfPath(sourcePath) ??
      mimeTypeOfPath(archivePath) ??
      declaredMimeType(asset.mimeType) ??
      VR_EXPORT_BINARY_MIME_FALLBACK,
  };
}

/**
 * Returns a copy of the tour that refers to the stored files, because an image that was imported as JPEG may be stored
 * as PNG.
 */
export function alignVrProjectAssetReferencesToSources<Project>(
  project: Project,
  sources: readonly VrExportAssetSource[],
): Project;
export function alignVrProjectAssetReferencesToSources(
  project: unknown,
  sources: readonly VrExportAssetSource[],
): unknown {
  const stored = new Map(
    sources.flatMap(({ assetId, sourcePath, archivePath, mimeType }) => {
      const extension = extensionOf(sourcePath) || extensionOf(archivePath);
      return assetId && extension ? [[assetId, { extension, mimeType }] as const] : [];
    }),
  );
  if (stored.size === 0) return project;

  const align = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(align);
    if (!isObject(value)) return value;
    const assetId = stringOf(value.assetId).trim();
    const file = stored.get(assetId);
    if (!file) return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, align(member)]));
    const { extension, mimeType } = file;
    return {
      ...value,
      ext: extension,
      extension,
      fileName: replaceFileNameExtension(stringOf(value.fileName), extension, assetId),
      mimeType,
      ...(isObject(value.thumbnail) && { thumbnail: align(value.thumbnail) }),
    };
  };
  return align(project);
}

function replacePathExtension(path: string, extension: string): string {
  const normal = path.replaceAll('\\', '/');
  return extension ? `${normal.replace(/\.[^./]*$/, '')}.${extension}` : normal;
}

function replaceFileNameExtension(fileName: string, extension: string, fallbackStem: string): string {
  const baseName = lastPart(fileName.trim()) || `${fallbackStem}.${extension}`;
  const stem = (baseName.lastIndexOf('.') > 0 ? baseName.slice(0, baseName.lastIndexOf('.')) : baseName).trim();
  return `${stem || fallbackStem}.${extension}`;
}

function mimeTypeOfPath(path: string): string | undefined {
  return memberOf(VR_EXPORT_MIME_BY_EXTENSION, extensionOf(path));
}

function declaredMimeType(declared: string | null): string | undefined {
  const type = (declared ?? '').trim().toLowerCase();
  return MIME_TYPE.test(type) ? type : undefined;
}

/** Returns an empty text if there is no extension. */
function extensionOf(path: string): string {
  const name = lastPart(path);
  const dot = name.lastIndexOf('.');
  return (dot < 0 ? undefined : normalizeVrAssetExtension(name.slice(dot + 1))) ?? '';
}

function lastPart(path: string): string {
  return path.replaceAll('\\', '/').split('/').at(-1) ?? '';
}

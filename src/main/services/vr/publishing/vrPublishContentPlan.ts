/**
 * Describes the files of a publication by their content, so that files of earlier publications need not be uploaded
 * again.
 */
import { createHash } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { codedError } from '../../../../shared/errors/codedError.ts';
import {
  assetIdOfPath,
  CONTENT_MANIFEST_VERSION,
  isMime,
  PUBLIC_VARIANT_ROLES,
  type VrPublishContentManifest,
  type VrPublishContentObject,
  variantOf,
} from '../../../../shared/vr/publishing/contentManifest.ts';
import type { VrPublishPackageObject } from '../../../../shared/vr/publishing/packageManifest.ts';
import { CONFIG_MIME, CONFIG_PATH } from '../../../../shared/vr/publishing/publishShapes.ts';
import { type AssetMetadata, collectAssetMetadata, createCanonicalPublicConfig } from './publicSnapshot.ts';
import type { VrPublishPackageSource } from './publishSources.ts';
import type { VrPublishPackagePlan } from './vrPublishV2Package.ts';

/**
 * Turns a package plan into a manifest that lists each file with its hash, size and type, together
 * with the sources from which the bytes can be read. The config is generated anew from the tour,
 * while the assets are taken from the package after a check against the tour's metadata. The
 * entries are then sorted and serialized, and the fingerprint is the hash of that text. Anything
 * that changes the text, even the order of fields, gives another fingerprint.
 */
export interface VrPublishContentPlan {
  /** The public form of the tour, exactly as it is published. */
  readonly configBuffer: Uint8Array;
  readonly manifest: VrPublishContentManifest;
  /** The exact JSON text from which the fingerprint is calculated. */
  readonly manifestBuffer: Uint8Array;
  readonly manifestFingerprint: string;
  readonly project: Readonly<Record<string, unknown>>;
  /** The files by logical path. */
  readonly sources: ReadonlyMap<string, VrPublishPackageSource>;
}

export async function buildVrPublishContentPlanV2(packagePlan: VrPublishPackagePlan): Promise<VrPublishContentPlan> {
  // Pause here, because a large tour would block the event loop for too long.
  await nextTurn();
  const { project, buffer: configBuffer } = createCanonicalPublicConfig(packagePlan.project);
  await nextTurn();
  const metadata = collectAssetMetadata(packagePlan.project);
  const sources = new Map<string, VrPublishPackageSource>();
  const objects: VrPublishContentObject[] = [];
  for (const file of packagePlan.manifest.objects) {
    // The package's own config is left out, because the public form built above takes its place
    // and is added after the loop.
    if (file.kind === 'config') continue;
    const source = packagePlan.sources.get(file.path);
    // The file on disk must have the size that the package recorded, or the hash in the manifest
    // may no longer describe it.
    if (source?.kind !== 'file' || source.size !== file.size) throw contentError('source_invalid');
    objects.push(assetObject(file, metadata));
    sources.set(file.path, source);
  }
  // assetObject has already refused files that the tour doesn't refer to. A lower count here
  // therefore means the opposite case: the tour refers to an asset that the package lacks.
  if (objects.length !== metadata.size) throw contentError('asset_reference_missing');

  const size = configBuffer.length;
  const noPixels = { width: null, height: null, policyVersion: null };
  objects.push({
    logicalPath: CONFIG_PATH,
    assetId: null,
    variantRole: 'config',
    sha256: sha256Of(configBuffer),
    size,
    mime: CONFIG_MIME,
    ...noPixels,
  });
  sources.set(CONFIG_PATH, { kind: 'buffer', buffer: configBuffer, size });
  // Compares code units instead of using a locale, so that the order, and with it the fingerprint,
  // is the same on every computer. The server client also compares the entries by index. Paths are
  // expected to be distinct, since equal ones would have no defined order.
  objects.sort((one, other) => (one.logicalPath < other.logicalPath ? -1 : 1));
  const manifest: VrPublishContentManifest = {
    version: CONTENT_MANIFEST_VERSION,
    viewerVersion: packagePlan.manifest.projectSummary.viewerVersion,
    objectCount: objects.length,
    totalBytes: objects.reduce((sum, object) => sum + object.size, 0),
    objects,
  };
  const manifestBuffer = Buffer.from(JSON.stringify(manifest));
  return Object.freeze({
    configBuffer,
    manifest,
    manifestBuffer,
    project,
    sources,
    manifestFingerprint: sha256Of(manifestBuffer),
  });
}

/** The order of the fields is part of the format. */
function assetObject(
  { path: logicalPath, sha256, size, mime }: VrPublishPackageObject,
  metadata: ReadonlyMap<string, AssetMetadata>,
): VrPublishContentObject {
  const assetId = assetIdOfPath(logicalPath);
  if (!assetId) throw contentError('asset_path_invalid');
  if (!isMime(mime)) throw contentError('legacy_manifest_invalid');
  // The metadata must know the asset, because its pixel size comes from there and not from the
  // package.
  const pixels = metadata.get(assetId);
  if (!pixels) throw contentError('asset_not_referenced');
  const { variantRole, policyVersion } = variantOf(assetId);
  if (!isPublicRole(variantRole)) throw contentError(`private_variant:${variantRole}`);
  // A variant must be WebP with a width and a height above zero. An original may lack them: with
  // width 4096 and height 0, both become null below.
  const isVariantSound = mime === 'image/webp' && pixels.width && pixels.height;
  if (variantRole !== 'original' && !isVariantSound) throw contentError('public_variant_invalid');
  // The server refuses a width without a height, and vice versa.
  const { width, height } = pixels.width && pixels.height ? pixels : { width: null, height: null };
  return { logicalPath, assetId, variantRole, sha256, size, mime, width, height, policyVersion };
}

function isPublicRole(role: string): role is Exclude<VrPublishContentObject['variantRole'], 'config'> {
  return PUBLIC_VARIANT_ROLES.includes(role);
}

/**
 * Gives lowercase hex. A string is hashed as UTF-8, so a text and a buffer of the same text have
 * the same hash, which the server client relies on for the map.
 */
export function sha256Of(data: string | Uint8Array): string {
  return createHash('sha256').update(data).digest('hex');
}

function contentError(reason: string): Error {
  return codedError(`vr_publish_content_${reason}`);
}

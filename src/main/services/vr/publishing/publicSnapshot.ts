/**
 * Creates the public form of a tour as text that is always identical for the same tour. Publishing fails if a field
 * looks like a secret, a path or the history of a file.
 */
import { codedError } from '../../../../shared/errors/codedError.ts';
import { isRecord, type LooseRecord } from '../../../../shared/records/looseValues.ts';
import { isForbiddenKey, PRIVATE_ASSET_KEYS } from '../../../../shared/vr/privateMembers.ts';

export interface CanonicalPublicConfig {
  readonly project: Readonly<Record<string, unknown>>;
  readonly buffer: Uint8Array;
}

export interface AssetMetadata {
  width: number | null;
  height: number | null;
}

const ROOT_PUBLIC_KEYS = [
  'activeTypeId',
  'floorplans',
  'formConfig',
  'globalOptionSets',
  'id',
  'menu',
  'notice',
  'sceneOrder',
  'scenes',
  'schemaVersion',
  'settings',
  'title',
  'types',
];
/** The author's own data about the tour, which visitors don't get. */
const ROOT_NON_VIEWER_KEYS = ['createdAt', 'expiresAt', 'publishUrl', 'publishedAt', 'status', 'updatedAt'];
const PRIVATE_PANORAMA_KEYS = [
  'source',
  'variants',
  'sourceSha256',
  'variantPolicyVersion',
  'originalWidth',
  'originalHeight',
  'downscaled',
];
const PRIVATE_VARIANT_KEYS = ['bytes', 'sha256', 'variantRole', 'policyVersion'];
const GENERATED_PUBLIC_VARIANT = /^vr_asset_pv\d+_[0-9a-f]{64}_(?:high|thumbnail)$/i;
const PROJECT_ID = /^vr_project_[A-Za-z0-9_-]+$/;
const ASSET_ID = /^vr_asset_[A-Za-z0-9_-]+$/;

/**
 * Checks that a stored snapshot is in the public form, because it may come from an earlier release or may have been
 * edited.
 */
export function assertPublicSafeSnapshot(project: unknown): void {
  for (const image of scenePanoramaImages(project)) {
    for (const file of [image, image.thumbnail].filter(isRecord)) {
      const isVariant = GENERATED_PUBLIC_VARIANT.test(String(file.assetId));
      const privateKeys = isVariant ? [...PRIVATE_PANORAMA_KEYS, ...PRIVATE_VARIANT_KEYS] : PRIVATE_PANORAMA_KEYS;
      if (privateKeys.some((key) => Object.hasOwn(file, key))) {
        throw codedError('vr_publish_package_snapshot_private_panorama_refs');
      }
    }
  }
}

export function createCanonicalPublicConfig(project: unknown): CanonicalPublicConfig {
  if (!isRecord(project) || !PROJECT_ID.test(String(project.id))) throw contentError('project_invalid');
  for (const key of Object.keys(project)) {
    if (!ROOT_PUBLIC_KEYS.includes(key) && !ROOT_NON_VIEWER_KEYS.includes(key)) {
      throw contentError(`config_root_field_unknown:${key}`);
    }
  }
  try {
    assertPublicSafeSnapshot(project);
  } catch (cause) {
    throw codedError('vr_publish_content_config_private_panorama_refs', { cause });
  }
  walk(project, requireNothingPrivate);
  const shown = Object.entries(project).filter(([key]) => ROOT_PUBLIC_KEYS.includes(key));
  const canonical = canonicalizeJsonValue(Object.fromEntries(shown)) as LooseRecord;
  return Object.freeze({ project: canonical, buffer: Uint8Array.from(Buffer.from(JSON.stringify(canonical))) });
}

/** Returns every asset in the tour, with its size if any reference contains it. */
export function collectAssetMetadata(project: unknown): Map<string, AssetMetadata> {
  const assets = new Map<string, AssetMetadata>();
  walk(project, (record, key) => {
    if (key !== 'assetId' || !record.assetId) return;
    const assetId = String(record.assetId);
    if (!ASSET_ID.test(assetId)) throw contentError('asset_id_invalid');
    const known = assets.get(assetId) ?? { width: null, height: null };
    const given = { width: pixelsOf(record.width), height: pixelsOf(record.height) };
    for (const side of ['width', 'height'] as const) {
      if (known[side] && given[side] && known[side] !== given[side]) {
        throw contentError(`asset_metadata_conflict:${assetId}`);
      }
    }
    assets.set(assetId, { width: known.width ?? given.width, height: known.height ?? given.height });
  });
  return assets;
}

function scenePanoramaImages(project: unknown): LooseRecord[] {
  const scenes = isRecord(project) && isRecord(project.scenes) ? Object.values(project.scenes).filter(isRecord) : [];
  return scenes
    .flatMap(({ image, images, individualOptions }) => [
      image,
      ...(isRecord(images) ? Object.values(images) : []),
      ...(Array.isArray(individualOptions) ? individualOptions : []).map((option) => isRecord(option) && option.image),
    ])
    .filter(isRecord);
}

function requireNothingPrivate(record: LooseRecord, key: string): void {
  if (isForbiddenKey(key)) throw contentError(`config_private_field:${key}`);
  if (record.assetId && PRIVATE_ASSET_KEYS.includes(key)) throw contentError(`config_private_asset_field:${key}`);
}

/** Visits every field of every object, parents first. */
function walk(value: unknown, visit: (record: LooseRecord, key: string) => void, path = new Set<object>()): void {
  if (typeof value !== 'object' || value === null) return;
  if (path.has(value)) throw contentError('config_cycle');
  path.add(value);
  if (Array.isArray(value)) for (const item of value) walk(item, visit, path);
  else if (!isPlain(value)) throw contentError('config_invalid');
  else {
    for (const key of Object.keys(value)) {
      visit(value, key);
      walk(value[key], visit, path);
    }
  }
  path.delete(value);
}

/** Returns a copy with its keys sorted by their UTF-8 bytes. Numeric keys always come first in JavaScript. */
function canonicalizeJsonValue(value: unknown): unknown {
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return value;
  if (typeof value === 'number') {
    if (!Number.isFinite(value)) throw contentError('config_number_invalid');
    return value + 0; // This converts -0 to 0.
  }
  if (Array.isArray(value)) {
    return Object.freeze(Array.from(value, (item) => canonicalizeJsonValue(item === undefined ? Symbol() : item)));
  }
  if (!isRecord(value) || !isPlain(value)) throw contentError('config_invalid');
  const members = Object.entries(value).sort(([one], [other]) => compareUtf8(one, other));
  // Build the object from entries, because assigning to "__proto__" would not create a key.
  return Object.freeze(
    Object.fromEntries(
      members.map(([key, member]) => {
        if (member === undefined) throw contentError('config_undefined');
        return [key, canonicalizeJsonValue(member)];
      }),
    ),
  );
}

/** Compares by UTF-8 bytes. The order differs from that of strings only for characters above U+FFFF. */
function compareUtf8(one: string, other: string): number {
  if (/[\ud800-\udfff]/.test(one + other)) return Buffer.compare(Buffer.from(one), Buffer.from(other));
  return one < other ? -1 : Number(one > other);
}

function pixelsOf(value: unknown): number | null {
  const pixels = typeof value === 'string' && /^\d+$/.test(value) ? Number(value) : value;
  return Number.isSafeInteger(pixels) && Number(pixels) > 0 ? Number(pixels) : null;
}

function isPlain(value: object): value is LooseRecord {
  const prototype = Object.getPrototypeOf(value);
  return prototype === null || prototype === Object.prototype;
}

function contentError(reason: string): Error {
  return codedError(`vr_publish_content_${reason}`);
}

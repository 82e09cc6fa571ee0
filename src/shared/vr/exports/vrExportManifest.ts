/** Lists the files that visitors of a tour need. Exports and published pages contain exactly these. */
import { type LooseRecord, listOf, recordOf } from '../../records/looseValues.ts';
import { stringOf } from '../values.ts';
import {
  buildStaticVrAssetPath,
  normalizeVrAssetId,
  resolveVrAssetExtension,
  VR_ASSET_KIND_AUDIO,
  VR_ASSET_KIND_FLOORPLAN,
  VR_ASSET_KIND_INFO_IMAGE,
  VR_ASSET_KIND_INFO_VIDEO,
  VR_ASSET_KIND_NADIR,
  VR_ASSET_KIND_PANORAMA,
  VR_ASSET_KIND_THUMBNAIL,
} from '../vrAssetReferenceModel.ts';
import { getProjectSceneEntries } from '../vrProjectMigrations.ts';

export interface VrExportManifest {
  /**
   * A literal type, so code that builds a manifest of another version doesn't compile.
   */
  readonly schemaVersion: 1;
  readonly assets: readonly VrExportManifestAsset[];
}

export interface VrExportManifestAsset {
  /**
   * The normalized id, which is also the key by which uses are merged.
   */
  readonly assetId: string;
  readonly ext: string;
  /**
   * Comes from the first use that has a name, which needn't be the first use of the asset. The
   * same applies to `mimeType`.
   */
  readonly fileName: string | null;
  readonly mimeType: string | null;
  /** "assets/<asset id>.<ext>" */
  readonly path: string;
  /** Where the tour uses the file. There can be several places. */
  readonly refs: readonly VrExportAssetUse[];
}

export interface VrExportAssetUse {
  readonly role: VrExportAssetRole;
  /** The path from the tour object, such as "scenes.<scene id>.image". */
  readonly path: string;
}

export const VR_EXPORT_ASSET_ROLE_SCENE_BASE = 'scene-base';
export const VR_EXPORT_ASSET_ROLE_SCENE_GLOBAL = 'scene-global';
export const VR_EXPORT_ASSET_ROLE_SCENE_INDIVIDUAL = 'scene-individual';
export const VR_EXPORT_ASSET_ROLE_INFO_IMAGE = 'info-image';
export const VR_EXPORT_ASSET_ROLE_INFO_VIDEO = 'info-video';
export const VR_EXPORT_ASSET_ROLE_NADIR = 'nadir';
export const VR_EXPORT_ASSET_ROLE_AUDIO = 'audio';
export const VR_EXPORT_ASSET_ROLE_FLOORPLAN = 'floorplan';
export const VR_EXPORT_ASSET_ROLE_THUMBNAIL = 'thumbnail';

/** The kind of file for each role, used if the reference doesn't contain it. */
const FALLBACK_KINDS = {
  [VR_EXPORT_ASSET_ROLE_SCENE_BASE]: VR_ASSET_KIND_PANORAMA,
  [VR_EXPORT_ASSET_ROLE_SCENE_GLOBAL]: VR_ASSET_KIND_PANORAMA,
  [VR_EXPORT_ASSET_ROLE_SCENE_INDIVIDUAL]: VR_ASSET_KIND_PANORAMA,
  [VR_EXPORT_ASSET_ROLE_INFO_IMAGE]: VR_ASSET_KIND_INFO_IMAGE,
  [VR_EXPORT_ASSET_ROLE_INFO_VIDEO]: VR_ASSET_KIND_INFO_VIDEO,
  [VR_EXPORT_ASSET_ROLE_NADIR]: VR_ASSET_KIND_NADIR,
  [VR_EXPORT_ASSET_ROLE_AUDIO]: VR_ASSET_KIND_AUDIO,
  [VR_EXPORT_ASSET_ROLE_FLOORPLAN]: VR_ASSET_KIND_FLOORPLAN,
  [VR_EXPORT_ASSET_ROLE_THUMBNAIL]: VR_ASSET_KIND_THUMBNAIL,
} as const;

/**
 * Derived from the table, so a role can't exist without a fallback kind.
 */
export type VrExportAssetRole = keyof typeof FALLBACK_KINDS;

/**
 * Carries the raw reference until the uses are merged. It isn't copied to the manifest, which
 * keeps just the role and path.
 */
type Use = VrExportAssetUse & { readonly ref: LooseRecord };

/**
 * Lists each asset once, in the order in which the tour refers to them. The tour should be normalized, but the function
 * never throws.
 */
export function buildVrExportManifest(project: unknown): VrExportManifest {
  // A Map keeps the position of a key when its value is replaced. Assets therefore stay where they
  // were first used, even if later uses are added.
  const assets = new Map<string, VrExportManifestAsset>();
  // Scenes come before floor plans. This order matters beyond the output, because the first use of
  // an asset decides its extension and path.
  const uses = [
    ...getProjectSceneEntries(project).flatMap(([id, scene]) => usesOfScene(`scenes.${id}`, scene)),
    ...membersOf(recordOf(project).floorplans, 'floorplans').flatMap(([path, floorplan]) =>
      mediaUse(VR_EXPORT_ASSET_ROLE_FLOORPLAN, `${path}.image`, floorplan.image),
    ),
  ];
  for (const { ref, role, path } of uses) {
    const assetId = normalizeVrAssetId(ref.assetId);
    // Unused places, such as a scene without audio, arrive here as empty records and are dropped.
    if (!assetId) continue;
    // A file used as a panorama and again as a floor plan gets its extension from the panorama.
    // The role of the later use is recorded but doesn't change the path.
    const known = assets.get(assetId) ?? newAsset(assetId, ref, role);
    // Replaces the entry by a copy, as its fields are read-only. Empty strings count as missing,
    // so a later use can still supply the name or type.
    assets.set(assetId, {
      ...known,
      fileName: known.fileName ?? (stringOf(ref.fileName) || null),
      mimeType: known.mimeType ?? (stringOf(ref.mimeType) || stringOf(ref.contentType) || null),
      refs: [...known.refs, { role, path }],
    });
  }
  return { schemaVersion: 1, assets: [...assets.values()] };
}

function newAsset(assetId: string, ref: LooseRecord, role: VrExportAssetRole): VrExportManifestAsset {
  // Matters when the reference doesn't reveal its format: the test's `nadirPatch` becomes .png and
  // its `video` .mp4.
  const kind = FALLBACK_KINDS[role];
  // The extension and the path are derived from the same reference and kind, so that they agree.
  const ext = resolveVrAssetExtension(ref, kind);
  const path = buildStaticVrAssetPath(ref, kind) ?? '';
  return { assetId, ext, fileName: null, mimeType: null, path, refs: [] };
}

/**
 * Absent parts need no checks here, since each helper accepts any value. The set id becomes part
 * of the path, and `Object.entries` returns ids that look like integers first, in ascending order.
 */
function usesOfScene(path: string, scene: LooseRecord): Use[] {
  return [
    ...usesOfImage(VR_EXPORT_ASSET_ROLE_SCENE_BASE, `${path}.image`, scene.image),
    ...Object.entries(recordOf(scene.images)).flatMap(([setId, image]) =>
      usesOfImage(VR_EXPORT_ASSET_ROLE_SCENE_GLOBAL, `${path}.images.${setId}`, image),
    ),
    ...membersOf(scene.individualOptions, `${path}.individualOptions`).flatMap(([option, { image }]) =>
      usesOfImage(VR_EXPORT_ASSET_ROLE_SCENE_INDIVIDUAL, `${option}.image`, image),
    ),
    ...membersOf(scene.infoHotspots, `${path}.infoHotspots`).flatMap(([hotspot, { image, video }]) => [
      mediaUse(VR_EXPORT_ASSET_ROLE_INFO_IMAGE, `${hotspot}.image`, image),
      mediaUse(VR_EXPORT_ASSET_ROLE_INFO_VIDEO, `${hotspot}.video`, video),
    ]),
    mediaUse(VR_EXPORT_ASSET_ROLE_NADIR, `${path}.nadirPatch`, scene.nadirPatch),
    mediaUse(VR_EXPORT_ASSET_ROLE_AUDIO, `${path}.audioAsset`, scene.audioAsset),
  ];
}

/**
 * Used for panoramas, whose thumbnails are exported too. Info images and floor plans go through
 * `mediaUse` directly, so their thumbnails aren't listed.
 */
function usesOfImage(role: VrExportAssetRole, path: string, image: unknown): Use[] {
  // The thumbnail is read even if the image itself has no asset id, and is then listed alone.
  const { thumbnail } = recordOf(image);
  return [mediaUse(role, path, image), mediaUse(VR_EXPORT_ASSET_ROLE_THUMBNAIL, `${path}.thumbnail`, thumbnail)];
}

function mediaUse(role: VrExportAssetRole, path: string, ref: unknown): Use {
  return { role, path, ref: recordOf(ref) };
}

/**
 * Returns the items of a list with their paths. Invalid items become empty records, so that the indexes stay correct.
 */
function membersOf(list: unknown, path: string): [string, LooseRecord][] {
  // For [null, option], the option gets the path "….1". Filtering the list first would give it 0,
  // and the path would point to the wrong item.
  return listOf(list).map((item, index) => [`${path}.${index}`, recordOf(item)]);
}

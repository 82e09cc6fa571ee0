/**
 * Converts tours of earlier versions. They stored the versions of a scene as a list in the scene, and the scenes of a
 * type as a list in the type. Each step runs only if the current fields are missing, so it isn't needed again after the
 * tour has been saved.
 */
import { type LooseRecord, listOf } from '../records/looseValues.ts';
import { memberOf } from '../records/memberOf.ts';
import { normalizeOptionalSceneImageRef } from './assetRefs.ts';
import {
  VR_GLOBAL_OPTION_PRESET_NAMES,
  VR_LEGACY_SCENE_OPTION_PRESET_LABEL_DEFAULT,
  VR_MAX_GLOBAL_GROUP_SETS,
  VR_MAX_INDIVIDUAL_OPTIONS,
} from './constants/vrOptionConstants.ts';
import type { VrGlobalOptionSet, VrImageRef, VrIndividualOption, VrProject, VrScene } from './model.ts';
import {
  buildGlobalSetNameMap,
  createBaseGlobalOptionSet,
  createVrGlobalOptionSet,
  createVrIndividualOption,
  getBaseGlobalSetId,
} from './options.ts';
import { cleanNullableString, cleanString, isObject, objectOf, stringOf } from './values.ts';

/** One version of a scene. The first one is the scene itself, the others are its variants. */
interface LegacySceneOption {
  label: string;
  image: VrImageRef;
}

/** Returns the scenes with their ids, first in the author's order, then the remaining ones. */
export function getProjectSceneEntries(project: Pick<VrProject, 'scenes' | 'sceneOrder'>): [string, VrScene][];
export function getProjectSceneEntries(project: unknown): [string, LooseRecord][];
export function getProjectSceneEntries(project: unknown): [string, unknown][] {
  const { scenes, sceneOrder } = objectOf(project);
  const stored = objectOf(scenes);
  const ordered = listOf(sceneOrder).map(stringOf);
  const orderedIds = new Set(ordered);
  const others = Object.keys(stored).filter((id) => !orderedIds.has(id));
  return [...ordered, ...others].flatMap((id) => {
    const scene = memberOf(stored, id);
    return isObject(scene) ? [[id, scene]] : [];
  });
}

/** Maps scene ids to type ids, based on the older lists. If several types list a scene, the first one is used. */
export function buildLegacySceneTypeMap(project: unknown, validTypeIds: ReadonlySet<string>): Map<string, string> {
  const typeOfScene = new Map<string, string>();
  for (const type of listOf(objectOf(project).types)) {
    const { id, sceneIds } = objectOf(type);
    const typeId = cleanNullableString(id);
    if (typeId === null || !validTypeIds.has(typeId)) continue;
    for (const sceneId of listOf(sceneIds).map(cleanNullableString)) {
      if (sceneId !== null && !typeOfScene.has(sceneId)) typeOfScene.set(sceneId, typeId);
    }
  }
  return typeOfScene;
}

/** Creates the option sets of an older tour: the base set, and one set for each name of its scenes' variants. */
export function createMigratedGlobalOptionSets(project: unknown): VrGlobalOptionSet[] {
  const base = createBaseGlobalOptionSet();
  const variants = getProjectSceneEntries(project).flatMap(([, scene]) => getLegacySceneOptions(scene).slice(1));
  const labels = new Set(variants.map(({ label }) => label).filter((label) => label !== base.name));
  const names = new Set([...VR_GLOBAL_OPTION_PRESET_NAMES.filter((name) => labels.has(name)), ...labels]);
  return [base, ...[...names].slice(0, VR_MAX_GLOBAL_GROUP_SETS - 1).map((name) => createVrGlobalOptionSet({ name }))];
}

/** The scene's own image belongs to the base set. The image of a variant belongs to the set with the same name. */
export function migrateLegacySceneImages(
  scene: unknown,
  globalOptionSets: readonly VrGlobalOptionSet[],
): Record<string, VrImageRef> {
  const [first, ...variants] = getLegacySceneOptions(scene);
  const base = normalizeOptionalSceneImageRef(objectOf(scene).image) ?? first?.image;
  const setOf = variantSets(globalOptionSets);
  const entries = variants.flatMap(({ label, image }) => {
    const setId = setOf.get(label);
    return setId === undefined ? [] : [[setId, image] as const];
  });
  return Object.fromEntries(base ? [[getBaseGlobalSetId(globalOptionSets), base] as const, ...entries] : entries);
}

/** Returns the variants for which there is no set. */
export function migrateLegacyIndividualOptions(
  scene: unknown,
  globalOptionSets: readonly VrGlobalOptionSet[],
): VrIndividualOption[] {
  const setOf = variantSets(globalOptionSets);
  return getLegacySceneOptions(scene)
    .slice(1)
    .filter(({ label }) => !setOf.has(label))
    .slice(0, VR_MAX_INDIVIDUAL_OPTIONS)
    .map(({ label, image }) => createVrIndividualOption({ name: label, image }));
}

function getLegacySceneOptions(scene: unknown): LegacySceneOption[] {
  const { image: ownImage, options } = objectOf(scene);
  const fallbackImage = normalizeOptionalSceneImageRef(ownImage);
  const found = listOf(options).flatMap((option, index) => {
    const { image: stored, label, name } = objectOf(option);
    const image = stored ? normalizeOptionalSceneImageRef(stored) : index === 0 && fallbackImage;
    return image ? [{ label: cleanString(label || name, defaultLabel(index)), image }] : [];
  });
  return found.length > 0 || !fallbackImage ? found : [{ label: defaultLabel(0), image: fallbackImage }];
}

function defaultLabel(index: number): string {
  const label = VR_LEGACY_SCENE_OPTION_PRESET_LABEL_DEFAULT;
  return index === 0 ? label : `${label} ${index + 1}`;
}

/** Returns the set ids by name, without the base set, which belongs to the scene itself. */
function variantSets(globalOptionSets: readonly VrGlobalOptionSet[]): Map<string, string> {
  const baseId = getBaseGlobalSetId(globalOptionSets);
  return new Map([...buildGlobalSetNameMap(globalOptionSets)].filter(([, id]) => id !== baseId));
}

/** Normalizes the global option sets of a tour, and the images and options of its scenes. */

import { listOf } from '../records/looseValues.ts';
import { memberOf } from '../records/memberOf.ts';
import { normalizeOptionalSceneImageRef } from './assetRefs.ts';
import {
  VR_GLOBAL_OPTION_BASE_SET_ID,
  VR_GLOBAL_OPTION_PRESET_NAME_DISPLAY,
  VR_GLOBAL_OPTION_PRESET_NAMES,
  VR_GLOBAL_OPTION_SET_ROLE_GROUP,
  VR_MAX_GLOBAL_GROUP_SETS,
  VR_MAX_GLOBAL_TOGGLE_SETS,
  VR_MAX_INDIVIDUAL_OPTIONS,
} from './constants/vrOptionConstants.ts';
import type {
  VrDroppedGlobalOptionSet,
  VrGlobalOptionSet,
  VrGlobalOptionSetRole,
  VrImageRef,
  VrIndividualOption,
} from './model.ts';
import { defaultIndividualOptionName, getBaseGlobalSetId, roleOf } from './options.ts';
import {
  claimId,
  cleanNullableString,
  cleanString,
  createId,
  isObject,
  mapMembers,
  objectOf,
  stringOf,
} from './values.ts';
import {
  createMigratedGlobalOptionSets,
  migrateLegacyIndividualOptions,
  migrateLegacySceneImages,
} from './vrProjectMigrations.ts';

/**
 * The limits apply to each role separately, so many group sets never use up the room for toggle
 * sets. The record type demands an entry for every role, which the lookup during normalization
 * relies on.
 */
export const ROLE_LIMITS: Readonly<
  Record<VrGlobalOptionSetRole, { most: number; reason: VrDroppedGlobalOptionSet['reason'] }>
> = {
  group: { most: VR_MAX_GLOBAL_GROUP_SETS, reason: 'max_global_group_sets' },
  toggle: { most: VR_MAX_GLOBAL_TOGGLE_SETS, reason: 'max_global_toggle_sets' },
};

/**
 * For callers that don't need to know which sets were removed.
 */
export function normalizeVrGlobalOptionSets(project: unknown): VrGlobalOptionSet[] {
  return normalizeVrGlobalOptionSetsWithReport(project).globalOptionSets;
}

/** Default names and roles depend on the original position, even if earlier sets were removed. */
export function normalizeVrGlobalOptionSetsWithReport(project: unknown): {
  globalOptionSets: VrGlobalOptionSet[];
  droppedSets: VrDroppedGlobalOptionSet[];
} {
  const stored = listOf(objectOf(project).globalOptionSets);
  // A missing and an empty list are treated alike: the sets are derived from the older format, and
  // nothing is reported as dropped.
  if (stored.length === 0) return { globalOptionSets: createMigratedGlobalOptionSets(project), droppedSets: [] };

  const globalOptionSets: VrGlobalOptionSet[] = [];
  const droppedSets: VrDroppedGlobalOptionSet[] = [];
  const usedIds = new Set<string>();
  for (const [index, value] of stored.entries()) {
    const set = objectOf(value);
    const id = cleanNullableString(set.id);
    // The first set is the base set, so it becomes a group set even if it was stored as a toggle.
    // It then counts towards the group limit.
    const role = index === 0 ? VR_GLOBAL_OPTION_SET_ROLE_GROUP : roleOf(set.role);
    const name = cleanString(set.name || set.label, defaultSetName(index));
    const { most, reason } = ROLE_LIMITS[role];
    // Counts only sets already kept, so the earliest ones win. If the limit for groups were 2, a
    // third group set would be dropped, but a toggle set after it could still be kept.
    if (globalOptionSets.filter((kept) => kept.role === role).length >= most) {
      // Reports the id as stored, possibly null. A dropped set doesn't claim its id, so a later
      // set can still use it.
      droppedSets.push({ id, name, role, reason });
    } else {
      // Only the first set falls back to the default base id, under which scene images may be
      // stored. Others without an id leave the choice to `claimId`.
      const wantedId = id ?? (index === 0 ? VR_GLOBAL_OPTION_BASE_SET_ID : null);
      globalOptionSets.push({ id: claimId(wantedId, 'vr_global_set', usedIds), name, role });
    }
  }
  return { globalOptionSets, droppedSets };
}

export function normalizeVrSceneImages(
  scene: unknown,
  globalOptionSets: readonly VrGlobalOptionSet[],
): Record<string, VrImageRef> {
  const stored = objectOf(scene).images;
  // Without an `images` object, the scene is read in the older format.
  if (!isObject(stored)) return migrateLegacySceneImages(scene, globalOptionSets);
  const setIds = new Set(globalOptionSets.map(({ id }) => id));
  // Images of sets that no longer exist, including those dropped for exceeding a limit, are left
  // out.
  const images = mapMembers(stored, (value, setId) =>
    setIds.has(setId) ? normalizeOptionalSceneImageRef(value) : null,
  );
  const baseId = getBaseGlobalSetId(globalOptionSets);
  // Nothing is moved if the base set already has an image, or if the default id belongs to one of
  // the sets, because the image stored there is then that set's own.
  if (Object.hasOwn(images, baseId) || setIds.has(VR_GLOBAL_OPTION_BASE_SET_ID)) return images;
  // A new scene is created before it belongs to a tour, so its image uses the default id of a base set.
  const newcomer = normalizeOptionalSceneImageRef(memberOf(stored, VR_GLOBAL_OPTION_BASE_SET_ID));
  // With the base set `a` and an image stored only under the default id, the result is `{ a: image
  // }`. The spread can't overwrite it, since `images` has no member for the base set at this
  // point.
  return newcomer ? { [baseId]: newcomer, ...images } : images;
}

export function normalizeVrIndividualOptions(
  scene: unknown,
  globalOptionSets: readonly VrGlobalOptionSet[],
): VrIndividualOption[] {
  const stored = objectOf(scene).individualOptions;
  // Unlike the global sets, an empty array is kept as it is: a scene may have no options. Only a
  // value that isn't an array is migrated.
  if (!Array.isArray(stored)) return migrateLegacyIndividualOptions(scene, globalOptionSets);
  // Options beyond the limit are cut off without a report.
  return stored.slice(0, VR_MAX_INDIVIDUAL_OPTIONS).map(normalizeVrIndividualOption);
}

/**
 * `index` only serves the default name. An option without a usable image is kept, with `image` set
 * to null.
 */
export function normalizeVrIndividualOption(option: unknown, index: number): VrIndividualOption {
  const { id, name, label, image } = objectOf(option);
  return {
    id: stringOf(id) || createId('vr_individual_option'),
    name: cleanString(name || label, defaultIndividualOptionName(index)),
    image: normalizeOptionalSceneImageRef(image),
  };
}

/**
 * `index` starts at 0. Past the end of the preset names, the number is the position plus one, so
 * index 5 gives a name ending in 6.
 */
function defaultSetName(index: number): string {
  return VR_GLOBAL_OPTION_PRESET_NAMES[index] ?? `${VR_GLOBAL_OPTION_PRESET_NAME_DISPLAY} ${index + 1}`;
}

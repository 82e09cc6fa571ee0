/** Creates and names the option sets of a tour and the options of its scenes. */
import { memberOf } from '../records/memberOf.ts';
import { normalizeOptionalSceneImageRef } from './assetRefs.ts';
import {
  VR_GLOBAL_OPTION_BASE_SET_ID,
  VR_GLOBAL_OPTION_PRESET_NAME_DISPLAY,
  VR_GLOBAL_OPTION_SET_ROLE_GROUP,
  VR_GLOBAL_OPTION_SET_ROLES,
  VR_INDIVIDUAL_OPTION_DEFAULT_NAME_PREFIX,
} from './constants/vrOptionConstants.ts';
import type { VrGlobalOptionSet, VrGlobalOptionSetRole, VrIndividualOption } from './model.ts';
import { cleanNullableString, cleanString, createId } from './values.ts';

/**
 * The members are unknown so that unchecked input can be passed; `createVrGlobalOptionSet` cleans
 * each of them.
 */
export interface NewGlobalOptionSet {
  id?: unknown;
  name?: unknown;
  role?: unknown;
}

/**
 * Doesn't compare the id with those of existing sets, so a caller that passes one is responsible
 * for its uniqueness.
 */
export function createVrGlobalOptionSet({ id, name, role }: NewGlobalOptionSet = {}): VrGlobalOptionSet {
  return {
    id: cleanNullableString(id) ?? createId('vr_global_set'),
    name: cleanString(name, VR_GLOBAL_OPTION_PRESET_NAME_DISPLAY),
    role: roleOf(role),
  };
}

/**
 * Leaves out the role, which `roleOf` turns into the group role that a base set must have.
 */
export function createBaseGlobalOptionSet(name?: unknown): VrGlobalOptionSet {
  return createVrGlobalOptionSet({ id: VR_GLOBAL_OPTION_BASE_SET_ID, name });
}

/**
 * The position alone decides, not the id or role, so reordering the sets changes the base set. An
 * empty list gives the default id.
 */
export function getBaseGlobalSetId(globalOptionSets: readonly VrGlobalOptionSet[]): string {
  return globalOptionSets[0]?.id ?? VR_GLOBAL_OPTION_BASE_SET_ID;
}

/** Returns the set whose panorama the scene shows until the visitor chooses another one. */
export function getDefaultSetId(
  { images, defaultSetId }: { images: Readonly<Record<string, unknown>>; defaultSetId?: string | undefined },
  globalOptionSets: readonly VrGlobalOptionSet[],
): string {
  // The scene's own choice counts only if it has an image for that set. With `defaultSetId` 'b'
  // but images only for 'a', the base set is returned, without checking that it has an image.
  return defaultSetId && memberOf(images, defaultSetId) ? defaultSetId : getBaseGlobalSetId(globalOptionSets);
}

/** If two sets have the same name, the first one is used. */
export function buildGlobalSetNameMap(globalOptionSets: readonly VrGlobalOptionSet[]): Map<string, string> {
  // A Map keeps the last value for a key, so the list is reversed to let the first set win: with x
  // and y both named 'Night', y is entered first and x replaces it. Keys are trimmed, so trim a
  // name before looking it up. Blank names are skipped.
  return new Map(
    globalOptionSets.toReversed().flatMap(({ id, name }) => (name.trim() ? [[name.trim(), id] as const] : [])),
  );
}

/**
 * Missing and unknown roles become the group role.
 */
export function roleOf(value: unknown): VrGlobalOptionSetRole {
  const role = cleanNullableString(value);
  return VR_GLOBAL_OPTION_SET_ROLES.find((valid) => valid === role) ?? VR_GLOBAL_OPTION_SET_ROLE_GROUP;
}

export function createVrIndividualOption({
  name,
  image,
}: {
  name?: unknown;
  image?: unknown;
} = {}): VrIndividualOption {
  // Without a name, the option is always numbered 1, because the scene's other options aren't
  // known here. For a second option, pass `defaultIndividualOptionName(1)`.
  return {
    id: createId('vr_individual_option'),
    name: cleanString(name, defaultIndividualOptionName(0)),
    image: normalizeOptionalSceneImageRef(image),
  };
}

/**
 * Takes a position that starts at 0, while the visible number starts at 1. No space is added after
 * the prefix.
 */
export function defaultIndividualOptionName(index: number): string {
  return `${VR_INDIVIDUAL_OPTION_DEFAULT_NAME_PREFIX}${index + 1}`;
}

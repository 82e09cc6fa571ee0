/** Creates and normalizes the scenes of a tour: their panoramas, initial view and hotspots. */

import { listOf } from '../records/looseValues.ts';
import { memberOf } from '../records/memberOf.ts';
import { clampNumber, finiteNumber } from '../records/numbers.ts';
import { normalizeOptionalSceneImageRef, normalizeVrSceneImageRef } from './assetRefs.ts';
import {
  VR_FLOORPLAN_COORDINATE_MAX,
  VR_FLOORPLAN_COORDINATE_MIN,
  VR_FLOORPLAN_DEFAULT_HEADING_OFFSET_RADIANS,
  VR_FLOORPLAN_DEFAULT_MARKER_X,
  VR_FLOORPLAN_DEFAULT_MARKER_Y,
} from './constants/vrFloorplanConstants.ts';
import type {
  VrFloorplan,
  VrGlobalOptionSet,
  VrInitialView,
  VrScene,
  VrSceneFloorplanPos,
  VrSceneYawLimits,
} from './model.ts';
import { normalizeVrIndividualOptions, normalizeVrSceneImages } from './optionSets.ts';
import { getBaseGlobalSetId, getDefaultSetId } from './options.ts';
import { normalizeVrTypeId } from './types.ts';
import {
  cleanNullableString,
  cleanString,
  createId,
  isObject,
  mapMembers,
  objectOf,
  stringOf,
  toSixDecimals,
} from './values.ts';
import { normalizeVrIndividualHotspot, normalizeVrInfoHotspot, normalizeVrLinkHotspot } from './vrHotspotFactory.ts';
import { clampYawToLimits, normalizeSceneYawLimits } from './vrSceneYawLimits.ts';

export const DEFAULT_SCENE_NAME = 'Untitled Scene';
export const VR_DEFAULT_FOV = Math.PI / 2;
/**
 * Shared and frozen, so a scene must get a copy of it, as in createVrScene, for its view to be
 * editable.
 */
export const VR_DEFAULT_INITIAL_VIEW: Readonly<VrInitialView> = Object.freeze({
  yaw: 0,
  pitch: 0,
  fov: VR_DEFAULT_FOV,
});

/** The normalized parts of the tour that are needed to validate a scene. */
export interface VrSceneContext {
  globalOptionSets: readonly VrGlobalOptionSet[];
  floorplans: readonly VrFloorplan[];
  validTypeIds: ReadonlySet<string>;
  fallbackTypeId: string;
  /** The type whose older list contains the scene. Used if the scene has no type of its own. */
  legacyTypeId?: string;
}

export function createVrScene({ id, name, typeId, image, globalOptionSets = [] }: NewScene = {}): VrScene {
  // Normalized once and used twice: as the image that the scene shows and as the entry of the base
  // set. Without a picture, the scene gets an empty reference and no entries.
  const picture = normalizeOptionalSceneImageRef(image);
  return {
    id: cleanNullableString(id) ?? createId('vr_scene'),
    name: cleanString(name, DEFAULT_SCENE_NAME),
    typeId: typeId || null,
    group: null,
    image: picture ?? normalizeVrSceneImageRef(null),
    images: picture ? { [getBaseGlobalSetId(globalOptionSets)]: picture } : {},
    initialView: { ...VR_DEFAULT_INITIAL_VIEW },
    viewLimits: { yaw: normalizeSceneYawLimits() },
    individualOptions: [],
    individualHotspots: [],
    linkHotspots: [],
    infoHotspots: [],
    floorplanPos: null,
    nadirPatch: null,
    audioAsset: null,
  };
}

interface NewScene {
  id?: unknown;
  name?: unknown;
  /**
   * Not compared with the types of the tour here. That happens when the scene is normalized.
   */
  typeId?: string | null;
  image?: unknown;
  /** The option sets of the tour. The image is added to the first one. */
  globalOptionSets?: readonly VrGlobalOptionSet[];
}

export function normalizeVrScene(scene: unknown, context: VrSceneContext): VrScene {
  // Takes the fields of older formats and the stored defaultSetId out of `stored`, so that the
  // spread below can't copy them to the result. The functions that convert them get the original
  // scene instead.
  const { options, defaultOptionId, optionExtraHotspots, defaultSetId, ...stored } = objectOf(scene);
  const { globalOptionSets, floorplans, validTypeIds, fallbackTypeId, legacyTypeId } = context;
  const images = normalizeVrSceneImages(scene, globalOptionSets);
  // Needs the normalized images, because the set to show depends on which images the scene still
  // has.
  const shownSetId = getDefaultSetId({ images, defaultSetId: stringOf(defaultSetId) }, globalOptionSets);
  const individualOptions = normalizeVrIndividualOptions(scene, globalOptionSets);
  // Must be known before the initial view is normalized, because the yaw of the view is limited to
  // this range.
  const yawLimits = normalizeSceneYawLimits(objectOf(stored.viewLimits).yaw);
  // The spread comes first, so the normalized fields replace the stored ones and other fields,
  // such as the id, stay as they are. defaultSetId is only written if it differs from the base
  // set. Link targets aren't checked here, because that takes all scenes of the tour.
  return {
    ...stored,
    name: cleanString(stored.name, DEFAULT_SCENE_NAME),
    typeId: normalizeVrTypeId(stored.typeId || legacyTypeId, validTypeIds, fallbackTypeId),
    image: memberOf(images, shownSetId) ?? normalizeVrSceneImageRef(null),
    images,
    ...(shownSetId !== getBaseGlobalSetId(globalOptionSets) && { defaultSetId: shownSetId }),
    initialView: normalizeVrInitialView(stored.initialView, yawLimits),
    viewLimits: { yaw: yawLimits },
    individualOptions,
    individualHotspots: listOf(stored.individualHotspots).map((hotspot) =>
      normalizeVrIndividualHotspot(hotspot, individualOptions),
    ),
    linkHotspots: listOf(stored.linkHotspots).map(normalizeVrLinkHotspot),
    infoHotspots: listOf(stored.infoHotspots).map(normalizeVrInfoHotspot),
    floorplanPos: normalizeVrSceneFloorplanPos(stored.floorplanPos, floorplans),
  };
}

/** Links can only lead to scenes of the same type. Other links are kept without a target. */
export function normalizeVrSceneLinkTargetsByType(scenes: Readonly<Record<string, VrScene>>): Record<string, VrScene> {
  // Run this after all scenes are normalized, because it compares their final types. It builds new
  // scenes and doesn't change the given ones.
  return mapMembers(scenes, (scene) => ({
    ...scene,
    linkHotspots: scene.linkHotspots.map((hotspot) => {
      // A target that doesn't exist gives undefined, which equals neither a type id nor null. In a
      // tour where "s" has type "a" and "u" has type "b", a link from "s" to "u" loses its target,
      // but a link from "s" to itself stays.
      const isReachable = hotspot.target !== null && memberOf(scenes, hotspot.target)?.typeId === scene.typeId;
      return isReachable ? hotspot : { ...hotspot, target: null };
    }),
  }));
}

/**
 * Anything that isn't an object gives the default view, limited to the yaw range. The field of
 * view must stay above zero, so 0 and negative numbers become Number.EPSILON.
 */
export function normalizeVrInitialView(initialView?: unknown, yawLimits?: VrSceneYawLimits): VrInitialView {
  const { yaw, pitch, fov } = objectOf(initialView);
  return {
    yaw: clampYawToLimits(yaw, yawLimits),
    pitch: finiteNumber(pitch, 0),
    fov: Math.max(Number.EPSILON, finiteNumber(fov, VR_DEFAULT_FOV)),
  };
}

/** Returns null if the scene isn't on any of these floor plans. */
export function normalizeVrSceneFloorplanPos(
  floorplanPos: unknown,
  floorplans: readonly Pick<VrFloorplan, 'id'>[],
): VrSceneFloorplanPos | null {
  if (!isObject(floorplanPos)) return null;
  // The cleaned id is compared and returned, so " f " finds the floor plan "f" and is stored
  // without spaces.
  const floorplanId = cleanNullableString(floorplanPos.floorplanId);
  // Without this check, a scene could keep a position on a floor plan that is no longer in the
  // tour.
  if (floorplanId === null || !floorplans.some(({ id }) => id === floorplanId)) return null;
  return {
    floorplanId,
    x: coordinateOf(floorplanPos.x, VR_FLOORPLAN_DEFAULT_MARKER_X),
    y: coordinateOf(floorplanPos.y, VR_FLOORPLAN_DEFAULT_MARKER_Y),
    headingOffset: finiteNumber(floorplanPos.headingOffset, VR_FLOORPLAN_DEFAULT_HEADING_OFFSET_RADIANS),
  };
}

/**
 * The fallback only replaces values that aren't finite numbers. Numbers outside the range move to
 * its nearest end, so 7 becomes 1 and not the default, and the result is rounded to six decimals.
 */
function coordinateOf(value: unknown, fallback: number): number {
  const coordinate = finiteNumber(value, fallback);
  return toSixDecimals(clampNumber(coordinate, VR_FLOORPLAN_COORDINATE_MIN, VR_FLOORPLAN_COORDINATE_MAX));
}

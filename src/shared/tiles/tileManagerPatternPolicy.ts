/** Rules for tile patterns, used by the main process and the pages. */
import { deepFreeze } from '../records/exactRecord.ts';
import { finiteNumber } from '../records/numbers.ts';
import {
  type RunningOrientation,
  type TileAxis,
  type TileManagerPatternPolicy,
  type TilePatternId,
  tileManagerPatternPolicyData,
} from './tileManagerPatternPolicyData.ts';

export type { RunningOrientation, TileAxis, TileManagerPatternPolicy, TilePatternId };

/**
 * Freezing a clone leaves the objects of the data module as they are. The constants below are
 * parts of this one copy, not copies of their own.
 */
const data = deepFreeze(structuredClone(tileManagerPatternPolicyData));

export const TILE_MODES = data.tileModes;
export const SUPPORTED_MAPPING_MODES = data.mappingModes;
export const SUPPORTED_TEXTURE_ROTATION_MODES = data.textureRotationModes;
export const SUPPORTED_TEXTURE_ROTATIONS = data.textureRotations;
export const SUPPORTED_RUNNING_ORIENTATIONS = data.runningOrientations;
export const TILE_MANAGER_OUTPUT_SIZES = data.outputSizes;
export const HERRINGBONE_ASPECT_RATIO_OPTIONS = data.herringboneAspectRatioOptions;
export const HERRINGBONE_TILE_COUNT_OPTIONS = data.herringboneTileCountOptions;
export const TILE_MANAGER_DEFAULT_SETTINGS = data.defaultSettings;
export const TILE_MANAGER_PATTERN_POLICIES: readonly TileManagerPatternPolicy<TilePatternId>[] = data.patterns;

/**
 * `map` and `filter` create new arrays that the deep freeze above doesn't cover, so both lists are
 * frozen separately. They keep the order of the policies.
 */
export const SUPPORTED_GROUT_PATTERNS = Object.freeze(TILE_MANAGER_PATTERN_POLICIES.map(({ id }) => id));
export const FIT_EACH_TILE_ONLY_PATTERNS = Object.freeze(
  TILE_MANAGER_PATTERN_POLICIES.filter(({ fitEachTileOnly }) => fitEachTileOnly).map(({ id }) => id),
);

export type MappingMode = (typeof SUPPORTED_MAPPING_MODES)[number];
export type TextureRotationMode = (typeof SUPPORTED_TEXTURE_ROTATION_MODES)[number];

/**
 * Accepts any value and compares it strictly, so an unknown id results in null instead of an
 * error. The functions below rely on this and turn null into their own fallback.
 */
export function getTileManagerPatternPolicy(patternId: unknown): TileManagerPatternPolicy<TilePatternId> | null {
  return TILE_MANAGER_PATTERN_POLICIES.find(({ id }) => id === patternId) ?? null;
}

export function isSupportedTileManagerPattern(patternId: unknown): patternId is TilePatternId {
  return getTileManagerPatternPolicy(patternId) !== null;
}

export function patternRequiresFitEachTile(patternId: unknown): boolean {
  return getTileManagerPatternPolicy(patternId)?.fitEachTileOnly ?? false;
}

/**
 * Null has two meanings: the pattern is unknown, or it leaves the orientation open, as
 * 'one-third-offset' does although it belongs to the running family.
 */
export function getTileManagerPatternForcedRunningOrientation(patternId: unknown): RunningOrientation | null {
  return getTileManagerPatternPolicy(patternId)?.forcedRunningOrientation ?? null;
}

export function getTileManagerPatternFamily(patternId: unknown): string | null {
  return getTileManagerPatternPolicy(patternId)?.family ?? null;
}

/**
 * An unknown pattern has the family null, which equals no string, so the result is false.
 */
export function patternHasTileManagerFamily(patternId: unknown, family: string): boolean {
  return getTileManagerPatternFamily(patternId) === family;
}

/** Returns the number of which the count must be a multiple, or null if there is no such rule. */
export function getTileManagerPatternRepeatMultiple(
  patternId: unknown,
  axis: TileAxis,
  { runningOrientation }: { runningOrientation?: RunningOrientation } = {},
): number | null {
  const lock = getTileManagerPatternPolicy(patternId)?.repeatLock;
  if (!lock) return null;
  // A lock names its axes either directly or by orientation. 'one-third-offset' uses the second
  // form: with 'horizontal', rows must be a multiple of 2 and columns are free. If the orientation
  // is omitted, such a pattern reports no lock for either axis, so callers must pass it.
  const isLocked =
    lock.axes?.includes(axis) || (runningOrientation && lock.axisByOrientation?.[runningOrientation] === axis);
  return isLocked ? lock.multiple : null;
}

/**
 * Null means that columns and rows are independent or that the pattern is unknown. In the current
 * data only 'hexagonal' links them, with 26 rows for 15 columns.
 */
export function getTileManagerPatternLinkedCounts(patternId: unknown): TileManagerPatternPolicy['linkedCounts'] | null {
  return getTileManagerPatternPolicy(patternId)?.linkedCounts ?? null;
}

export function normalizeTileManagerOutputSize(value: unknown): (typeof TILE_MANAGER_OUTPUT_SIZES)[number] {
  const side = finiteNumber(value, null);
  // Sizes are matched exactly and not rounded to the nearest one: 1024 stays 1024, but 1500
  // becomes the default of 2048. An unusable value arrives here as null and gets the default too.
  return TILE_MANAGER_OUTPUT_SIZES.find((size) => size === side) ?? TILE_MANAGER_DEFAULT_SETTINGS.outputSize;
}

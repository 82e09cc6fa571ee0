/**
 * Normalizes the settings of the tile manager. Shared images are validated against the result, so it must be the same
 * everywhere. Fractions of a tile are rounded down, even to 0; the layout uses at least one tile.
 */
import { recordOf } from '../records/looseValues.ts';
import { clampNumber, finiteNumber } from '../records/numbers.ts';
import {
  TILE_MANAGER_DEFAULT_SETTINGS as DEFAULTS,
  getTileManagerPatternForcedRunningOrientation,
  getTileManagerPatternLinkedCounts,
  getTileManagerPatternRepeatMultiple,
  HERRINGBONE_ASPECT_RATIO_OPTIONS,
  HERRINGBONE_TILE_COUNT_OPTIONS,
  isSupportedTileManagerPattern,
  type MappingMode,
  normalizeTileManagerOutputSize,
  patternRequiresFitEachTile,
  type RunningOrientation,
  SUPPORTED_MAPPING_MODES,
  SUPPORTED_RUNNING_ORIENTATIONS,
  SUPPORTED_TEXTURE_ROTATION_MODES,
  SUPPORTED_TEXTURE_ROTATIONS,
  type TextureRotationMode,
  type TileAxis,
  type TilePatternId,
} from './tileManagerPatternPolicy.ts';

export interface TileManagerSettings {
  /** How often the texture is repeated in the image if it is applied as a whole. */
  tileCols: number;
  tileRows: number;
  /** In percent of one repetition of the texture. */
  offsetX: number;
  offsetY: number;
  mappingMode: MappingMode;
  /**
   * Only a literal `false` turns the grout off. A 0 or a missing value leaves it on.
   */
  groutEnabled: boolean;
  groutSize: number;
  /**
   * Always `#` and six lower-case hex digits when taken from the input.
   */
  groutColor: string;
  groutPattern: TilePatternId;
  /**
   * Raised to the next multiple the pattern needs, so it can differ from what was entered.
   */
  groutCols: number;
  groutRows: number;
  groutOverlayEnabled: boolean;
  groutOverlayOpacity: number;
  /**
   * Can only be true with `fit-each-tile`. There, a missing value means true.
   */
  groutRandomOffset: boolean;
  /**
   * Repeats whether `mappingMode` is `fit-each-tile`. The two can't disagree in a normalized
   * result.
   */
  groutPerTile: boolean;
  textureScale: number;
  outputSize: number;
  /**
   * Has to match a supported angle after rounding down: 90.9 becomes 90, but -90 isn't moved to a
   * neighboring angle and gives the default.
   */
  textureRotation: number;
  textureRotationMode: TextureRotationMode;
  brightnessVariation: number;
  /**
   * A whole number from 0 to 999,999. Values outside are moved to the nearest limit, not wrapped
   * around.
   */
  variationSeed: number;
  herringboneAspectRatio: number;
  herringboneTileCount: number;
  runningOffsetRatio: number;
  runningOrientation: RunningOrientation;
}

/** Larger numbers can't be rounded to exact multiples. Real patterns never have that many tiles. */
const MAX_COUNT = 1_000_000;

/**
 * The order matters: the pattern comes first because it decides the orientation, the mapping mode
 * and the multiples of the counts. The columns come before the rows because some patterns
 * calculate rows from the rounded columns.
 */
export function normalizeTileManagerSettings(value?: unknown): TileManagerSettings {
  const input = recordOf(value);
  const groutPattern = isSupportedTileManagerPattern(input.groutPattern) ? input.groutPattern : DEFAULTS.groutPattern;
  // An orientation forced by the pattern wins over the input, so `half-running-vertical` stays
  // vertical even if `horizontal` was stored.
  const runningOrientation =
    getTileManagerPatternForcedRunningOrientation(groutPattern) ??
    optionOr(DEFAULTS.runningOrientation, SUPPORTED_RUNNING_ORIENTATIONS, input.runningOrientation);
  const mappingMode = readMappingMode(groutPattern, input.mappingMode, input.groutPerTile);
  // Without separate tiles there is nothing to vary, so this switches off the random offset, the
  // rotation mode and the brightness variation together, whatever the input says.
  const isTileVaried = mappingMode === 'fit-each-tile';
  const groutCols = readGroutCount('cols', input.groutCols, groutPattern, runningOrientation);

  return {
    tileCols: countOr(DEFAULTS.tileCols, input.tileCols),
    tileRows: countOr(DEFAULTS.tileRows, input.tileRows),
    offsetX: finiteNumber(input.offsetX, DEFAULTS.offsetX),
    offsetY: finiteNumber(input.offsetY, DEFAULTS.offsetY),
    mappingMode,
    groutEnabled: input.groutEnabled !== false,
    groutSize: Math.max(0, finiteNumber(input.groutSize, DEFAULTS.groutSize)),
    groutColor: readColor(input.groutColor),
    groutPattern,
    groutCols,
    groutRows:
      linkedRows(groutPattern, groutCols) ?? readGroutCount('rows', input.groutRows, groutPattern, runningOrientation),
    groutOverlayEnabled: Boolean(input.groutOverlayEnabled ?? DEFAULTS.groutOverlayEnabled),
    groutOverlayOpacity: clampNumber(finiteNumber(input.groutOverlayOpacity, DEFAULTS.groutOverlayOpacity), 0, 1),
    groutRandomOffset: isTileVaried && (input.groutRandomOffset === undefined || Boolean(input.groutRandomOffset)),
    groutPerTile: isTileVaried,
    textureScale: clampNumber(finiteNumber(input.textureScale, DEFAULTS.textureScale), 0.25, 10),
    outputSize: normalizeTileManagerOutputSize(input.outputSize),
    textureRotation: optionOr(
      DEFAULTS.textureRotation,
      SUPPORTED_TEXTURE_ROTATIONS,
      countOr(DEFAULTS.textureRotation, input.textureRotation),
    ),
    textureRotationMode: isTileVaried ? readRotationMode(input.textureRotationMode) : 'none',
    brightnessVariation: isTileVaried
      ? clampNumber(finiteNumber(input.brightnessVariation, DEFAULTS.brightnessVariation), 0, 0.4)
      : DEFAULTS.brightnessVariation,
    variationSeed: clampNumber(Math.floor(finiteNumber(input.variationSeed, DEFAULTS.variationSeed)), 0, 999_999),
    herringboneAspectRatio: nearestOption(
      DEFAULTS.herringboneAspectRatio,
      HERRINGBONE_ASPECT_RATIO_OPTIONS,
      input.herringboneAspectRatio,
    ),
    herringboneTileCount: readHerringboneTileCount(input.herringboneTileCount, input.groutCols),
    runningOffsetRatio: clampNumber(finiteNumber(input.runningOffsetRatio, DEFAULTS.runningOffsetRatio), 0, 0.95),
    runningOrientation,
  };
}

/** The pages import the function under this name. */
export { normalizeTileManagerSettings as normalizeTilePatternSettings };

function readMappingMode(pattern: TilePatternId, mode: unknown, groutPerTile: unknown): MappingMode {
  // Checked before the stored mode, so `chevron` with `general` still gives `fit-each-tile`.
  if (patternRequiresFitEachTile(pattern)) return 'fit-each-tile';
  // Older settings have a flag instead of a mode.
  return optionOr(groutPerTile ? 'fit-each-tile' : DEFAULTS.mappingMode, SUPPORTED_MAPPING_MODES, mode);
}

function readGroutCount(axis: TileAxis, value: unknown, pattern: TilePatternId, orientation: RunningOrientation) {
  // The default is chosen before rounding, so it is raised to a valid multiple too.
  const count = countOr(axis === 'cols' ? DEFAULTS.groutCols : DEFAULTS.groutRows, value);
  const multiple = getTileManagerPatternRepeatMultiple(pattern, axis, { runningOrientation: orientation });
  // Rounds up: with a multiple of 3, a count of 4 becomes 2 * 3 = 6. A count of 0 becomes one full
  // multiple, but stays 0 if the pattern has none. The largest count can pass the limit slightly,
  // as 1,000,000 becomes 1,000,002, and normalizing that again gives the same number.
  return multiple ? Math.max(1, Math.ceil(count / multiple)) * multiple : count;
}

function linkedRows(pattern: TilePatternId, cols: number): number | null {
  const link = getTileManagerPatternLinkedCounts(pattern);
  // Only rows that follow from columns are handled. For other patterns, null tells the caller to
  // read the rows from the input.
  if (link?.sourceAxis !== 'cols' || link.targetAxis !== 'rows') return null;
  // Six columns of `hexagonal` give 10 rows, even if the input asks for 1. The minimum is needed
  // because the columns can be 0.
  return Math.max(1, Math.round((cols * link.numerator) / link.denominator));
}

function readRotationMode(mode: unknown): TextureRotationMode {
  // In this mode, tiles always follow the pattern.
  return mode === 'follow-pattern'
    ? 'none'
    : optionOr(DEFAULTS.textureRotationMode, SUPPORTED_TEXTURE_ROTATION_MODES, mode);
}

/** Older settings stored the tile count in `groutCols`. */
function readHerringboneTileCount(tileCount: unknown, groutCols: unknown): number {
  // Uses the raw `groutCols`, not the count rounded for the pattern. A value of 7.5 gives 8, but
  // only as the fallback, so a readable `herringboneTileCount` takes precedence.
  const fallback = nearestOption(DEFAULTS.herringboneTileCount, HERRINGBONE_TILE_COUNT_OPTIONS, groutCols);
  return nearestOption(fallback, HERRINGBONE_TILE_COUNT_OPTIONS, tileCount);
}

function readColor(value: unknown): string {
  // Short forms such as `#abc` aren't expanded; they give the default color.
  return typeof value === 'string' && /^#[0-9a-f]{6}$/i.test(value) ? value.toLowerCase() : DEFAULTS.groutColor;
}

function countOr(fallback: number, value: unknown): number {
  const count = finiteNumber(value, 0);
  // The sign is tested before rounding, so 0.5 becomes 0 and not the fallback. A 0 passed in does
  // give the fallback, which is why a second pass can change such a count.
  return count > 0 ? Math.min(MAX_COUNT, Math.floor(count)) : fallback;
}

function optionOr<Option>(fallback: Option, options: readonly Option[], value: unknown): Option {
  // Compares strictly without converting types, so a number stored as a string has to be converted
  // by the caller first.
  return options.find((option) => option === value) ?? fallback;
}

/** If two options are equally close, prefers the fallback and then the earlier option. */
function nearestOption(fallback: number, options: readonly number[], value: unknown): number {
  // Null marks an unreadable value, because 0 is a number that has a nearest option.
  const wanted = finiteNumber(value, null);
  if (wanted === null) return fallback;
  // The search starts at the fallback, so the fallback should be an option itself: it is returned
  // whenever no option is strictly closer. A wanted 4.4 gives 4, and 7 gives 6 if that is the
  // largest option.
  return options.reduce(
    (nearest, option) => (Math.abs(option - wanted) < Math.abs(nearest - wanted) ? option : nearest),
    fallback,
  );
}

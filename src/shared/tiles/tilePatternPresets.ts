/** The presets, counts and special settings of each pattern in the pattern picker. */
import {
  getTileManagerPatternLinkedCounts,
  getTileManagerPatternRepeatMultiple,
  patternHasTileManagerFamily,
  type RunningOrientation,
  type TileAxis,
  type TilePatternId,
} from './tileManagerPatternPolicy.ts';

/**
 * The values have to be ones that normalization keeps. Otherwise a chosen card would differ from
 * the settings stored for it. The optional settings are given where a pattern needs its own
 * starting value.
 */
export interface TilePatternPreset {
  pattern: TilePatternId;
  cols: number;
  /**
   * For `hexagonal` this has to match the number calculated from the columns, such as 7 rows for 4
   * columns.
   */
  rows: number;
  groutColor: string;
  herringboneAspectRatio?: number;
  herringboneTileCount?: number;
  runningOffsetRatio?: number;
  runningOrientation?: RunningOrientation;
  /** The counts for the card's preview image, if those of the preset would be too detailed. */
  previewCols?: number;
  /**
   * Independent of `previewCols`: `stack-bond` sets only the rows, so its preview has 3 columns
   * and 6 rows instead of 9.
   */
  previewRows?: number;
}

/**
 * Colors are written with six lower-case digits, because normalization would change capitals and
 * replace short forms.
 */
const CEMENT = '#d5d1c8';
const CHALK = '#efede8';
const SLATE = '#8f8c86';
const WALNUT = '#4a3a2e';

/** In the order of the pattern picker. */
export const TILE_PATTERN_PRESETS: readonly TilePatternPreset[] = Object.freeze([
  { pattern: 'grid', cols: 4, rows: 4, groutColor: CEMENT },
  { pattern: 'diamond', cols: 4, rows: 4, groutColor: CEMENT },
  { pattern: 'checkerboard', cols: 4, rows: 4, groutColor: CHALK },
  { pattern: 'stack-bond', cols: 3, rows: 9, groutColor: CHALK, previewRows: 6 },
  { pattern: 'stacked-vertical', cols: 9, rows: 3, groutColor: CHALK, previewCols: 6 },
  { pattern: 'running-bond', cols: 3, rows: 8, groutColor: CHALK, runningOffsetRatio: 0.5, previewRows: 6 },
  { pattern: 'one-third-offset', cols: 3, rows: 6, groutColor: CEMENT, runningOrientation: 'horizontal' },
  { pattern: 'running-bond-vertical', cols: 8, rows: 3, groutColor: CHALK, runningOffsetRatio: 0.5, previewCols: 6 },
  { pattern: 'half-running', cols: 4, rows: 4, groutColor: CEMENT },
  { pattern: 'half-running-vertical', cols: 4, rows: 4, groutColor: CEMENT },
  { pattern: 'step-ladder', cols: 6, rows: 3, groutColor: CEMENT },
  { pattern: 'herringbone', cols: 4, rows: 4, groutColor: WALNUT, herringboneAspectRatio: 4, herringboneTileCount: 4 },
  {
    pattern: 'double-herringbone',
    cols: 4,
    rows: 4,
    groutColor: WALNUT,
    herringboneAspectRatio: 4,
    herringboneTileCount: 4,
  },
  { pattern: 'chevron', cols: 4, rows: 16, groutColor: WALNUT, previewCols: 3, previewRows: 9 },
  { pattern: 'hexagonal', cols: 4, rows: 7, groutColor: CHALK, previewCols: 3, previewRows: 5 },
  { pattern: 'block-herringbone', cols: 2, rows: 2, groutColor: CEMENT },
  { pattern: 'basket-weave', cols: 6, rows: 6, groutColor: CEMENT, previewCols: 4, previewRows: 4 },
  { pattern: 'chantilly', cols: 4, rows: 4, groutColor: CEMENT, previewCols: 2, previewRows: 2 },
  { pattern: 'mosaic', cols: 6, rows: 6, groutColor: SLATE, previewCols: 4, previewRows: 4 },
  { pattern: 'double-basket-weave', cols: 4, rows: 4, groutColor: CEMENT, previewCols: 2, previewRows: 2 },
  { pattern: 'windmill', cols: 4, rows: 4, groutColor: CEMENT, previewCols: 3, previewRows: 3 },
  { pattern: 'wood-flooring', cols: 12, rows: 5, groutColor: WALNUT, previewCols: 6, previewRows: 3 },
]);

/**
 * The names are the same as in the normalized settings and the presets, so they can serve directly
 * as keys.
 */
export type TilePatternOwnSetting =
  'herringboneAspectRatio' | 'herringboneTileCount' | 'runningOffsetRatio' | 'runningOrientation';

/** Returns the settings that only this pattern uses. */
export function tilePatternOwnSettings(pattern: TilePatternId): readonly TilePatternOwnSetting[] {
  if (patternHasTileManagerFamily(pattern, 'herringbone')) return ['herringboneAspectRatio', 'herringboneTileCount'];
  // These two let the user choose the offset. Other staggered patterns, such as `half-running`,
  // get an empty list here.
  if (pattern === 'running-bond' || pattern === 'running-bond-vertical') return ['runningOffsetRatio'];
  // The orientation is a real choice here, while `half-running-vertical` has it forced by
  // normalization.
  return pattern === 'one-third-offset' ? ['runningOrientation'] : [];
}

export interface TileCountRule {
  /**
   * At least 1, and the same as `step`, so counting up from it reaches only multiples.
   */
  min: number;
  step: number;
}

/**
 * Returns null if the user can't set the count: herringbone patterns have a tile count instead, and the rows of
 * hexagons depend on the columns.
 */
export function tilePatternCountRule(
  pattern: TilePatternId,
  axis: TileAxis,
  runningOrientation?: RunningOrientation,
): TileCountRule | null {
  // Only the calculated axis is withheld: for `hexagonal` the rows have no rule, but the columns
  // still do. Without a link the comparison is false for both axes.
  const isLinked = getTileManagerPatternLinkedCounts(pattern)?.targetAxis === axis;
  if (isLinked || patternHasTileManagerFamily(pattern, 'herringbone')) return null;
  // Pass the orientation that is in effect, because it can decide which axis needs a multiple:
  // `one-third-offset` raises 3 columns to 4 when vertical but keeps 3 rows. Patterns without a
  // multiple accept every whole number from 1.
  const multiple = getTileManagerPatternRepeatMultiple(pattern, axis, { runningOrientation }) ?? 1;
  // With a multiple of 3, this offers 3, 6, 9 and so on, which `readGroutCount` leaves unchanged.
  return { min: multiple, step: multiple };
}

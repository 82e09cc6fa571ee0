/*
 * Checks the presets and the count rules against the normalizer, so that nothing the pattern
 * picker offers is changed afterwards. The first test sends each preset and its preview counts
 * through it, and the second tries counts that follow each rule.
 */
import { expect, it } from 'vitest';
import { SUPPORTED_GROUT_PATTERNS, SUPPORTED_RUNNING_ORIENTATIONS } from './tileManagerPatternPolicy.ts';
import { normalizeTileManagerSettings } from './tileManagerSettings.ts';
import { TILE_PATTERN_PRESETS, tilePatternCountRule } from './tilePatternPresets.ts';

const MAX_SLIDER_COUNT = 24;

it('has a card with normalized settings for every pattern', () => {
  expect(TILE_PATTERN_PRESETS.map(({ pattern }) => pattern)).toEqual(SUPPORTED_GROUT_PATTERNS);
  for (const { pattern: groutPattern, cols, rows, previewCols, previewRows, ...own } of TILE_PATTERN_PRESETS) {
    const settings = { ...own, groutPattern, groutCols: cols, groutRows: rows };
    expect(normalizeTileManagerSettings(settings)).toMatchObject(settings);
    // Counts missing from the preview fall back to those of the preset, one axis at a time.
    const preview = { groutPattern, groutCols: previewCols ?? cols, groutRows: previewRows ?? rows };
    expect(normalizeTileManagerSettings(preview)).toMatchObject(preview);
  }
});

it('offers only counts that the normalized settings keep', () => {
  const offers = SUPPORTED_GROUT_PATTERNS.flatMap((groutPattern) =>
    SUPPORTED_RUNNING_ORIENTATIONS.map((runningOrientation) => ({ groutPattern, runningOrientation })),
  );
  for (const { groutPattern, runningOrientation } of offers) {
    // Normalizing first gives the orientation that really applies, since some patterns force one.
    const normal = normalizeTileManagerSettings({ groutPattern, runningOrientation });
    const cols = tilePatternCountRule(groutPattern, 'cols', normal.runningOrientation);
    const rows = tilePatternCountRule(groutPattern, 'rows', normal.runningOrientation);
    // Tries the smallest count, the next step and the upper end, so 24 has to be a multiple of
    // each step. Without a rule, the entries are empty and skipped.
    for (const count of [cols?.min, cols && cols.min + cols.step, cols && MAX_SLIDER_COUNT]) {
      if (count) expect(normalizeTileManagerSettings({ ...normal, groutCols: count }).groutCols).toBe(count);
    }
    for (const count of [rows?.min, rows && rows.min + rows.step, rows && MAX_SLIDER_COUNT]) {
      if (count) expect(normalizeTileManagerSettings({ ...normal, groutRows: count }).groutRows).toBe(count);
    }
  }
});

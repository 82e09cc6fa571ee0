/*
 * Feeds raw, partly broken settings into the normalizer and checks what comes out. One table
 * covers settings whose result depends on other settings, a second covers single values, and a
 * property test checks that normalizing a finished result again changes nothing. The tables fix
 * exact numbers, so a changed rounding rule or default shows up as a failing row.
 */
import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { SUPPORTED_GROUT_PATTERNS, TILE_MANAGER_DEFAULT_SETTINGS } from './tileManagerPatternPolicy.ts';
import { normalizeTileManagerSettings } from './tileManagerSettings.ts';

it('returns complete default settings', () => {
  const settings = normalizeTileManagerSettings(null);
  // These two flags are spelled out because the normalizer derives them from the mapping mode
  // instead of copying them from the defaults.
  expect(settings).toEqual({ ...TILE_MANAGER_DEFAULT_SETTINGS, groutPerTile: true, groutRandomOffset: true });
  // A field dropped from both the defaults and the result would still compare equal, so the number
  // of keys is fixed as well.
  expect(Object.keys(settings)).toHaveLength(25);
});

describe('settings that depend on others', () => {
  it.each([
    [
      'a pattern that needs whole tiles',
      { groutPattern: 'chevron', mappingMode: 'general' },
      { mappingMode: 'fit-each-tile' },
    ],
    ['the flag in older settings', { groutPerTile: 1, mappingMode: 'x' }, { mappingMode: 'fit-each-tile' }],
    [
      'no separate tiles that could vary',
      { mappingMode: 'general', textureRotationMode: 'random-90', brightnessVariation: 0.3 },
      { groutRandomOffset: false, textureRotationMode: 'none', brightnessVariation: 0 },
    ],
    [
      'separate tiles that can vary',
      { mappingMode: 'fit-each-tile', textureRotationMode: 'follow-pattern', brightnessVariation: 3 },
      { groutRandomOffset: true, groutPerTile: true, textureRotationMode: 'none', brightnessVariation: 0.4 },
    ],
    [
      'an orientation that the pattern requires',
      { groutPattern: 'half-running-vertical', runningOrientation: 'horizontal', groutCols: 3, groutRows: 3 },
      { runningOrientation: 'vertical', groutCols: 4, groutRows: 3 },
    ],
    [
      'an orientation that determines which count has to be a multiple',
      { groutPattern: 'one-third-offset', runningOrientation: 'vertical', groutCols: 3, groutRows: 3 },
      { groutCols: 4, groutRows: 3 },
    ],
    ['a count that must be a multiple of three', { groutPattern: 'wood-flooring', groutCols: 'x' }, { groutCols: 6 }],
    ['rows that depend on the columns', { groutPattern: 'hexagonal', groutCols: 6, groutRows: 1 }, { groutRows: 10 }],
    ['a tile count in the former field', { groutCols: 7.5 }, { herringboneTileCount: 8 }],
  ])('%s', (_, input, settings) => {
    // Only the settings listed in a row are compared, so the other fields may change without
    // affecting it.
    expect(normalizeTileManagerSettings(input)).toMatchObject(settings);
  });
});

// A positive fraction counts as given, so 0.5 is rounded down to 0, while -2 and unreadable values
// lead to the default of 2.
it.each([
  ['tileCols', 3.7, 3],
  ['tileCols', 0.5, 0],
  ['tileCols', ' 12 ', 12],
  ['tileCols', '0x10', 2],
  ['tileCols', -2, 2],
  ['tileCols', {}, 2],
  ['offsetX', 'Infinity', 0],
  ['groutSize', -1, 0],
  ['groutColor', '#ABCDEF', '#abcdef'],
  ['groutColor', '#abc', '#d5d1c8'],
  ['groutEnabled', 0, true],
  ['groutOverlayEnabled', 'false', true],
  ['textureScale', 20, 10],
  ['textureScale', null, 0.25],
  ['outputSize', '1024', 1024],
  ['outputSize', 1536, 2048],
  ['textureRotation', 90.9, 90],
  ['textureRotation', -90, 0],
  ['variationSeed', 1_234_567.8, 999_999],
  ['variationSeed', -3, 0],
  ['herringboneAspectRatio', 7, 6],
  ['herringboneAspectRatio', 4.4, 4],
  ['runningOffsetRatio', 1, 0.95],
  ['groutPattern', '__proto__', 'grid'],
])('normalizes %s from %j to %j', (key, value, normal) => {
  expect(normalizeTileManagerSettings({ [key]: value })).toHaveProperty(key, normal);
});

it('does not change normalized settings', async () => {
  // The names come from a real result, so a new setting is tested without editing this list.
  const key = fc.constantFrom('__proto__', ...Object.keys(normalizeTileManagerSettings()));
  const pattern = fc.constantFrom(...SUPPORTED_GROUT_PATTERNS);
  const value = fc.oneof(
    fc.anything(),
    fc.double(),
    fc.integer({ min: -5, max: 40 }),
    fc.string({ unit: 'binary' }),
    pattern,
  );
  await fc.assert(
    fc.property(fc.dictionary(key, value), pattern, (input, groutPattern) => {
      // The spread comes last, so a random `groutPattern` can replace the valid one. Otherwise the
      // valid one stays and its special rules are exercised.
      const settings = normalizeTileManagerSettings({ groutPattern, ...input });
      const { tileCols, tileRows, groutCols, groutRows } = settings;
      // A count of 0 is treated as missing.
      fc.pre(![tileCols, tileRows, groutCols, groutRows].includes(0));
      const again = normalizeTileManagerSettings(JSON.parse(JSON.stringify(settings)));
      // Comparing strings also checks the order of the keys, and it treats -0 like 0 because JSON
      // writes both as 0.
      expect(JSON.stringify(again)).toBe(JSON.stringify(settings));
    }),
    { numRuns: 2000 },
  );
});

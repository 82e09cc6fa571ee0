/*
 * Tests the normalization of team tile recipes, the derivation of history ids and the check of
 * rendered images. One valid recipe is shared by the first tests, and each rejection case replaces
 * a single field of it, so a failure points to one rule. The image tests draw real pictures with
 * sharp and pass sharp in as the image opener, so actual file contents are examined.
 */
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { normalizeTeamTileRecipe, teamTileHistoryId, validateTeamTileResult } from './teamTileRecipe.ts';
import { normalizeTileManagerSettings } from './tileManagerSettings.ts';

const settings = normalizeTileManagerSettings({ groutPattern: 'herringbone', outputSize: 1024 });
const recipe = {
  feature: 'tile_manager',
  model: 'local-tile-render',
  tileManagerVersion: 'tile-manager-v1',
  sourceAssetId: 'a'.repeat(64),
  sourceNodeId: 'node-1',
  sourceHistoryId: null,
  sourceProvenance: 'unknown',
  settings,
  output: { width: 1024, height: 1024, mime: 'image/png' },
};

it('returns a frozen copy of a normalized recipe', () => {
  const checked = normalizeTeamTileRecipe(recipe);
  expect(checked).toEqual(recipe);
  expect([checked, checked.settings, checked.output].every(Object.isFrozen)).toBe(true);
  // The settings are normalized into a new object before freezing, so the caller's own object must
  // stay changeable.
  expect(Object.isFrozen(settings)).toBe(false);
});

it.each([
  ['settings that are not normalized', { settings: { ...settings, textureScale: 20 } }],
  ['an unknown setting', { settings: { ...settings, more: 1 } }],
  ['no settings', { settings: null }],
  ['an output of another size', { output: { ...recipe.output, height: 2048 } }],
  ['an unknown output field', { output: { ...recipe.output, dpi: 72 } }],
  ['a provenance without a history entry', { sourceProvenance: 'tile_manager' }],
  ['a history id that is too long', { sourceHistoryId: 'h'.repeat(161) }],
  ['a space in an id', { sourceNodeId: 'node-1 ' }],
  ['a control character in an id', { sourceNodeId: 'node\u007f1' }],
  ['an asset id in upper case', { sourceAssetId: 'A'.repeat(64) }],
  ['an unknown key', { note: '' }],
])('rejects a recipe with %s', (_, change) => {
  expect(() => normalizeTeamTileRecipe({ ...recipe, ...change })).toThrow('team_tile_recipe_invalid');
});

it('derives the id of the history entry from the operation', () => {
  const operationId = '3f2c8a52-8d5e-4b1a-9c3d-0123456789ab';
  // Without its 4 hyphens the UUID has 32 characters, so the id has 42, well below the recipe's
  // limit of 160 for history ids.
  expect(teamTileHistoryId(operationId)).toBe('team_tile_3f2c8a528d5e4b1a9c3d0123456789ab');
  expect(() => teamTileHistoryId(operationId.toUpperCase())).toThrow('team_tile_operation_invalid');
});

/**
 * The MIME type stays `image/png` even for a JPEG, so that case gets past the first check and must
 * be caught by the format found in the bytes.
 */
const draw = async (side: number, format: 'png' | 'jpeg' = 'png') => ({
  mime: 'image/png',
  bytes: new Uint8Array(
    await sharp({ create: { width: side, height: side, channels: 3, background: '#a0522d' } })
      .toFormat(format)
      .toBuffer(),
  ),
  dataUrl: '',
});
const request = { settings, output: recipe.output };

it('accepts the requested image', async () => {
  await expect(validateTeamTileResult({ ...request, result: await draw(1024) }, sharp)).resolves.toBeUndefined();
});

it('rejects any other image', async () => {
  const invalid = 'team_tile_result_invalid';
  await expect(validateTeamTileResult({ ...request, result: await draw(1536) }, sharp)).rejects.toThrow(invalid);
  // 2048 is an allowed side and just meets the pixel limit, so only the comparison with the
  // requested 1024 rejects it.
  await expect(validateTeamTileResult({ ...request, result: await draw(2048) }, sharp)).rejects.toThrow(invalid);
  await expect(validateTeamTileResult({ ...request, result: await draw(1024, 'jpeg') }, sharp)).rejects.toThrow(
    invalid,
  );
  // The first half still contains the PNG header, so the damage shows when the pixels are decoded.
  // That error isn't converted, hence no message is expected.
  const whole = await draw(1024);
  const half = { ...whole, bytes: whole.bytes.slice(0, whole.bytes.length / 2) };
  await expect(validateTeamTileResult({ ...request, result: half }, sharp)).rejects.toThrow();
});

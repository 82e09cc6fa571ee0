/*
 * Checks when a texture gets a restore record and which history fields follow from it. A record is
 * built first and then passed on to the history fields, as the two functions depend on the same
 * version and modes.
 */
import { expect, test } from 'vitest';
import { buildTextureRestoreRecord, textureHistoryFields } from './textureRestore.ts';

const source = { sourceAssetId: 'asset', sourceNodeId: 'node' };
const selectionNaturalRect = { x: 10, y: 20, width: 300, height: 200 };

test.each([
  ['an extraction without its selection', { mode: 'extract', ...source }],
  ['tiles, which keep settings of their own', { mode: 'tiles', ...source, selectionNaturalRect }],
  ['a texture without a source', { mode: 'seamless', sourceAssetId: '', sourceNodeId: 'node' }],
] as const)('there is nothing to restore for %s', (_case, made) => {
  expect(buildTextureRestoreRecord(made)).toBeNull();
});

// The selection must come back unchanged inside the record. Changing only the version to 0 is
// enough to get null.
test('returns the history fields of a record unless its version is unknown', () => {
  const record = buildTextureRestoreRecord({ mode: 'extract', ...source, selectionNaturalRect });
  expect(textureHistoryFields(record)).toMatchObject({
    historyType: 'TEXTURE_EXTRACTION',
    textureFeatureVariant: 'get_texture',
    textureRestore: { selection: { originalSelectionRect: selectionNaturalRect } },
  });
  expect(textureHistoryFields({ ...record, version: 0 })).toBeNull();
});

/*
 * Checks which stored value wins when the canonical metadata of a history entry is derived. The
 * table pairs small entries with the values expected from them, and one shared check runs for each
 * row. A separate test covers updates, where the type of the stored entry decides what may be
 * added.
 */
import { expect, it } from 'vitest';
import { buildCanonicalHistoryMetadata, withImpliedMetadata } from './canonicalHistoryMetadata.ts';

const asset = (mark: string) => mark.repeat(64);

it.each<[string, object, object]>([
  [
    'a style render by its options',
    { type: 'IMG2IMG', options: { feature: 'Image Stylizer' } },
    { historyFeature: 'img2style', historySurface: 'image-edit', resultMime: 'image/png', resultKind: 'image' },
  ],
  [
    'a label that differs from the options',
    { type: 'IMG2IMG', displayLabel: 'Vozizora Vavedevodi (Balanced 2K)', options: { feature: 'imgEdit' } },
    { historyFeature: 'material-visualizer', historySurface: 'image-edit' },
  ],
  [
    'a stored feature that differs from the label',
    { type: 'IMG2IMG', displayLabel: 'Vozizora Vavedevodi', historyFeature: 'imgEdit' },
    { historyFeature: 'imgEdit' },
  ],
  [
    'only the first label',
    { type: 'UPSCALE', displayLabel: 'Upscaler 4x', engineLabel: 'Detail Editor' },
    { historyFeature: 'upscaler', historySurface: 'upscaler' },
  ],
  [
    'values that were already derived',
    { type: 'IMG2IMG', historyFeature: 'imgEdit', historySurface: 'image-edit' },
    { historyFeature: 'imgEdit', historySurface: 'image-edit' },
  ],
  [
    'a video with the longer type name',
    { type: 'VIDEO_GENERATION' },
    { historyFeature: 'video', historySurface: 'video', resultMime: 'video/mp4', resultKind: 'video' },
  ],
  [
    'a model, whose file is not an image',
    { type: 'THREED', resultAssetId: asset('a') },
    { previewAssetId: null, resultKind: 'model', resultMime: 'model/gltf-binary' },
  ],
  [
    'the domain of a detail edit in the first field that has one',
    { type: 'IMG2IMG', options: { img2imgEdit: { sceneType: 'Bathroom' }, providerOutput: { domain: 'facade' } } },
    { historyFeature: 'detail-edit', imageEditDomain: 'interior', detailEditVariant: 'interior' },
  ],
  ['nothing', {}, { historyFeature: null, historySurface: null, resultMime: null, previewAssetId: null }],
])('recognizes %s', (_case, entry, expected) => {
  // Only the listed fields are compared, so a value that has to stay empty must be listed as null,
  // as in the row of the model.
  expect(buildCanonicalHistoryMetadata(entry)).toMatchObject(expected);
});

it('adds only the fields that an update implies for the type of the entry', () => {
  const result = { resultAssetId: asset('b') };
  // The updates alone already yield a preview, and an upscaled result is an image, so the result
  // asset becomes the preview. The MIME type, which would follow from the type alone, must not
  // appear here.
  expect(withImpliedMetadata(result, 'UPSCALE')).toEqual({ ...result, previewAssetId: asset('b') });
  // The result is a model file, so nothing is added.
  expect(withImpliedMetadata(result, 'THREED')).toEqual(result);
  // A preview that is part of the update is not replaced by the result asset.
  expect(withImpliedMetadata({ ...result, previewAssetId: asset('c') }, 'UPSCALE').previewAssetId).toBe(asset('c'));
});

/*
 * Checks how loosely written feature names become one of the six ids, and how ids, tiers and sizes
 * then end up in a public label. The label cases run through the real option formatter, so their
 * expected texts also depend on its product names.
 */
import { describe, expect, it } from 'vitest';
import {
  formatImageEditPublicLabel,
  getImageEditHistoryType,
  normalizeImageEditFeature,
  resolveImageEditFeature,
} from './imageEditFeaturePolicy.ts';

// The style aliases are compared without trimming, so a leading space turns "img2style" into a
// detail edit. The other names may differ in case, spaces and underscores.
it.each([
  [null, 'detail-edit'],
  ['', 'detail-edit'],
  ['upscaler', 'detail-edit'],
  [' image edit ', 'imgEdit'],
  ['IMG2STYLE', 'img2style'],
  [' img2style', 'detail-edit'],
  ['style-render', 'img2style'],
  ['style_render', 'detail-edit'],
  ['Image Stylizer', 'img2style'],
  ['CONCEPT_TO_IMAGE', 'conceptToImage'],
  ['text_to_image', 'textToImage'],
  ['materialVisualizer', 'material-visualizer'],
])('normalizes %j to %s and keeps valid ids', (value, feature) => {
  expect(normalizeImageEditFeature(value)).toBe(feature);
  // Normalizing twice must change nothing, because ids that are already normalized are passed
  // through the function again.
  expect(normalizeImageEditFeature(feature)).toBe(feature);
});

it('uses the feature of the request itself first', () => {
  const requestPolicy = { feature: 'imgEdit' };
  expect(resolveImageEditFeature({ feature: 'material_visualizer', requestPolicy })).toBe('material-visualizer');
  // Without a feature of its own, the request takes the one in its policy before the one in its
  // edit data.
  expect(resolveImageEditFeature({ requestPolicy, img2imgEdit: { feature: 'img2style' } })).toBe('imgEdit');
  expect(getImageEditHistoryType('concept2img')).toBe('CONCEPT_TO_IMAGE');
});

describe('public label', () => {
  // "Nano Banana Pro 4K" is read as tier and size instead of a name, so the label starts with
  // "Detail Editor". "Material Change" contains neither, so it is only renamed and gets no
  // options.
  it.each([
    ['the defaults', { feature: 'img2style' }, 'Image Stylizer (NanoBanana2 1K)'],
    [
      'another provider',
      { feature: 'img2style', requestPolicy: { selectedProvider: 'gpt-image-2', requestedTier: 'performance' } },
      'Image Stylizer (Performance 1K)',
    ],
    [
      'a saved label with options',
      { feature: 'img2style', requestPolicy: { publicLabel: 'Img2Style (balanced 2K)' } },
      'Image Stylizer (NanoBanana2 2K)',
    ],
    [
      'a saved label of the former tier',
      { requestPolicy: { publicLabel: 'DetailEdit cheap 2K' } },
      'Detail Editor NanoBanana2 2K',
    ],
    [
      'a saved label without options',
      { feature: 'conceptToImage', requestPolicy: { publicLabel: 'Concept to Image', requestedSize: '4k' } },
      'Concept Generator (NanoBanana2 4K)',
    ],
    [
      'Focus & Extend, which runs as image edit',
      { feature: 'imgEdit', img2imgEdit: { focusExtendMode: 'extend', engineTier: 'cheap', output: { size: '2K' } } },
      'Focus & Extend (NanoBanana2 2K)',
    ],
    [
      'a GPT model as tier',
      { feature: 'imgEdit', requestPolicy: { requestedProvider: 'fal', requestedTier: 'gpt-image-2.5-flare' } },
      'Rez Urur (GPT Image 2.5 Flare 1K)',
    ],
    [
      'a name without options',
      { feature: 'material-visualizer', fallbackName: 'Material Change' },
      'Vozizora Vavedevodi',
    ],
    ['a name that contains its options', { fallbackName: 'Nano Banana Pro 4K' }, 'Detail Editor (NanoBanana Pro 4K)'],
  ])('for %s', (_, parts, label) => {
    expect(formatImageEditPublicLabel(parts)).toBe(label);
  });
});

/*
 * Runs the preparation of visualizer images on small real PNG files and compares the labels, roles
 * and sizes that come out, or the error code. The helper gives the source and every reference the
 * same picture, so a case differs only in its labels and in the facts about the region. The
 * padding arithmetic is also checked on its own, without images.
 */
import { describe, expect, it } from 'vitest';
import type { LooseRecord } from '../../../../../shared/records/looseValues.ts';
import { plainPicture } from '../../../file/assets/images/testPictures.ts';
import type { ImageEditContext, ReferenceImage } from '../imageEditContext.ts';
import { buildPadding, prepareMaterialVisualizerInputs } from './materialVisualizerInputPreparer.ts';

const REGIONS = ['material_visualizer_preview_roi', 'material_visualizer_mask_roi', 'original_roi'];
const PHOTOS = ['original_photo_crop', 'material_swatch', 'rough_location_hint', 'pattern_scale_reference'];
/**
 * The source rectangle is one pixel wider than the pictures of 100 × 80. That is within the
 * rounding tolerance, so a composite mask can be made from the mask region.
 */
const ROI = {
  version: 1,
  providerSize: { width: 100, height: 80 },
  providerMaxSide: 128,
  sourceRect: { width: 101, height: 80 },
};

async function prepare(labels: string[], materialVisualizer: LooseRecord, size = { width: 100, height: 80 }) {
  const data = await plainPicture(size).png().toBuffer();
  const references: ReferenceImage[] = labels.map((label) => ({
    label,
    role: 'material-mask',
    data,
    mime: 'image/png',
  }));
  const context = { source: data, references, requestPolicy: { materialVisualizer } } as unknown as ImageEditContext;
  const prepared = await prepareMaterialVisualizerInputs(context);
  return prepared.references.map(({ label, role, width, height }) => [label, role, width, height]);
}

// The first row leaves 24 and 224 pixels, halved to 12 and 112. The second has no side, so 1024
// applies and the region is halved roughly, by 0.512. The third leaves 23 pixels, and 11.5 is
// rounded down to 11.
it.each([
  [1000, 800, 1024, { x: 12, y: 112, width: 1000, height: 800 }],
  [2000, 1000, undefined, { x: 0, y: 256, width: 1024, height: 512 }],
  [1001, 700, 1024, { x: 11, y: 162, width: 1001, height: 700 }],
])('places a region of %i × %i in the middle of a square', (width, height, side, cropRect) => {
  expect(buildPadding({ width, height }, side)).toMatchObject({ cropRect });
});

describe('a request of the material visualizer', () => {
  // The swatch has no width or height here because it is passed on without being measured. The
  // derived mask comes last and keeps the size of the source rectangle, without padding.
  it('sends its regions on squares, with a mask for placing the result back into the photo', async () => {
    expect(await prepare([...REGIONS, 'swatch'], { clientRoi: ROI })).toEqual([
      ...REGIONS.map((label) => [label, 'material-mask', 128, 128]),
      ['swatch', 'material-mask', undefined, undefined],
      ['material_visualizer_composite_mask_source_rect', 'material-composite-mask', 101, 80],
    ]);
  });

  it('leaves the swatch unchanged in the newer format with four images', async () => {
    const clientRoi = { ...ROI, version: 2, outputSize: ROI.providerSize };
    // Only the swatch at index 1 keeps 100 × 80; the other three fill the canvas of 128 × 128.
    const sides = [128, 100, 128, 128];
    expect(await prepare(PHOTOS, { version: 2, clientRoi })).toEqual(
      PHOTOS.map((label, index) => [label, 'reference', sides[index], index === 1 ? 80 : 128]),
    );
  });

  // Each row breaks one condition. A width of 102 is two pixels from the mask's 100 and so beyond
  // the tolerance. The last row lacks outputSize, so the source has nothing to match.
  it.each<[string, string[], LooseRecord]>([
    ['material_visualizer_client_roi_required', REGIONS, {}],
    ['material_visualizer_client_roi_assets_missing', REGIONS.slice(1), { clientRoi: ROI }],
    [
      'material_visualizer_client_roi_composite_mask_required',
      REGIONS,
      { clientRoi: { ...ROI, sourceRect: { width: 102, height: 80 } } },
    ],
    [
      'material_visualizer_client_roi_input_size_mismatch',
      REGIONS,
      { clientRoi: { ...ROI, providerSize: { width: 90, height: 80 } } },
    ],
    ['material_visualizer_v2_images_invalid', PHOTOS.toReversed(), { version: 2, clientRoi: ROI }],
    ['material_visualizer_v2_size_invalid', PHOTOS, { version: 2, clientRoi: ROI }],
  ])('is refused with %s', async (code, labels, materialVisualizer) => {
    await expect(prepare(labels, materialVisualizer)).rejects.toMatchObject({ code });
  });
});

/** The main process accepts photos of every shape in every size and with every model that an AI edit offers for them. */
import sharp from 'sharp';
import { expect, test } from 'vitest';
import type { ImageEditContext } from '../src/main/services/ai/images/imageEditContext.ts';
import {
  handleDetailEditPrepareProviderInput,
  prepareProviderInputs,
} from '../src/main/services/ai/images/providerInput/providerInputs.ts';
import { editEnginesFor, editPolicy, IMAGE_SIZES, isGpt } from '../src/renderer/ai/tools/quality.ts';
import type { Size } from '../src/shared/board/model.ts';
import { seededRandom } from './support/seededRandom.ts';

/**
 * Each photo is tried with every engine offered for its size and with every image size, so the
 * number of attempts is a multiple of this.
 */
const PHOTOS = 40;
/** Rounding to whole pixels changes the shape of small photos most. */
const SIDES = { least: 12, most: 700 };

/**
 * One flat colour is enough, because the test is about dimensions and not about content.
 */
const photograph = ({ width, height }: Size) =>
  sharp({ create: { width, height, channels: 3, background: '#b0a090' } })
    .png()
    .toBuffer();

/** Region edits and image edits get their coordinates from a first step. */
async function prepareEdit(feature: 'detail-edit' | 'imgEdit', size: Size, policy: object): Promise<object> {
  // The same picture serves as photo and as mask, which gives the mask exactly the dimensions of
  // the photo.
  const photo = (await photograph(size)).toString('base64');
  const requestPolicy = { feature, ...policy };
  const mask = { role: 'manual-edit-mask', data: photo, mime: 'image/png' };
  const request = { sourceData: photo, extraImages: [mask], requestPolicy };
  const { sourceData, extraImages } = await handleDetailEditPrepareProviderInput(request);
  // Cuts off everything up to the last comma: "data:image/png;base64,AAAA" becomes "AAAA". Base64
  // contains no commas, so plain data stays as it is.
  const references = extraImages.map(({ data, ...facts }) => ({
    ...facts,
    data: Buffer.from(String(data).replace(/^.*,/, ''), 'base64'),
  }));
  return { feature, requestPolicy, source: Buffer.from(sourceData, 'base64'), references };
}

test.each(['detail-edit', 'imgEdit', 'img2style'] as const)('accepts photos of all shapes for %s', async (feature) => {
  // The feature's name is the seed, so the three features don't share one sequence of sizes.
  const chance = seededRandom(feature);
  const refused: string[] = [];
  for (let count = 0; count < PHOTOS; count += 1) {
    // Squaring favours small photos: a chance of 0.5 gives 12 + 0.25 × 688 = 184 pixels, not 356.
    const long = Math.round(SIDES.least + chance() ** 2 * (SIDES.most - SIDES.least));
    // The divisor lies between 1 and about 3.35. Rounding can stretch the shape further: a long
    // side of 15 can get a short side of 4, which is a ratio of 3.75.
    const short = Math.max(1, Math.round(long / 3 ** (chance() * 1.1)));
    const size = chance() < 0.5 ? { width: long, height: short } : { width: short, height: long };
    for (const { tier } of editEnginesFor(size)) {
      for (const imageSize of IMAGE_SIZES) {
        const quality = { tier, size: imageSize };
        try {
          const policy = editPolicy(quality, size, { isPadded: feature !== 'imgEdit' });
          // Style changes skip the first step and pass the photo on directly, without references.
          const context =
            feature === 'img2style'
              ? { feature, requestPolicy: { feature, ...policy }, source: await photograph(size), references: [] }
              : await prepareEdit(feature, size, policy);
          await prepareProviderInputs(context as ImageEditContext, isGpt(quality));
        } catch (error) {
          // Collects the refusals instead of stopping at the first, so that a failure lists each
          // combination of shape, engine and size. Errors from the policy and from the first step
          // end up here too.
          refused.push(`${size.width} × ${size.height}, ${tier}, ${imageSize}: ${error}`);
        }
      }
    }
  }
  expect(refused).toEqual([]);
});

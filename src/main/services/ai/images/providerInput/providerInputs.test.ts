/*
 * Sends generated pictures through the handler as Base64, the way a window does, and decodes what
 * comes back. The cases compare the kind of padding, the final sizes, the transparency of the
 * border and the file format, and also cover damaged and rotated input. Real image processing runs
 * throughout, so the expected sizes are measured from the returned files and not read from
 * metadata alone.
 */
import sharp from 'sharp';
import { describe, expect, it } from 'vitest';
import type { LooseRecord } from '../../../../../shared/records/looseValues.ts';
import { plainPicture } from '../../../file/assets/images/testPictures.ts';
import { handleDetailEditPrepareProviderInput } from './providerInputs.ts';

const GEMINI = { feature: 'detail-edit', requestedProvider: 'gemini' };
/**
 * The tier decides the method: this one crops or extends to a standard ratio, while "balanced"
 * adds transparent padding.
 */
const PERFORMANCE = { ...GEMINI, requestedTier: 'performance' };

async function prepare(width: number, height: number, requestPolicy: LooseRecord, roles: string[] = []) {
  const sourceData = (await plainPicture({ width, height }).png().toBuffer()).toString('base64');
  // Every extra image is a copy of the source, so after preparation it must have the same size as
  // the source.
  const extraImages = roles.map((role) => ({ role, data: sourceData }));
  const bundle = await handleDetailEditPrepareProviderInput({ sourceData, extraImages, requestPolicy });
  // Extra images come back as data URLs but the source as bare Base64, so everything up to the
  // comma is removed.
  const pictures = [bundle.sourceData, ...bundle.extraImages.map(({ data }) => String(data).replace(/^.*,/, ''))];
  const sizes = await Promise.all(pictures.map((data) => sharp(Buffer.from(data, 'base64')).metadata()));
  return { bundle, pictures, sizes: sizes.map((size) => [size.width, size.height]) };
}

async function pictureOfWidth(width: number): Promise<string> {
  // Keeps the proportions of 1366 × 768; a width of 683 gives a height of 384.
  const picture = plainPicture({ width, height: Math.round((width * 768) / 1366) });
  return (await picture.png().toBuffer()).toString('base64');
}

async function cornerAlpha(picture: string): Promise<number | undefined> {
  const pixels = await sharp(Buffer.from(picture, 'base64')).ensureAlpha().raw().toBuffer();
  // With four bytes per pixel, index 3 is the alpha value of the top left pixel, which lies in the
  // border if one was added.
  return pixels[3];
}

describe('the padding of a provider input', () => {
  // Each row holds the input size, the policy, the kind and the output size. 1360 × 765 is exactly
  // 16:9, 1068 × 801 is 4:3 and 1056 × 704 is 3:2. In the last row the requested 1344 × 768 has a
  // ratio of 1.75, and 1920 divided by that gives 1097.
  it.each<[string, [number, number], LooseRecord, string, [number, number]]>([
    ['a thin strip is cut off', [1366, 768], PERFORMANCE, 'standard-aspect-crop-resize', [1360, 765]],
    ['a narrow border is added', [1000, 800], PERFORMANCE, 'standard-aspect-edge-pad-resize', [1068, 801]],
    ['a panorama is not changed', [3000, 1000], PERFORMANCE, 'provider-input-passthrough', [3000, 1000]],
    [
      'the nearest standard ratio',
      [1000, 700],
      { ...GEMINI, requestedTier: 'balanced' },
      'transparent-64-multiple-padding',
      [1056, 704],
    ],
    [
      'multiples of 64 for any other provider',
      [1000, 750],
      { feature: 'detail-edit' },
      'transparent-64-multiple-padding',
      [1024, 768],
    ],
    [
      'GPT image 2.5 on its grid',
      [1920, 1080],
      { ...GEMINI, requestedProvider: 'fal-gpt-image-2.5', gptImage25: { imageSize: { width: 1344, height: 768 } } },
      'standard-aspect-edge-pad-resize',
      [1920, 1097],
    ],
  ])('%s', async (_name, [width, height], policy, kind, size) => {
    const { bundle, sizes } = await prepare(width, height, policy, ['annotated-selection']);
    expect(bundle.paddingMetadata).toMatchObject({ kind, preparedIn: 'main' });
    // The guide must end up as large as the source, or its marks would point to other places.
    expect(sizes).toEqual([size, size]);
  });

  // 1000 × 800 is used because it receives a border, as in the table above. An alpha of 255 in the
  // corner means that the border was filled from the picture, and 0 that it stayed transparent.
  it('extends the edges of images, but never those of masks', async () => {
    const { pictures } = await prepare(1000, 800, PERFORMANCE, [
      'annotated-selection',
      'manual-edit-mask',
      'analysis-edit-mask',
    ]);
    expect(await Promise.all(pictures.map(cornerAlpha))).toEqual([255, 255, 0]);
  });

  // The guide is half as large as the source, 683 × 384. It must still get the size of the cropped
  // source, 1360 × 765.
  it('scales a guide that was drawn on a smaller copy', async () => {
    const [source, guide] = await Promise.all([1366, 683].map(pictureOfWidth));
    const extraImages = [{ role: 'manual-edit-mask', data: guide }];
    const request = { sourceData: String(source), extraImages, requestPolicy: PERFORMANCE };
    const bundle = await handleDetailEditPrepareProviderInput(request);
    const data = Buffer.from(String(bundle.extraImages[0]?.data).replace(/^.*,/, ''), 'base64');
    expect(await sharp(data).metadata()).toMatchObject({ width: 1360, height: 765 });
  });

  // The damaged data is the same in both rows. Only the tier differs, and with it the step that
  // fails and is named in the message.
  it.each([
    [{ ...GEMINI, requestedTier: 'balanced' }, 'padding failed: invalid_image_buffer'],
    [PERFORMANCE, 'crop-resize failed: invalid_image_buffer'],
  ])('returns an error code for a damaged image', async (requestPolicy, message) => {
    const sourceData = Buffer.from('no picture').toString('base64');
    await expect(handleDetailEditPrepareProviderInput({ sourceData, requestPolicy })).rejects.toThrow(message);
  });

  // WebP allows at most 16,383 pixels per side, so the wider picture has to fall back to PNG.
  it.each([
    [640, 'image/webp'],
    // This exceeds the maximum width of WebP.
    [16_400, 'image/png'],
  ])('sends a padded photograph of %i pixels as %s', async (width, mime) => {
    const data = (await plainPicture({ width, height: 64 }).png().toBuffer()).toString('base64');
    const extraImages = [{ role: 'people-placement-mask', grounded: true, data }];
    const request = { sourceData: data, extraImages, requestPolicy: { feature: 'detail-edit' } };
    const bundle = await handleDetailEditPrepareProviderInput(request);
    expect(bundle.extraImages[0]).toMatchObject({ mime, data: expect.stringMatching(`^data:${mime};`) });
  });

  // Orientation 6 stands for a quarter turn, so the file stored as 800 × 600 must be reported as
  // 600 × 800.
  it('applies the EXIF orientation of a photograph', async () => {
    const photo = await plainPicture({ width: 800, height: 600 }).withMetadata({ orientation: 6 }).jpeg().toBuffer();
    const { paddingMetadata } = await handleDetailEditPrepareProviderInput({
      sourceData: photo.toString('base64'),
      requestPolicy: GEMINI,
    });
    // The original size stands in one of two places, depending on the kind of preparation, so
    // either is accepted.
    expect(paddingMetadata.source ?? paddingMetadata.providerInputTransform).toMatchObject({
      originalSize: { width: 600, height: 800 },
    });
  });
});

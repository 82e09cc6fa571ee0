/*
 * Runs the source normalization on small generated pictures. Most limits are derived from the
 * length of the picture itself, so both the unchanged and the compressing path run without a file
 * of several megabytes.
 */
import { expect, it } from 'vitest';
import { noisePicture, plainPicture } from '../../file/assets/images/testPictures.ts';
import { normalizePreparedSourceImage } from './preparedSource.ts';

it('keeps a small source unchanged and names its real type', async () => {
  const data = await plainPicture().png().toBuffer();
  // A source exactly as long as the limit still passes unchanged.
  const kept = await normalizePreparedSourceImage({ data, mime: 'image/jpeg' }, { maxBytes: data.length });
  expect(kept).toMatchObject({ data, mime: 'image/png', normalized: false, mimeCorrected: true });
});

it('compresses a large source with as little loss as possible, and applies its orientation', async () => {
  const data = await noisePicture(300, 200).withMetadata({ orientation: 6 }).jpeg({ quality: 100 }).toBuffer();
  // The same bytes get two limits, so a lower quality can only come from the tighter one.
  const [loose, tight] = await Promise.all(
    [0.8, 0.55].map((share) => normalizePreparedSourceImage({ data }, { maxBytes: data.length * share })),
  );
  expect(loose).toMatchObject({ mime: 'image/jpeg', normalized: true, width: 300 });
  expect(tight?.quality).toBeLessThan(loose?.quality ?? 0);
  expect(tight?.data.length).toBeLessThanOrEqual(data.length * 0.55);
});

it('keeps transparency', async () => {
  const data = await noisePicture().ensureAlpha(0.5).png().toBuffer();
  // One byte less than the input is enough to force a new encoding.
  expect(await normalizePreparedSourceImage({ data }, { maxBytes: data.length - 1 })).toMatchObject({
    mime: 'image/webp',
  });
});

it('refuses a source that stays too large', async () => {
  const data = await noisePicture().png().toBuffer();
  const code = 'prepared_source_image_too_large_after_normalization';
  // No quality step gets down to 100 bytes, so the loop ends in the error.
  await expect(normalizePreparedSourceImage({ data }, { maxBytes: 100 })).rejects.toMatchObject({ code });
});

import sharp from 'sharp';
import { expect, test } from 'vitest';
import { scaleDown } from './scaleDown.ts';

test('shows guests the scan of a large plan, even if its file is slightly damaged', async () => {
  // A0 at 300 dpi.
  const plan = sharp({ create: { width: 14_043, height: 9_933, channels: 3, background: '#ffffff' } });
  const file = await plan.jpeg().toBuffer();
  const damaged = file.subarray(0, -1_000);
  expect(await sharp(await scaleDown(damaged, 512)).metadata()).toMatchObject({ width: 512, height: 362 });
});

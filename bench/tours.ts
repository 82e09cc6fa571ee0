/** Imports a panorama into a tour, compared with the image library creating the same images. */
import { randomBytes } from 'node:crypto';
import sharp from 'sharp';
import { runVrAccountOperation } from '../src/main/services/vr/account/vrAccountScope.ts';
import { VARIANTS } from '../src/main/services/vr/assets/panoramaVariants.ts';
import { preparePanoramaVariantGroup } from '../src/main/services/vr/assets/vrPanoramaVariantService.ts';
import { openAccount } from './account.ts';
import { type Measured, median, timed } from './table.ts';

const ROUNDS = 3;
const SIZE = { width: 8192, height: 4096 };

export async function measureTours(): Promise<Measured[]> {
  await openAccount();
  const panorama = await makePanorama();
  const ours: number[] = [];
  const bare: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    // Extra bytes after the end of the image make it a new file in each round.
    const bytes = Buffer.concat([panorama, randomBytes(16)]);
    ours.push(await timed(() => runVrAccountOperation(() => preparePanoramaVariantGroup(bytes, 'room.jpg'))));
    bare.push(
      await timed(() =>
        Promise.all(
          Object.values(VARIANTS).map(({ size, encoding }) =>
            sharp(panorama).autoOrient().resize(size).webp(encoding).toBuffer(),
          ),
        ),
      ),
    );
  }
  return [{ what: 'import of an 8K panorama', ours: median(ours), bare: median(bare), unit: 'ms', goal: 1.2 }];
}

/** Returns a panorama of soft shapes with some grain, similar to a rendered room. */
async function makePanorama(): Promise<Buffer> {
  const noise = { type: 'gaussian', mean: 128, sigma: 60 } as const;
  const shapes = await sharp({ create: { width: 256, height: 128, channels: 3, background: '#887766', noise } })
    .png()
    .toBuffer();
  return sharp(shapes).resize(SIZE).jpeg({ quality: 92 }).toBuffer();
}

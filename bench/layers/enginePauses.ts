/** Prints how long the layer engine blocks the event loop of its caller while it processes a 24-megapixel photo. */
import sharp from 'sharp';
import { createLayerEngineThread } from '../../src/main/services/layers/engine/layerEngineThread.ts';
import { type Measured, median } from '../table.ts';
import { watched } from '../watched.ts';

const FRAME = { width: 6000, height: 4000 };
const LONGEST_PAUSE_MS = 50;
const ROUNDS = 3;

async function measureLayers(): Promise<Measured[]> {
  const engine = createLayerEngineThread();
  const photo = await makePhoto('#887766');
  const result = await makePhoto('#667788');
  const align = { sx: 1.001, sy: 1.001, tx: 0, ty: 0 };
  const analyzing: number[] = [];
  const compositing: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    let maskBuffer: Uint8Array | null = null;
    const analysis = await watched(async () => {
      const layer = await engine.analyzeLayer({ inputBuffer: photo, resultBuffer: result, frame: FRAME });
      maskBuffer = layer.maskPng;
    });
    const layers = [{ resultBuffer: result, maskBuffer, align }];
    const composite = await watched(() =>
      engine.composeLayers({ baseBuffer: photo, baseMime: 'image/jpeg', frame: FRAME, layers }),
    );
    analyzing.push(analysis.pauseMs);
    compositing.push(composite.pauseMs);
  }
  await engine.close();
  const row = { bare: LONGEST_PAUSE_MS, unit: 'ms', goal: 1 };
  return [
    { ...row, what: 'longest pause while analyzing', ours: median(analyzing) },
    { ...row, what: 'longest pause while compositing', ours: median(compositing) },
  ];
}

async function makePhoto(background: string): Promise<Buffer> {
  const noise = { type: 'gaussian', mean: 128, sigma: 60 } as const;
  const shapes = await sharp({ create: { width: 300, height: 200, channels: 3, background, noise } })
    .png()
    .toBuffer();
  return sharp(shapes).resize(FRAME).jpeg({ quality: 95 }).toBuffer();
}

process.stdout.write(JSON.stringify(await measureLayers()));

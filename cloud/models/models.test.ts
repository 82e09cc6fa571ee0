import { createHash } from 'node:crypto';
import * as ort from 'onnxruntime-web';
import { beforeAll, describe, expect, it } from 'vitest';
import { createColorWandDecoder, createColorWandEncoder } from './colorWand.ts';
import { createModelHost } from './index.ts';
import { createUsualRoom, USUAL_ROOM } from './usualRoom.ts';

const SIDE = 1024;
const GRID = 256;

describe('color wand', () => {
  let features: Record<string, ort.Tensor>;
  let decoder: ort.InferenceSession;

  /** A dark square on a light background. */
  beforeAll(async () => {
    const pixels = Float32Array.from({ length: 3 * SIDE * SIDE }, (_, index) => {
      const [x, y] = [index % SIDE, Math.floor(index / SIDE) % SIDE];
      return x >= 256 && x < 768 && y >= 256 && y < 768 ? -1 : 1;
    });
    const encoder = await ort.InferenceSession.create(createColorWandEncoder());
    features = await encoder.run({ image: new ort.Tensor('float32', pixels, [1, 3, SIDE, SIDE]) });
    decoder = await ort.InferenceSession.create(createColorWandDecoder());
  });

  const tensor = (values: readonly number[], shape: number[]) =>
    new ort.Tensor('float32', Float32Array.from(values), shape);

  it.each([
    ['a point on the square', [[512, 512, 1]], 0.25],
    ['a point beside it', [[100, 100, 1]], 0.75],
    [
      'a box around it',
      [
        [200, 200, 2],
        [824, 824, 3],
      ],
      0.25,
    ],
  ])('selects by %s', async (_, marks, share) => {
    const outputs = await decoder.run({
      ...features,
      point_coords: tensor(
        marks.flatMap(([x = 0, y = 0]) => [x, y]),
        [1, marks.length, 2],
      ),
      point_labels: tensor(
        marks.map(([, , label = 0]) => label),
        [1, marks.length],
      ),
      mask_input: tensor(Array(GRID * GRID).fill(0), [1, 1, GRID, GRID]),
      has_mask_input: tensor([0], [1]),
    });
    expect(outputs.iou_predictions?.dims).toEqual([1, 3]);
    const masks = Array.from(outputs.masks?.data ?? [], Number);
    const first = masks.slice(0, GRID * GRID);
    const selected = first.reduce((sum, value) => sum + (value > 0 ? 1 : 0), 0) / first.length;
    expect(Math.abs(selected - share)).toBeLessThan(0.03);
  });
});

it('has a placeholder for the geometry model that shows a room in pictures of any shape', async () => {
  const session = await ort.InferenceSession.create(createUsualRoom());
  for (const [width, height] of [
    [140, 98],
    [84, 112],
  ] as const) {
    const outputs = await session.run({
      image: new ort.Tensor('float32', new Float32Array(3 * width * height), [1, 3, height, width]),
      num_tokens: new ort.Tensor('int64', BigInt64Array.of(70n), []),
    });
    expect(outputs.mask?.dims).toEqual([1, height, width]);
    const pointAt = (column: number, row: number) =>
      [0, 1, 2].map((axis) => Number(outputs.points?.data[(row * width + column) * 3 + axis]));
    expect(pointAt(width / 2, height / 2)[2]).toBeCloseTo(USUAL_ROOM.back);
    expect(pointAt(width / 2, height - 1)[1]).toBeCloseTo(USUAL_ROOM.floor);
    expect(pointAt(0, height / 2)[0]).toBeCloseTo(-USUAL_ROOM.left);
  }
});

describe('model host', () => {
  const stored = new Map<string, Uint8Array>();
  const host = createModelHost({
    bucket: 'public',
    objects: {
      publicAddress: (key) => `https://public.example/${key}`,
      head: async (_bucket, key) => (stored.has(key) ? { key, size: 1, contentType: '', sha256: '' } : null),
      async write(_bucket, key, bytes, contentType) {
        if (!(bytes instanceof Uint8Array)) throw new Error('not expected');
        stored.set(key, bytes);
        return { key, size: bytes.length, contentType, sha256: '' };
      },
    },
    obtain: async ({ package: name }) => {
      throw new Error(`no network: ${name}`);
    },
  });
  const folder = 'models/material-visualizer/sam2';

  it('serves exactly the files that the manifest describes', async () => {
    await host.provide(`${folder}/manifest.json`);
    const manifest = JSON.parse(Buffer.from(stored.get(`${folder}/manifest.json`) ?? []).toString());
    for (const { url, sha256, bytes } of Object.values<{ url: string; sha256: string; bytes: number }>(
      manifest.files,
    )) {
      await host.provide(`${folder}/${url}`);
      const file = stored.get(`${folder}/${url}`) ?? new Uint8Array();
      expect([file.length, createHash('sha256').update(file).digest('hex')]).toEqual([bytes, sha256]);
    }
  });

  it("serves no file if the weights can't be downloaded, and ignores other keys", async () => {
    await host.provide('models/bg-remover/isnet/manifest.json');
    const manifest = JSON.parse(Buffer.from(stored.get('models/bg-remover/isnet/manifest.json') ?? []).toString());
    await expect(host.provide(`models/bg-remover/isnet/${manifest.files.model.url}`)).rejects.toThrow('no network');
    const count = stored.size;
    for (const key of ['models/other/manifest.json', 'models/constructor/manifest.json']) await host.provide(key);
    expect(stored.size).toBe(count);
  });
});

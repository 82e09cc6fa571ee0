import { expect, it } from 'vitest';
import { pbrPixelsOf } from './pbrMaps.ts';

const SIDE = 64;

/** Returns a gray picture with a bright vertical bar in the middle. */
function bar(): Uint8ClampedArray {
  const data = new Uint8ClampedArray(SIDE * SIDE * 4).fill(255);
  for (let index = 0; index < SIDE * SIDE; index += 1) {
    const isBar = Math.abs((index % SIDE) - SIDE / 2) < 8;
    data.fill(isBar ? 240 : 90, index * 4, index * 4 + 3);
  }
  return data;
}

it('gives a raised bar slopes, shadows beside it and a metallic surface', () => {
  const maps = pbrPixelsOf({ data: bar(), width: SIDE, height: SIDE }, { aoRadius: 12 });
  const at = (map: keyof typeof maps, x: number) => [
    ...maps[map].subarray((SIDE * 10 + x) * 4, (SIDE * 10 + x) * 4 + 3),
  ];
  expect(at('normal', 0)).toEqual([128, 128, 255]);
  const [[left = 0], [right = 0]] = [at('normal', 24), at('normal', 40)];
  expect(left).toBeLessThan(60);
  expect(right).toBeGreaterThan(195);
  expect(at('ao', 22)[0]).toBeLessThan(200);
  expect(at('ao', 32)).toEqual([255, 255, 255]);
  expect(at('metallic', 32)[0]).toBeGreaterThan(150);
  expect(at('metallic', 2)).toEqual([0, 0, 0]);
  expect(at('roughness', 2)[0]).toBeGreaterThan(at('roughness', 32)[0] ?? 255);
});

it('continues at the opposite edge, so that the maps can be tiled', () => {
  const data = bar();
  const moved = new Uint8ClampedArray(data.length);
  const shift = 20;
  for (let index = 0; index < SIDE * SIDE; index += 1) {
    const from = Math.floor(index / SIDE) * SIDE + ((index + shift) % SIDE);
    moved.set(data.subarray(from * 4, from * 4 + 4), index * 4);
  }
  const [still, shifted] = [data, moved].map((each) => pbrPixelsOf({ data: each, width: SIDE, height: SIDE }));
  for (const kind of ['normal', 'roughness', 'ao'] as const) {
    expect(shifted?.[kind][4 * 3]).toBeCloseTo(still?.[kind][4 * (3 + shift)] ?? -1, 0);
  }
});

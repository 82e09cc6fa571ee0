/*
 * Draws small synthetic pictures and runs the painting and selection code on them without mocks.
 * The first test builds shading maps from a copy of the photo, lays a texture of one color and
 * compares the pixels with that copy. The second passes a rough mask through `excludeObjects` and
 * checks single positions of the result.
 */
import { expect, it } from 'vitest';
import { cageFromVanishingPoint } from '../../vision/roomCage.ts';
import { listTexturePlanes } from '../planes/texturePlanes.ts';
import { excludeObjects } from '../selection/excludeObjects.ts';
import { layMaterial } from './layMaterial.ts';
import { buildShadingMaps, SHADING_DEFAULTS } from './shadingMaps.ts';
import { buildPyramid } from './texturePyramid.ts';

const SIZE = { width: 160, height: 120 };
type Color = readonly [number, number, number];

/**
 * Every pixel is opaque. The texture passes its own size of 8 by 8, because the sides of a pyramid
 * must be powers of two.
 */
function drawn(colorAt: (x: number, y: number) => Color, { width, height } = SIZE) {
  const data = new Uint8ClampedArray(width * height * 4);
  for (let y = 0; y < height; y += 1) {
    for (let x = 0; x < width; x += 1) data.set([...colorAt(x, y), 255], (y * width + x) * 4);
  }
  return { data, width, height };
}

const maskOf = (isInside: (x: number, y: number) => boolean) =>
  Uint8Array.from({ length: SIZE.width * SIZE.height }, (_, at) =>
    isInside(at % SIZE.width, Math.floor(at / SIZE.width)) ? 255 : 0,
  );

it('applies a material with the light of the photo, and changes no other pixel', () => {
  // The right half of the floor is in the shade.
  const picture = drawn((x, y) => (y < 80 ? [90, 120, 60] : x < 80 ? [150, 150, 150] : [50, 50, 50]));
  // `layMaterial` overwrites `picture.data`, so both the shading and the comparison need this
  // copy.
  const before = picture.data.slice();
  const alpha = maskOf((_, y) => y >= 84);
  layMaterial(picture, {
    planes: listTexturePlanes(cageFromVanishingPoint({ x: 0.5, y: 0.5 }), ['floor'], SIZE),
    alpha,
    texture: {
      pyramid: buildPyramid(drawn(() => [200, 100, 50], { width: 8, height: 8 })),
      tileWorldM: { width: 1, height: 1 },
      rotation: 30,
      offsetX: 0.2,
      offsetY: 0,
    },
    shading: buildShadingMaps({ ...picture, data: before }, alpha, SHADING_DEFAULTS),
  });
  const redAt = (x: number, y: number) => picture.data[(y * SIZE.width + x) * 4] ?? 0;
  expect(picture.data.slice(0, 84 * SIZE.width * 4)).toEqual(before.slice(0, 84 * SIZE.width * 4));
  // The texture has one color, so this difference comes from the light alone. The photo is 150
  // against 50, a ratio of 3, but highlights are compressed, so the test asks only for more than
  // 2.
  expect(redAt(20, 110)).toBeGreaterThan(redAt(140, 110) * 2);
  const [red = 0, green = 0, blue = 0] = picture.data.slice((110 * SIZE.width + 20) * 4);
  // Light scales all channels equally, so 200, 100, 50 keeps its ratios of 0.5 and 0.25 at any
  // brightness.
  expect([green / red, blue / red]).toEqual([expect.closeTo(0.5, 1), expect.closeTo(0.25, 1)]);
});

it('removes the leg of a chair from a rough selection, but not the pattern of the floor', () => {
  const isLeg = (x: number) => x >= 60 && x < 63;
  const picture = drawn((x, y) => {
    // Tested first, so that the leg covers both wall and floor. It ends at row 100, inside the
    // selection.
    if (isLeg(x) && y < 100) return [235, 235, 235];
    if (y < 60) return x < 80 ? [230, 230, 230] : [80, 140, 90];
    // Dark joints, and a bright plank in the middle.
    return y % 12 === 0 ? [40, 20, 15] : x > 100 && x < 112 && y > 80 && y < 90 ? [230, 210, 200] : [110, 60, 40];
  });
  const { alpha } = excludeObjects({ ...SIZE, alpha: maskOf((_, y) => y >= 62) }, picture, 'floor');
  const at = (x: number, y: number) => alpha[y * SIZE.width + x];
  // The first two points are on the leg. The third was never selected and must not be added.
  expect([at(61, 70), at(61, 95), at(61, 30)]).toEqual([0, 0, 0]);
  // In order: the floor below the leg, a dark joint (72 is a multiple of 12), the bright plank and
  // plain floor.
  expect([at(61, 110), at(30, 72), at(106, 85), at(20, 90)]).toEqual([255, 255, 255, 255]);
});

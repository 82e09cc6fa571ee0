/*
 * Runs `layingFor` once for each row of the table, with a surface type and an optional tile size
 * in meters, and compares only the rotation of the result, in degrees.
 */
import { expect, it } from 'vitest';
import type { SurfaceType } from '../../../shared/vision/masks.ts';
import { layingFor } from './materials.ts';

it.each<[string, SurfaceType, [number, number] | null, number]>([
  ['planks on a floor', 'floor', [0.6, 0.133], 90],
  ['planks on a wall', 'wall', [0.6, 0.133], 0],
  ['upright planks on a floor', 'floor', [0.133, 0.6], 0],
  ['square tiles on a floor', 'floor', [0.6, 0.6], 0],
  ['a material without tiles on a floor', 'floor', null, 0],
])('lays %s in the direction that suits the room', (_case, type, size, rotation) => {
  const tile = size && { widthM: size[0], heightM: size[1] };
  expect(layingFor({ type }, { tile }).rotation).toBe(rotation);
});

/*
 * Builds a furniture host on the real model functions, takes the manifest from it, and then
 * requests the first model by the version and file name listed there. The byte count and checksum
 * in the manifest must match the bytes of that second answer.
 */
import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import { describeFurniture, makeFurnitureModel } from '../ai/drawing/furniture3d/furnitureModel.ts';
import { createFurnitureHost, FURNITURE_PREFIX } from './furnitureHost.ts';

interface Manifest {
  version: string;
  items: Record<string, { file: string; sha256: string; bytes: number; sizeMm: number[] }>;
}

test('lists the correct checksum and size of each model', async () => {
  const host = createFurnitureHost({
    describeFurniture,
    modelOf: async (drawing) => (drawing.kind === 'furniture' ? makeFurnitureModel(drawing) : null),
  });
  const manifest = await host.make(`${FURNITURE_PREFIX}manifest.json`);
  const { version, items }: Manifest = JSON.parse(Buffer.from(manifest?.bytes ?? []).toString());
  const [[id, entry] = []] = Object.entries(items);
  const model = await host.make(`${FURNITURE_PREFIX}${version}/${entry?.file}`);
  // A UUID has 36 characters. The empty id that the manifest falls back to for a model without an
  // item would fail here.
  expect(id).toHaveLength(36);
  expect(model?.bytes).toHaveLength(entry?.bytes ?? 0);
  expect(
    createHash('sha256')
      .update(model?.bytes ?? '')
      .digest('hex'),
  ).toBe(entry?.sha256);
  // Dimensions of a sofa.
  expect(entry?.sizeMm).toEqual([2220, 920, 919]);
  expect(await host.make(`${FURNITURE_PREFIX}${version}/unknown.glb`)).toBeNull();
});

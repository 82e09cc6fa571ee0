// @vitest-environment jsdom
import { strFromU8, unzipSync } from 'fflate';
import { Box3, type Mesh, type MeshPhongMaterial, type Object3D } from 'three';
import { FBXLoader } from 'three/addons/loaders/FBXLoader.js';
import { OBJLoader } from 'three/addons/loaders/OBJLoader.js';
import { expect, it, onTestFinished, vi } from 'vitest';
import { convertModel } from './convertModel.ts';
import { makeModel } from './model.ts';

/** A dark disc on a white background. */
const side = 64;
/**
 * Starts with opaque white everywhere. The disc below replaces only the colors and leaves alpha at
 * 255.
 */
const pixels = new Uint8Array(side * side * 4).fill(255);
for (let at = 0; at < side * side; at += 1) {
  // Index 2080 is column 32 and row 32, the center of the disc, at distance 0.
  const isInside = Math.hypot((at % side) - 32, Math.floor(at / side) - 32) < 20;
  if (isInside) pixels.set([90, 40, 30], at * 4);
}

it('writes models that other programs can read, with their texture', async () => {
  const { model } = await makeModel({ pixels, width: side, height: side });
  const files = unzipSync(convertModel(model.bytes, 'obj'));
  expect(Object.keys(files)).toEqual(['model.obj', 'model.mtl', 'texture.jpg']);
  const obj = new OBJLoader().parse(strFromU8(files['model.obj'] ?? new Uint8Array()));

  const createObjectURL = vi.fn(() => 'blob:texture');
  // jsdom lacks this function, but the FBX loader calls it for the embedded texture. It is removed
  // again after the test.
  Object.assign(URL, { createObjectURL });
  onTestFinished(() => void Reflect.deleteProperty(URL, 'createObjectURL'));
  // `Uint8Array.from` copies the bytes, so the buffer starts with the file and holds nothing else.
  const fbx = new FBXLoader().parse(Uint8Array.from(convertModel(model.bytes, 'fbx')).buffer, '');

  expect(createObjectURL).toHaveBeenCalledOnce();
  expect((meshOf(fbx).material as MeshPhongMaterial).map).not.toBeNull();
  const counts = [obj, fbx].map((each) => meshOf(each).geometry.getAttribute('position').count);
  expect(counts[0]).toBeGreaterThan(300);
  // Both formats must describe the same triangles, so both loaders have to arrive at the same
  // number of vertices.
  expect(counts[1]).toBe(counts[0]);
  // OBJ files are in meters, FBX files in centimeters.
  const widths = [obj, fbx].map((each) => new Box3().setFromObject(each)).map(({ min, max }) => max.x - min.x);
  expect(widths[1]).toBeCloseTo((widths[0] ?? 0) * 100, 3);
});

/**
 * Both loaders return a group, and the model is its first child.
 */
function meshOf(object: Object3D): Mesh {
  const [mesh] = object.children;
  return mesh as Mesh;
}

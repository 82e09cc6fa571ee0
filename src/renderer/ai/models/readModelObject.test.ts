import { expect, onTestFinished, test, vi } from 'vitest';
import { readModelObject } from './readModelObject.ts';

test('does not load any external address for a model', async () => {
  const fetched = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new Error('offline'));
  onTestFinished(() => fetched.mockRestore());
  const model = {
    asset: { version: '2.0' },
    scenes: [{ nodes: [0] }],
    nodes: [{ mesh: 0 }],
    meshes: [{ primitives: [{ attributes: { POSITION: 0 } }] }],
    accessors: [{ bufferView: 0, componentType: 5126, count: 3, type: 'VEC3' }],
    bufferViews: [{ buffer: 0, byteLength: 36 }],
    buffers: [{ uri: 'https://example.com/who-looks', byteLength: 36 }],
  };
  await expect(readModelObject(new TextEncoder().encode(JSON.stringify(model)))).rejects.toThrow();
  expect(fetched.mock.calls.map(([request]) => (request as Request).url)).toEqual(['data:,']);
});

/*
 * Checks how the automatic selection treats missing masks and repeated calls. The bridge, the
 * scene analysis and the cache are replaced: the analysis finds a wall, a floor and a rug, and the
 * cache is empty at each call, so nothing is reused from earlier calls.
 */
import { expect, it, vi } from 'vitest';

/**
 * `vi.mock` is moved above the other code, so the functions that its factories use must be hoisted
 * too.
 */
const { invoke, saveAnalysis } = vi.hoisted(() => ({ invoke: vi.fn(), saveAnalysis: vi.fn(async () => {}) }));
vi.mock('../../../bridge/index.ts', () => ({ invokeMain: invoke, currentExpectedUserId: () => 'u' }));
vi.mock('../../kit/mask/largePicture.ts', () => ({ readLargePicture: async () => new Blob(['photo']) }));
vi.mock('../../vision/visionCaches.ts', () => ({ loadAnalysis: async () => null, saveAnalysis }));
vi.mock('../../regions/analysis/sceneAnalysis.ts', () => ({
  analyzeScene: async () => ({
    items: ['wall', 'floor', 'rug'].map((surface) => ({ id: surface, label: surface, surface, x: 1, y: 1 })),
  }),
}));
vi.stubGlobal('createImageBitmap', async () => ({ width: 10, height: 10 }));
Object.assign(Uint8Array.prototype, { toBase64: () => '' });

const { autoSelect } = await import('./autoSelect.ts');

it('does not remember a surface as missing if its mask could not be downloaded', async () => {
  // Three different outcomes: the wall has an address but its download fails below, the floor
  // failed on the server, and the rug has neither a mask nor an error.
  const segments = [{ id: 'wall', maskUrl: 'https://masks/wall' }, { id: 'floor', error: true }, { id: 'rug' }];
  invoke.mockImplementation(async (channel: string) =>
    channel === 'fal:sam-segment' ? segments : { ok: false, code: 'timeout', error: 'Timeout' },
  );
  const picture = { key: 'asset:a', assets: {} as never, assetId: 'a', nodeId: null };
  await expect(autoSelect(picture, 'wall')).rejects.toThrow();
  await expect(autoSelect(picture, 'floor')).rejects.toThrow();
  await expect(autoSelect(picture, 'rug')).resolves.toBeNull();
  // The first save belongs to the call for the wall. Just the rug may be marked, because a marked
  // surface counts as missing for good.
  const [, elements] = saveAnalysis.mock.calls[0] as unknown as [string, { id: string; maskUnavailable?: boolean }[]];
  expect(elements.filter(({ maskUnavailable }) => maskUnavailable).map(({ id }) => id)).toEqual(['rug']);
});

it('searches a picture only once if the user asks again before the answer', async () => {
  const { promise: segments, resolve } = Promise.withResolvers<object[]>();
  // The reset drops the calls of the test before, which would otherwise count in the last check.
  invoke.mockReset().mockReturnValue(segments);
  const picture = { key: 'asset:b', assets: {} as never, assetId: 'b', nodeId: null };
  // Both calls start without waiting in between and share a key, so they join one search.
  const found = ['wall', 'floor'].map((surface) => autoSelect(picture, surface as 'wall'));
  resolve([]);
  expect(await Promise.all(found)).toEqual([null, null]);
  expect(invoke).toHaveBeenCalledOnce();
});

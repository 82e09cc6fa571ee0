// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { savedMaterialSize } from '../../../shared/library/materialSize.ts';
import { keepOnlineItems } from './onlineCommands.ts';

/**
 * Vitest moves `vi.mock` above the imports, so the fake must be hoisted as well to exist by then.
 * It gives the same answer on every channel.
 */
const bridge = vi.hoisted(() => ({
  invokeMain: vi.fn(async (..._request: unknown[]) => ({ success: true, assetId: 'oak' })),
}));
vi.mock('../../bridge/index.ts', () => ({
  ...bridge,
  currentExpectedUserId: () => 'mina',
  onMainEvent: () => () => {},
  sendToMain: () => {},
}));
// Without a picture, `keep` passes null as the thumbnail and needs no image decoding.
vi.mock('./onlinePictures.ts', () => ({ readOnlinePicture: async () => null }));

test('keeps the size of a material, which its picture alone does not tell', async () => {
  const size = { sizeWidthMm: 300, sizeHeightMm: 75, sizeBasis: 'single_tile' };
  await keepOnlineItems([{ id: 'oak', name: 'Oak', tags: [], thumbnailUrl: '', updatedAt: '', ...size }]);
  // Searched by channel, because the request for the asset comes before the one that saves.
  const [, saved] = bridge.invokeMain.mock.calls.find(([channel]) => channel === 'library:save-item') ?? [];
  expect(savedMaterialSize((saved as { item: { nodeData: unknown } }).item.nodeData)).toEqual(size);
});

// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';

const video = { id: 'video', type: 'VIDEO', status: 'success', resultAssetId: 'clip', previewAssetId: 'clip' };
const image = { id: 'image', type: 'UPSCALE', status: 'success', resultAssetId: 'room' };

vi.mock('../../bridge/index.ts', async (load) => ({
  ...(await load<object>()),
  invokeMain: async (channel: string) =>
    channel === 'history:get-by-id'
      ? { ...video, sourceAssetId: 'frame' }
      : { source: 'remote', entries: [video, image] },
}));

const { readHomeGenerations } = await import('./homeGenerations.ts');

test('shows the source picture of a video without a preview', async () => {
  expect(await readHomeGenerations()).toMatchObject([
    { historyId: 'video', assetId: 'frame', clickable: true },
    { historyId: 'image', assetId: 'room', clickable: true },
  ]);
});

// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';

const video = { id: 'video', type: 'VIDEO', status: 'success', resultAssetId: 'clip', previewAssetId: 'clip' };
const image = { id: 'image', type: 'UPSCALE', status: 'success', resultAssetId: 'room' };

vi.mock('../../bridge/index.ts', async (load) => ({
  ...(await load<object>()),
  invokeMain: async (channel: string, { id }: { id?: string }) => {
    if (channel !== 'history:get-by-id') return { source: 'remote', entries: [video, { ...video, id: 'new' }, image] };
    if (id === 'new') throw new Error('history_details_unavailable');
    return { ...video, sourceAssetId: 'frame' };
  },
}));

const { readHomeGenerations } = await import('./homeGenerations.ts');

test('shows the source picture of a video without a preview, if its details are available', async () => {
  expect(await readHomeGenerations()).toMatchObject([
    { historyId: 'video', assetId: 'frame', clickable: true },
    { historyId: 'new', assetId: null, clickable: false },
    { historyId: 'image', assetId: 'room', clickable: true },
  ]);
});

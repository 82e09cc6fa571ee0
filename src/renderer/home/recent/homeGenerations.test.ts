// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import type { HistoryFilters } from '../../../shared/channels/history.ts';

const video = { id: 'video', type: 'VIDEO', status: 'success', resultAssetId: 'clip', previewAssetId: 'clip' };
const image = { id: 'image', type: 'UPSCALE', status: 'success', resultAssetId: 'room' };

vi.mock('../../bridge/index.ts', async (load) => ({
  ...(await load<object>()),
  invokeMain: async (_channel: string, { ids }: HistoryFilters) => ({
    source: 'remote',
    entries: ids ? [{ ...video, sourceAssetId: 'frame' }] : [video, image],
  }),
}));

const { readHomeGenerations } = await import('./homeGenerations.ts');

test('shows the source picture of a video without a preview', async () => {
  expect(await readHomeGenerations()).toMatchObject([
    { historyId: 'video', assetId: 'frame', clickable: true },
    { historyId: 'image', assetId: 'room', clickable: true },
  ]);
});

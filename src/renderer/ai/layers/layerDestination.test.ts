import { expect, test, vi } from 'vitest';
import type { RendererJob } from '../../../shared/channels/job.ts';
import { openBoards } from '../../project/index.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { destinationOf } from '../run/destinations.ts';

const startRun = vi.hoisted(() => vi.fn());
vi.mock('../run/runs.ts', () => ({ startRun }));
const addToast = vi.hoisted(() => vi.fn());
vi.mock('../../ui/index.ts', () => ({ addToast }));
vi.mock('./layerTarget.ts', async (original) => ({
  ...(await original<object>()),
  readLayerTarget: () => ({ boardId: 'board', canvasId: 'canvas', pendingLayer: { parentNodeId: 'photo' } }),
}));

import './layerDestination.ts';

test('offers to repeat a failed erase, because its painted selection is stored nowhere else', async () => {
  let nodes = [{ id: 'photo' }];
  const board = { store: { getState: () => ({ content: { nodes } }) } };
  vi.spyOn(openBoards, 'get').mockReturnValue({ assets: {}, canvasId: 'canvas', board } as unknown as BoardSession);
  const generation = { tool: 'erase', settings: { maskAssetId: 'mask' }, source: null };
  const fail = async (error: string) => {
    const job = { status: 'failed', error } as RendererJob;
    await destinationOf('layer')?.fail?.({ job, generation, target: {} });
    return addToast.mock.lastCall?.[0].actions;
  };
  expect(await fail('generation_quota_exceeded')).toBeUndefined();
  const [retry] = await fail('provider_failed');
  retry.onClick();
  expect(startRun).toHaveBeenCalledWith(
    expect.objectContaining({ ...generation, destination: expect.objectContaining({ nodeId: 'photo' }) }),
  );
  // The layer could not be added any more, but the user would pay for it.
  nodes = [];
  retry.onClick();
  expect(startRun).toHaveBeenCalledOnce();
});

/*
 * Runs the failure handler of the layer destination with its surroundings replaced. Importing
 * `layerDestination.ts` registers the handler, `fail` looks it up by name and calls it, and
 * `lastActions` reads the buttons of the latest toast. `openBoard` decides which pictures the open
 * board holds at that moment.
 */
import { expect, test, vi } from 'vitest';
import type { RendererJob } from '../../../shared/channels/job.ts';
import { openBoards } from '../../project/index.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { destinationOf } from '../run/destinations.ts';

/**
 * Vitest moves `vi.mock` above the imports, so a plain constant would not be initialised when the
 * factory reads it.
 */
const startRun = vi.hoisted(() => vi.fn());
vi.mock('../run/runs.ts', () => ({ startRun }));
const addToast = vi.hoisted(() => vi.fn());
vi.mock('../../ui/index.ts', () => ({ addToast }));
vi.mock('./layerTarget.ts', async (original) => ({
  ...(await original<object>()),
  // The answer ignores its argument, which is why `fail` can pass an empty `target`. The rest of
  // the module stays real, because the registration needs `LAYER_DESTINATION`.
  readLayerTarget: () => ({
    boardId: 'project',
    canvasId: 'living',
    pendingLayer: { parentNodeId: 'photo', base: { sourceAssetId: 'sofa' } },
  }),
}));

import './layerDestination.ts';

const generation = { tool: 'erase', settings: { maskAssetId: 'mask' }, source: null };
/**
 * Gives undefined both before the first toast and for a toast without buttons.
 */
const lastActions = () => addToast.mock.lastCall?.[0].actions;

async function fail(error: string) {
  const job = { status: 'failed', error } as RendererJob;
  await destinationOf('layer')?.fail?.({ job, generation, target: {} });
  return lastActions();
}

function openBoard(canvasId: string, pictures: Record<string, string>): void {
  const nodes = Object.entries(pictures).map(([id, assetId]) => ({ id, type: 'mediaNode', data: { assetId } }));
  const board = { store: { getState: () => ({ content: { nodes } }) } };
  // A later call replaces the board that an earlier one returned.
  vi.spyOn(openBoards, 'get').mockReturnValue({ assets: {}, canvasId, board } as unknown as BoardSession);
}

test('offers to repeat a failed erase, because its painted selection is stored nowhere else', async () => {
  expect(await fail('generation_quota_exceeded')).toBeUndefined();
  const [retry] = await fail('provider_failed');
  // The layer could not be added, but the user would pay for it.
  openBoard('kitchen', { lamp: 'lamp' });
  retry.onClick();
  expect(startRun).not.toHaveBeenCalled();
  // The user has cut the picture and pasted it there.
  openBoard('kitchen', { photo: 'sofa' });
  const [again] = lastActions();
  again.onClick();
  const destination = { nodeId: 'photo', target: { canvasId: 'kitchen' } };
  expect(startRun).toHaveBeenCalledWith(
    expect.objectContaining({ ...generation, destination: expect.objectContaining(destination) }),
  );
  openBoard('kitchen', { photo: 'cropped sofa' });
  again.onClick();
  expect(startRun).toHaveBeenCalledOnce();
  expect(lastActions()).toBeUndefined();
});

/*
 * Checks how `layerRuns` collects job ids, with the saved runs and the layer target replaced by
 * fixed answers.
 */
import { expect, test, vi } from 'vitest';
import type { SavedRun } from '../run/savedRuns.ts';

vi.mock('../run/followSavedRuns.ts', () => ({
  followSavedRuns(onRun: (run: SavedRun) => void) {
    for (const jobId of ['first', 'second']) {
      onRun({ jobId, destination: { kind: 'feature', name: 'layer', target: {} } } as SavedRun);
    }
    return () => undefined;
  },
}));
vi.mock('./layerTarget.ts', async (original) => ({
  ...(await original<object>()),
  // Both jobs get the same board and picture, so they share one key.
  readLayerTarget: () => ({ boardId: 'board', pendingLayer: { parentNodeId: 'photo' } }),
}));

import { followLayerRuns, layerRuns } from './layerRuns.ts';

test('keeps the first edit of a picture when a second one starts', () => {
  followLayerRuns();
  // Following again reports the same two jobs, which must not appear twice.
  followLayerRuns();
  expect([...layerRuns.getState().values()]).toEqual([['first', 'second']]);
});

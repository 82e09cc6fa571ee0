import { afterEach, expect, it, vi } from 'vitest';
import { createVrScene } from '../../../shared/vr/scenes.ts';
import { createEmptyVrProject } from '../../../shared/vr/vrProjectSchema.ts';
import { addScene } from '../builder/tour/tourEdits.ts';
import { reloadIfReplaced, servedAssets } from './tourAssets.ts';

afterEach(() => void vi.unstubAllGlobals());

it.each([
  ['the files of this version were deleted', async () => ({ status: 404 }), 1],
  ['the files still exist', async () => ({ status: 200 }), 0],
  ['there is no connection', () => Promise.reject(new TypeError('Failed to fetch')), 0],
])('reloads the page only if its version was replaced: %s', async (_case, fetch, reloads) => {
  const reload = vi.fn();
  vi.stubGlobal('document', { baseURI: 'https://tours.example/loft/' });
  vi.stubGlobal('location', { reload });
  vi.stubGlobal('fetch', fetch);
  const image = { assetId: 'vr_asset_hall', fileName: 'hall.webp' };
  const tour = addScene(createVrScene({ image }))(createEmptyVrProject('Loft'));
  await reloadIfReplaced(tour, servedAssets(tour, './version-1/'));
  expect(reload).toHaveBeenCalledTimes(reloads);
});

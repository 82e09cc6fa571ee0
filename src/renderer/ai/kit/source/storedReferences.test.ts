/*
 * Runs `storedReferences` on a reference without a board, one of the current board and one of
 * another, for a model that copies the foreign picture and one that drops it.
 */
import { expect, test, vi } from 'vitest';
import { NANO_BANANA } from '../../tools/create.ts';
import { storedReferences } from './storedReferences.ts';

// The returned id contains both arguments, so the expected value also proves which board was read.
vi.mock('./sourcePicture.ts', () => ({
  sourceFor: async ({ assetId, boardId }: { assetId: string; boardId: string }) => `${assetId} of ${boardId}`,
}));

const own = { assetId: 'lamp', label: 'Lamp', refPrompt: 'brass' };
const here = { ...own, boardId: 'here' };
const references = [own, here, { ...own, boardId: 'elsewhere' }];

test.each([
  { model: NANO_BANANA, stored: [own, here, { ...own, assetId: 'lamp of elsewhere' }] },
  { model: 'flux-schnell', stored: [own, here] },
])('copies the reference images of other projects if $model uses them', async ({ model, stored }) => {
  expect(await storedReferences({ model, references }, 'here')).toEqual(stored);
});

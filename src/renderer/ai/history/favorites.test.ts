/*
 * Stars one new and one already starred result while the save fails.
 */
import { expect, it, vi } from 'vitest';

const invoke = vi.hoisted(() => vi.fn(async () => ({ success: false, error: 'offline' })));
vi.mock('../../bridge/index.ts', () => ({ invokeMain: invoke }));
vi.mock('../../ui/index.ts', () => ({ addToast: vi.fn() }));

const { favorites, setFavorites } = await import('./favorites.ts');

it('keeps earlier stars when the change of several fails', async () => {
  favorites.setState({ status: 'ready', ids: ['old'] });
  const saved = setFavorites(['new', 'old'], true);
  // The first update runs before any await, so it shows before the answer. Reverting then removes
  // just `new`.
  expect(favorites.getState().ids).toEqual(['new', 'old']);
  await saved;
  expect(favorites.getState().ids).toEqual(['old']);
});

/*
 * Checks with fake timers and a stubbed fetch that the address of a loaded image still resolves
 * after one minute and no longer after eleven, because it is revoked after five.
 */
import { resolveObjectURL } from 'node:buffer';
import { afterEach, expect, test, vi } from 'vitest';
import { createGuestAssets } from './guestAssets.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('releases the memory of an image after it has been shown', async () => {
  vi.useFakeTimers();
  vi.stubGlobal('fetch', async () => new Response('image'));
  const assets = createGuestAssets({ ticket: 'ticket' });
  const address = (await assets.loadAsset('a'.repeat(64), 512)) ?? '';
  vi.advanceTimersByTime(60_000);
  expect(resolveObjectURL(address)).toBeDefined();
  vi.advanceTimersByTime(600_000);
  expect(resolveObjectURL(address)).toBeUndefined();
});

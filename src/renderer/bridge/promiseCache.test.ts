import { expect, test, vi } from 'vitest';
import { createPromiseCache } from './promiseCache.ts';

test('concurrent callers of one key share one load, and the oldest entry is evicted first', async () => {
  const cache = createPromiseCache<string>({ maxEntries: 2 });
  const load = vi.fn(async () => 'found');
  expect(await Promise.all([cache.resolve('a', load), cache.resolve(' a ', load)])).toEqual(['found', 'found']);
  expect(load).toHaveBeenCalledTimes(1);

  await cache.resolve('b', load);
  await cache.resolve('c', load);
  await cache.resolve('b', load);
  expect(load).toHaveBeenCalledTimes(3);
  await cache.resolve('a', load);
  expect(load).toHaveBeenCalledTimes(4);
});

test('does not cache failed loads and loads that found nothing', async () => {
  const cache = createPromiseCache<string>();
  const load = vi
    .fn<() => Promise<string | null>>()
    .mockResolvedValueOnce(null)
    .mockRejectedValueOnce(new Error('offline'))
    .mockResolvedValue('found');
  expect(await cache.resolve('a', load)).toBeNull();
  await expect(cache.resolve('a', load)).rejects.toThrow('offline');
  expect(await cache.resolve('a', load)).toBe('found');
  expect(await cache.resolve(' ', load)).toBeNull();
});

test('a late failure does not remove the newer entry of the same key', async () => {
  const cache = createPromiseCache<string>();
  const { promise, reject } = Promise.withResolvers<string>();
  const first = cache.resolve('a', () => promise);
  cache.delete('a');
  const second = cache.resolve('a', async () => 'newer');
  reject(new Error('offline'));
  await expect(first).rejects.toThrow('offline');
  expect(cache.resolve('a', async () => 'never')).toBe(second);
});

test('evicts the oldest values when all together are too large', async () => {
  const cache = createPromiseCache<string>({ maxSize: 5, sizeOf: ({ length }) => length });
  const load = vi.fn(async (key: string) => key);
  for (const key of ['aaa', 'bb', 'cc', 'bb', 'aaa']) await cache.resolve(key, () => load(key));
  expect(load.mock.calls.flat()).toEqual(['aaa', 'bb', 'cc', 'aaa']);
});

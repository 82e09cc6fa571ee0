import { expect, test } from 'vitest';
import { createRequestKeys } from './requestKeys.ts';

test('sends a request with the same key again only if its answer was lost', async () => {
  const withRequestKey = createRequestKeys();
  const keys: string[] = [];
  const send = async (key: string) => keys.push(key);
  const lose = async (key: string) => {
    keys.push(key);
    throw new Error('fetch failed');
  };
  const request = { itemId: 'page', title: null };
  await expect(withRequestKey(request, lose)).rejects.toThrow();
  await withRequestKey({ ...request, title: 'Copy' }, send);
  await withRequestKey(request, send);
  await Promise.all([withRequestKey(request, send), withRequestKey(request, send)]);
  expect(keys[2]).toBe(keys[0]);
  expect(new Set(keys).size).toBe(4);
});

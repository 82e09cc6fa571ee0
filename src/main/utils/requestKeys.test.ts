/*
 * Checks with recorded calls, without a network, when a request keeps its key and when a procedure
 * is called again without one.
 */
import { expect, test } from 'vitest';
import { callWithKey, createRequestKeys } from './requestKeys.ts';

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
  // The five calls use four keys, because the third one repeats the key of the lost call. Its
  // success uses up that key, so the two simultaneous calls get new ones.
  expect(keys[2]).toBe(keys[0]);
  expect(new Set(keys).size).toBe(4);
});

test('repeats a call without the key only if the back end does not know it', async () => {
  const sent: object[] = [];
  const clientRefusing = (code: string) => {
    const rpc = async (_: string, parameters: object) => {
      sent.push(parameters);
      return 'p_key' in parameters ? { data: null, error: { code } } : { data: 'copied', error: null };
    };
    return { rpc } as unknown as Parameters<typeof callWithKey>[0];
  };
  const copy = { p_item_id: 'page', p_key: 'k' };
  expect(await callWithKey(clientRefusing('PGRST202'), 'copy', copy)).toMatchObject({ data: 'copied' });
  // Any other error is an answer of the procedure's back end and must be returned without a second
  // call.
  expect(await callWithKey(clientRefusing('42501'), 'copy', copy)).toMatchObject({ error: { code: '42501' } });
  expect(sent).toEqual([copy, { p_item_id: 'page' }, copy]);
});

/*
 * Checks the traffic meter through its exported functions, with a mocked `fetch` in place of the
 * network. The tests send requests through `send`, wait for `flushPendingMeasurements` and then
 * read the summary, because a body may still be counted after the response has been handed back.
 * The meter is module state that all tests share, so it is reset before each one.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import {
  createInstrumentedFetch,
  flushPendingMeasurements,
  getPostgrestEgressSummary,
  resetPostgrestEgressStats,
} from './postgrestEgressMeter.ts';

const BACK_END = 'https://project.example';
const respond = vi.fn<typeof fetch>();
const send = createInstrumentedFetch(respond);

beforeEach(() => {
  resetPostgrestEgressStats();
  // Each call needs a new `Response`, because a body can be read only once.
  respond.mockImplementation(async () => new Response('12345'));
});

it.each([
  [
    '/rest/v1/boards?select=id,name&user_id=eq.1&apikey=secret',
    {
      service: 'postgrest',
      table: 'boards',
      route: 'GET /rest/v1/boards',
      queryShape: 'select=id,name | keys=select,user_id',
    },
  ],
  ['/rest/v1/rpc/sync_own_social_profile', { service: 'postgrest', table: 'rpc:sync_own_social_profile' }],
  ['/auth/v1/token?grant_type=refresh_token', { service: 'auth', table: null, queryShape: 'keys=grant_type' }],
  ['/elsewhere', { service: 'supabase-http', table: null }],
])('describes the request %s', async (path, facts) => {
  await send(`${BACK_END}${path}`);
  await flushPendingMeasurements();
  expect(getPostgrestEgressSummary().recentRequests).toMatchObject([facts]);
  // The whole summary is searched, so the value of `apikey` must not appear in a bucket key
  // either.
  expect(JSON.stringify(getPostgrestEgressSummary())).not.toContain('secret');
});

it('counts a response body that the caller also reads', async () => {
  // `é` is one character but two bytes in UTF-8, hence `requestBytes: 2`.
  const response = await send(`${BACK_END}/rest/v1/boards`, { method: 'POST', body: 'é' });
  expect(await response.text()).toBe('12345');
  await flushPendingMeasurements();
  expect(getPostgrestEgressSummary().totals).toMatchObject({ requests: 1, responseBytes: 5, requestBytes: 2 });
});

it('counts failed requests and passes the errors on', async () => {
  const failure = new TypeError('fetch failed');
  respond.mockRejectedValueOnce(failure);
  await expect(send(`${BACK_END}/rest/v1/boards`)).rejects.toBe(failure);
  respond.mockResolvedValueOnce(new Response(null, { status: 404 }));
  await send(`${BACK_END}/rest/v1/boards`);
  await flushPendingMeasurements();
  const { totals, topTables, recentRequests } = getPostgrestEgressSummary();
  expect(totals.failedRequests).toBe(2);
  expect(topTables).toMatchObject([{ key: 'boards', requests: 2 }]);
  // The newest request comes first. Status 0 marks the one without a response.
  expect(recentRequests.map(({ status, error }) => [status, error])).toEqual([
    [404, ''],
    [0, 'fetch failed'],
  ]);
});

it('keeps the last 500 requests and the totals of all requests', async () => {
  for (let request = 0; request < 501; request += 1) await send(`${BACK_END}/rest/v1/boards`);
  await flushPendingMeasurements();
  // The wanted 200 is cut to 50, the most that a summary lists.
  const { totals, recentRequests } = getPostgrestEgressSummary({ recentLimit: 200 });
  expect(totals.requests).toBe(501);
  expect(recentRequests).toHaveLength(50);
  expect(recentRequests[0]?.id).toBe(501);
});

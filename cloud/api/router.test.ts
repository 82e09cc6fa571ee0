/*
 * Starts a test cloud with one small route family and checks over HTTP how requests are matched,
 * signed in and refused. Both tests share the server and the user that the setup creates, so they
 * depend on it having finished. The handlers send back what they receive, which lets the
 * assertions see the decoded parameters and the user that the router passed on.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { RouteFamily } from '../contract.ts';
import { startTestCloud, type TestUser } from './testCloud.ts';

/**
 * `latest` also fits the `:id` route listed before it, so the expected status 201 shows that an
 * exact path wins regardless of order.
 */
const family: RouteFamily = {
  name: 'notes',
  routes: {
    'GET /api/notes/:id': ({ params, user }) => ({ body: { ...params, owner: user.email } }),
    'GET /api/notes/latest': () => ({ status: 201, body: { latest: true } }),
    'POST /api/notes': ({ body }) => ({ body }),
  },
  publicRoutes: {
    'GET /notes/:id/picture': ({ user }) => ({
      headers: { 'content-type': 'image/png' },
      body: Buffer.from(user ? 'known' : 'anybody'),
    }),
  },
};

let server: Awaited<ReturnType<typeof startTestCloud>>;
let user: TestUser;

beforeAll(async () => {
  server = await startTestCloud(family);
  user = await server.signUp('user@example.com');
});
afterAll(() => server.stop());

test('finds the route and the user', async () => {
  // The encoded slash doesn't split the path: it stays within one segment and becomes `/` only
  // when the parameter is decoded.
  expect(await user.get('/api/notes/a%2Fb')).toEqual({ status: 200, body: { id: 'a/b', owner: 'user@example.com' } });
  expect(await user.get('/api/notes/latest')).toEqual({ status: 201, body: { latest: true } });
  expect(await user.get('/api/notes')).toEqual({ status: 404, body: { error: 'not_found' } });
  const picture = await fetch(`${server.cloud.apiAddress}/notes/1/picture`);
  expect([picture.headers.get('content-type'), await picture.text()]).toEqual(['image/png', 'anybody']);
});

test('rejects requests without a valid sign-in, and unreadable bodies', async () => {
  const post = (headers: Record<string, string>, body: string) =>
    fetch(`${server.cloud.apiAddress}/api/notes`, { method: 'POST', headers, body }).then(async (answer) => [
      answer.status,
      await answer.json(),
    ]);
  // In this test cloud, the id of the user serves as the bearer token.
  const authorization = `Bearer ${user.id}`;
  expect(await post({}, '{}')).toEqual([401, { error: 'not_authenticated' }]);
  expect(await post({ authorization: 'Bearer forged' }, '{}')).toEqual([401, { error: 'not_authenticated' }]);
  expect(await post({ authorization }, '{')).toEqual([400, { error: 'request_not_json' }]);
  // 33 MiB of letters plus two quotes is valid JSON, so only its size, above the limit of 32 MiB,
  // can cause the refusal.
  expect(await post({ authorization }, `"${'x'.repeat(33 * 1024 * 1024)}"`)).toEqual([
    413,
    { error: 'request_too_large' },
  ]);
});

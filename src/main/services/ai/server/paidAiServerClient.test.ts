/*
 * Runs the HTTP client and the session provider against one test server, which plays both the
 * sign-in service and the API. Each request to the API is recorded in `sent` and then answered by
 * the handler in `api`, which a test can replace; token requests show up in `backEnd.calls` and
 * can be delayed through `backEnd.rule`. The session, the environment and these variables are
 * shared by all tests, so they are set again before each one.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { authSessionProvider as provider } from '../../../supabase/auth/authSessionProvider.ts';
import { startTestBackEnd, testSession } from '../../../supabase/auth/testBackEnd.ts';
import { getJobStatus, submitServerJob } from './aiServerRoutes.ts';
import { bindAssetUploadHooks, getConfigurationSummary, requestJson } from './paidAiServerClient.ts';

const USER = '11111111-1111-4111-8111-111111111111';

type Handler = (request: IncomingMessage, response: ServerResponse) => void;

let backEnd: Awaited<ReturnType<typeof startTestBackEnd>>;
/**
 * Looked up when a request arrives, so a test can replace it at any point before sending.
 */
let api: Handler;
const sent: { method?: string; url?: string; headers: IncomingMessage['headers']; body: string }[] = [];

function reply(status: number, body: string): Handler {
  return (_request, response) => void response.writeHead(status).end(body);
}

/**
 * Captures the account when it is called. A test that changes the account during a request must
 * therefore do so later, in the handler.
 */
const request = (options = {}) =>
  requestJson('/api/thing', { expectedAccountScope: provider.captureAccountScope(), ...options });

beforeAll(async () => {
  backEnd = await startTestBackEnd();
  backEnd.handle = async (incoming, response) => {
    let body = '';
    // The body is read and recorded before the handler runs, so `sent` has the request even if the
    // handler never answers.
    for await (const chunk of incoming) body += chunk;
    sent.push({ method: incoming.method, url: incoming.url, headers: incoming.headers, body });
    api(incoming, response);
  };
  vi.stubEnv('SUPABASE_URL', backEnd.url);
  vi.stubEnv('SUPABASE_ANON_KEY', 'public');
  vi.spyOn(console, 'error').mockImplementation(() => {}); // The session logs that this environment can't store secrets.
});
afterAll(() => backEnd.close());

beforeEach(() => {
  // The extra slashes must be removed from the address, otherwise the server would not see exactly
  // '/api/thing'.
  vi.stubEnv('PAID_AI_SERVER_BASE_URL', `${backEnd.url}//`);
  provider.beginSessionIncarnation(testSession(USER));
  // The arrays are emptied in place because the server's handler keeps using the same ones.
  sent.length = 0;
  backEnd.calls.length = 0;
  backEnd.rule = async () => null;
  api = reply(200, '{"done":true}');
});
afterEach(() => provider.clearCurrentSession());

it('sends JSON for the signed-in account and returns the parsed answer', async () => {
  // The caller's own header is passed on, but its `Accept` is replaced, since the client expects
  // JSON.
  const headers = { 'Idempotency-Key': 'job', Accept: 'text/html' };
  await expect(request({ method: 'POST', body: { a: 1 }, headers })).resolves.toEqual({ done: true });
  expect(sent).toMatchObject([
    {
      method: 'POST',
      url: '/api/thing',
      body: '{"a":1}',
      headers: {
        authorization: `Bearer ${provider.getCurrentSession()?.access_token}`,
        'content-type': 'application/json',
        'idempotency-key': 'job',
        accept: 'application/json',
      },
    },
  ]);
  // An answer without a body is not an error and gives null.
  api = reply(204, '');
  await expect(request()).resolves.toBeNull();
});

// The columns are the name of the case, the status, the body and the expected error. A code in the
// body is used as it is, under `error` or `code`; an empty body gets one from the status, so 404
// becomes 'http_404'. The plain text 'not_authenticated' is no JSON, so it counts as an unreadable
// response and does not start a refresh.
it.each<[string, number, string, object]>([
  [
    'an error with a code',
    409,
    '{"error":"taken","message":"Taken.","details":{"providerAttempted":false}}',
    { code: 'taken', message: 'Taken.', status: 409, providerAttempted: false },
  ],
  [
    'an error without a code',
    404,
    '',
    { code: 'http_404', message: 'Paid AI server request failed (404)', payload: null },
  ],
  [
    'a page instead of JSON',
    502,
    '<html>',
    {
      code: 'invalid_server_response',
      status: 502,
      message: 'Paid AI server returned an unreadable response (HTTP 502, /api/thing).',
    },
  ],
  ['a refused sign-in that is no JSON', 401, 'not_authenticated', { code: 'invalid_server_response', status: 401 }],
  ['another refusal of the sign-in', 401, '{"code":"account_locked"}', { code: 'account_locked', status: 401 }],
])('reports %s without repeating the request', async (_case, status, body, error) => {
  api = reply(status, body);
  await expect(request()).rejects.toMatchObject(error);
  // Also holds for the two cases with status 401: the status alone does not cause a second
  // attempt.
  expect(sent).toHaveLength(1);
});

describe('a token that the server rejects', () => {
  // Runs after the outer `beforeEach`, so the session already exists. Only the token it has now is
  // refused; a request with a refreshed token succeeds.
  beforeEach(() => {
    const refused = `Bearer ${provider.getCurrentSession()?.access_token}`;
    api = (incoming, response) => {
      const isRefused = incoming.headers.authorization === refused;
      reply(isRefused ? 401 : 200, isRefused ? '{"error":"not_authenticated"}' : '{"done":true}')(incoming, response);
    };
  });

  it('is refreshed once, although it has not expired', async () => {
    await expect(request()).resolves.toEqual({ done: true });
    expect(backEnd.calls).toEqual(['token first']);
    // The first request was refused, the second one carried the new token.
    expect(sent).toHaveLength(2);
  });

  it('is not refreshed for background reports', async () => {
    await expect(request({ refreshOnAuthFailure: false })).rejects.toMatchObject({
      code: 'not_authenticated',
      status: 401,
    });
    expect(backEnd.calls).toEqual([]);
  });
});

describe('an account change', () => {
  // `move` runs in the handler, after the request was sent with a valid account and before the
  // answer goes out. The server replies with 200 each time, so the error can only come from
  // checking the account again afterwards.
  it.each<[string, () => void, object]>([
    ['signs out', () => provider.clearCurrentSession(), { code: 'auth_account_changed', status: 409 }],
    ['must sign in again', () => provider.markReauthRequired(), { code: 'auth_session_expired', status: 401 }],
    ['can not be verified', () => provider.markSessionUnavailable(), { code: 'auth_session_unavailable', status: 503 }],
  ])('rejects the answer when the account %s during the request', async (_case, move, error) => {
    api = (incoming, response) => {
      move();
      reply(200, '{"done":true}')(incoming, response);
    };
    await expect(request()).rejects.toMatchObject(error);
  });

  it('rejects requests without an account scope', async () => {
    vi.stubEnv('PAID_AI_SERVER_BASE_URL', '');
    // The generation is a string, which the cast hides from the type checker. The address is empty
    // too, so the expected code shows that the scope is checked before the address.
    const scope = { userId: USER, generation: '1' as unknown as number };
    await expect(requestJson('/api/thing', { expectedAccountScope: scope })).rejects.toMatchObject({
      code: 'missing_auth_account_scope',
      status: 409,
    });
  });
});

describe('the timeout', () => {
  it('aborts a request that gets no answer', async () => {
    // Never answers, so only the timeout of 30 ms can end the request. The `status` of the error
    // is then the word 'timeout', not a number.
    api = () => {};
    await expect(request({ timeoutMs: 30 })).rejects.toMatchObject({
      code: 'paid_ai_server_timeout',
      status: 'timeout',
      timeoutMs: 30,
      path: '/api/thing',
    });
  });

  it('prevents sending when refreshing the session took too long', async () => {
    // The session must now be refreshed before anything can be sent, and the gate below holds that
    // refresh back for longer than the timeout.
    provider.markSessionUnavailable();
    const gate = Promise.withResolvers<void>();
    backEnd.rule = async () => {
      await gate.promise;
      return null;
    };
    const options = { expectedAccountScope: provider.captureAccountScope(), timeoutMs: 30 };
    await expect(requestJson('/api/late', options)).rejects.toMatchObject({ code: 'paid_ai_server_timeout' });
    gate.resolve();
    // The refresh goes on after the request has failed. Waiting for it, and then for one more turn
    // of the event loop, gives a late request the chance to be sent, so the empty list below means
    // something.
    await vi.waitFor(() => expect(provider.isCurrentSessionUsable()).toBe(true));
    await new Promise(setImmediate);
    // The canceled request of the test before this one may still arrive.
    expect(sent.filter(({ url }) => url === '/api/late')).toEqual([]);
  });
});

it('waits for the uploads that the body refers to', async () => {
  const steps: string[] = [];
  bindAssetUploadHooks({
    // The hook gets the path, the body and the user id. Its step must come before 'sent', because
    // the server may only see the body once its assets are uploaded.
    awaitUploadsIn: async (path, body, userId) => void steps.push(`${path} ${JSON.stringify(body)} ${userId}`),
    measureAssetUploadPhase: (_key, operation) => operation(),
  });
  api = (incoming, response) => {
    steps.push('sent');
    reply(200, '')(incoming, response);
  };
  await request({ method: 'POST', body: { asset: 'a' } });
  expect(steps).toEqual([`/api/thing {"asset":"a"} ${USER}`, 'sent']);
  // The hooks belong to the module and `beforeEach` does not reset them, so later tests need
  // these, which wait for nothing.
  bindAssetUploadHooks({ awaitUploadsIn: () => null, measureAssetUploadPhase: (_key, operation) => operation() });
});

it('uses the first valid address in the environment', async () => {
  // Has no scheme, so it is not accepted as an address, and the next variable can be used once it
  // is set.
  vi.stubEnv('PAID_AI_SERVER_BASE_URL', 'api.example');
  await expect(request()).rejects.toMatchObject({ code: 'paid_ai_server_not_configured' });
  // Spaces and the slash at the end are removed, but the capital letters of the scheme stay.
  vi.stubEnv('PUBLIC_API_BASE_URL', ' HTTPS://api.example/ ');
  expect(getConfigurationSummary()).toEqual({
    configured: true,
    envName: 'PUBLIC_API_BASE_URL',
    baseUrl: 'HTTPS://api.example',
  });
});

it('sends an AI job with its job id as idempotency key', async () => {
  const expectedAccountScope = provider.captureAccountScope();
  // The id is trimmed for both the header and the body.
  await submitServerJob('upscaler', { jobId: ' job ', expectedAccountScope });
  // The slash is encoded, so the id stays a single part of the path.
  await getJobStatus('a/b', { expectedAccountScope });
  expect(sent).toMatchObject([
    { headers: { 'idempotency-key': 'job' }, body: '{"jobId":"job"}' },
    { url: expect.stringMatching(/\/api\/ai\/jobs\/a%2Fb$/) },
  ]);
  // A blank id is refused before a request is made. `getJobStatus` is async, so the error arrives
  // as a rejection.
  await expect(getJobStatus(' ', { expectedAccountScope })).rejects.toMatchObject({ code: 'missing_job_id' });
});

import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { Fault } from '../contract.ts';
import { createFaults } from './faults.ts';
import { observeRequests } from './observeRequests.ts';
import { readBody } from './request.ts';
import { createRequestLog } from './requestLog.ts';

const log = createRequestLog(() => 1_000);
const faults = createFaults();
const handled: string[] = [];
const server = createServer(
  observeRequests({ log, faults }, async (request, response) => {
    // Simulates a handler that waits for something else first. The body must not get lost meanwhile.
    await new Promise((later) => setTimeout(later, 5));
    const body = String(await readBody(request, 1_000));
    handled.push(body);
    if (body === '"fail"') throw new Error('A fault of the handler.');
    response.end(body);
  }),
);
let address: string;

beforeAll(async () => {
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterEach(() => {
  faults.clear();
  handled.length = 0;
});
afterAll(() => void server.close());

async function post(path: string, body: unknown): Promise<string> {
  const headers = { 'content-type': 'application/json', 'X-Number': '7' };
  const answer = await fetch(address + path, { method: 'POST', headers, body: JSON.stringify(body) }).catch(() => null);
  return answer ? `${answer.status} ${await answer.text()}` : 'broken';
}

test('logs requests with their body and status', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await post('/log/one?page=2', { picture: 'é' });
  expect(await post('/log/two', 'fail')).toBe('500 {"error":"internal_error"}');
  expect(log.list({ path: '/log/' })).toMatchObject([
    { method: 'POST', path: '/log/one?page=2', headers: { 'x-number': '7' }, body: { picture: 'é' }, status: 200 },
    { path: '/log/two', body: 'fail', status: 500, time: 1_000 },
  ]);
  expect(log.list({ method: 'GET' })).toEqual([]);
});

test.for<[Fault['effect'], Partial<Fault>, string, boolean]>([
  ['refuse', {}, 'broken', false],
  ['drop-answer', {}, 'broken', true],
  ['status', { status: 503, body: { error: 'busy' } }, '503 {"error":"busy"}', false],
  ['delay', { ms: 30 }, '200 1', true],
])('applies the fault "%s" to the given number of requests', async ([effect, details, answer, reaches]) => {
  faults.add({ path: '/fault', method: 'POST', times: 1, effect, ...details });
  const started = performance.now();
  expect(await post('/other', 0)).toBe('200 0');
  expect(await post('/fault/here', 1)).toBe(answer);
  expect(performance.now() - started).toBeGreaterThan(details.ms ?? 0);
  expect(handled.includes('1')).toBe(reaches);
  expect(log.list().at(-1)).toMatchObject({ body: 1, status: answer === 'broken' ? null : Number(answer.slice(0, 3)) });
  expect(await post('/fault/here', 2)).toBe('200 2');
});

test('allows requests from pages on this computer only', async () => {
  const allowed = async (origin: string) => {
    const headers = { origin, 'access-control-request-method': 'POST', 'access-control-request-headers': 'apikey' };
    const answer = await fetch(address, { method: 'OPTIONS', headers });
    return [answer.headers.get('access-control-allow-origin'), answer.headers.get('access-control-allow-headers')];
  };
  expect(await allowed('http://app.localhost')).toEqual(['http://app.localhost', 'apikey']);
  expect(await allowed('https://localhost.example')).toEqual([null, null]);
});

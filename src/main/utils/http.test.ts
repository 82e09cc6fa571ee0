import { writeFileSync } from 'node:fs';
import { createServer as createHttpServer, type IncomingMessage } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { makeTestFolder } from '../../desktop/testFolders.ts';
import { createConnectionPool, httpFetch } from './http.ts';

/** A self-signed certificate for "assets.account.objects.example" only. */
const KEY = `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgw8p6tM0eyuWHy6Q9
qWgwdD97G9NwLXMgVPBugtt2dGehRANCAATRb66cMW0qpambXznHESXy0/Ynuaoa
TSb0GE/ebegeo1Kw1QIn+qaMnKDN4iXDWX+Y3W3nvVQygs8LTHvzQ/xp
-----END PRIVATE KEY-----`;
const CERTIFICATE = `-----BEGIN CERTIFICATE-----
MIIBgjCCASigAwIBAgIBATAKBggqhkjOPQQDAjAaMRgwFgYDVQQDDA9vYmplY3Rz
LmV4YW1wbGUwIBcNMjAwMTAxMDAwMDAwWhgPMjEyMDAxMDEwMDAwMDBaMBoxGDAW
BgNVBAMMD29iamVjdHMuZXhhbXBsZTBZMBMGByqGSM49AgEGCCqGSM49AwEHA0IA
BNFvrpwxbSqlqZtfOccRJfLT9ie5qhpNJvQYT95t6B6jUrDVAif6poycoM3iJcNZ
f5jdbee9VDKCzwtMe/ND/GmjXTBbMCkGA1UdEQQiMCCCHmFzc2V0cy5hY2NvdW50
Lm9iamVjdHMuZXhhbXBsZTAPBgNVHRMBAf8EBTADAQH/MB0GA1UdDgQWBBRS+unI
cX78vzWBfq2d6XpCzeOjMjAKBggqhkjOPQQDAgNIADBFAiEAvFY3hk7HUeQmhjqr
uhWgQs+xX+AbPoWQ4XQqZ7Nwxr8CIAskjjHVDP3VaLf4o68tMrjzaK2iC+6qBaEx
M8lArl5j
-----END CERTIFICATE-----`;

const seen: { host?: string; length?: string; body: string }[] = [];
const objects = createServer({ key: KEY, cert: CERTIFICATE }, (request, response) => {
  void readBody(request).then((body) => {
    seen.push({ host: request.headers.host, length: request.headers['content-length'], body });
    response.end('stored');
  });
});

beforeAll(() => new Promise<void>((listening) => objects.listen(0, '127.0.0.1', listening)));
afterAll(() => void objects.close());
afterEach(() => void vi.unstubAllEnvs());

async function readBody(request: IncomingMessage): Promise<string> {
  let body = '';
  for await (const chunk of request) body += chunk;
  return body;
}

function mapObjects() {
  const authority = join(makeTestFolder('http'), 'authority.pem');
  writeFileSync(authority, CERTIFICATE);
  vi.stubEnv('TARVEXBRD_HOST_AUTHORITY', authority);
  vi.stubEnv(
    'TARVEXBRD_HOST_MAP',
    `other=127.0.0.1:1, *.objects.example=127.0.0.1:${(objects.address() as AddressInfo).port}`,
  );
}

test('a mapped host keeps its name, its certificate check and the length of a streamed body', async () => {
  mapObjects();
  const body = new Blob(['picture']).stream();
  const answer = await httpFetch('https://assets.account.objects.example/key?signature=1', {
    method: 'PUT',
    headers: { 'content-length': '7' },
    body,
  });
  expect(await answer.text()).toBe('stored');
  expect(seen).toEqual([{ host: 'assets.account.objects.example', length: '7', body: 'picture' }]);

  await expect(httpFetch('https://vr.account.objects.example/key')).rejects.toMatchObject({
    cause: { code: 'ERR_TLS_CERT_ALTNAME_INVALID' },
  });
});

test('the extra certificate authority is trusted for mapped hosts only', async () => {
  mapObjects();
  const { port } = objects.address() as AddressInfo;
  await expect(httpFetch(`https://localhost:${port}/`)).rejects.toMatchObject({
    cause: { code: 'DEPTH_ZERO_SELF_SIGNED_CERT' },
  });
});

test('a pool does not exceed its number of connections', async () => {
  let open = 0;
  const server = createHttpServer((_request, response) => void setTimeout(() => response.end(), 20));
  server.on('connection', () => {
    open += 1;
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const pool = createConnectionPool({ connections: 2, keepAliveMs: 60_000 });
  await Promise.all(Array.from({ length: 8 }, async () => (await httpFetch(address, { pool })).text()));
  expect(open).toBe(2);
  await pool.close();
  server.close();
});

test('uses no connection from before the computer was asleep', async () => {
  let opened = 0;
  const server = createHttpServer((_request, response) => void response.end());
  server.on('connection', () => {
    opened += 1;
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const pool = createConnectionPool({ connections: 1, keepAliveMs: 60_000 });
  const request = async () => (await httpFetch(address, { pool })).text();
  await request();
  await request();
  expect(opened).toBe(1);
  const wokeAt = Date.now() + 3_600_000;
  vi.spyOn(Date, 'now').mockReturnValue(wokeAt);
  onTestFinished(() => void vi.restoreAllMocks());
  await request();
  expect(opened).toBe(2);
  await pool.close();
  server.close();
});

test('sends long texts unchanged, although they are split', async () => {
  const server = createHttpServer(async (request, response) => {
    response.end(`${request.headers['content-type']} ${await text(request)}`);
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const body = '거실'.repeat(50_000);
  const answer = await httpFetch(address, { method: 'POST', headers: { 'content-type': 'application/json' }, body });
  expect((await answer.text()) === `application/json ${body}`).toBe(true);
  server.close();
});

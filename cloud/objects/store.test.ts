import { createHash, randomBytes } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer, request as requestHttps } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Database } from '../contract.ts';
import { openDatabase } from '../hosted/database/openDatabase.ts';
import { openObjectStore } from './index.ts';

let folder: string;
let database: Database & { close(): Promise<void> };
let store: Awaited<ReturnType<typeof openObjectStore>>;
let port: number;
let time = Date.UTC(2030, 0, 1);
const server = createServer((request, response) => {
  store.handleRequest(request, response).catch(() => response.destroy());
});

const open = (used: Database = database) =>
  openObjectStore({
    folder: join(folder, 'objects'),
    database: used,
    secretKey: () => Buffer.alloc(32, 7),
    now: () => time,
  });

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'objects-'));
  database = await openDatabase(join(folder, 'postgres'));
  store = await open();
  server.setSecureContext(store.tls);
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  port = (server.address() as AddressInfo).port;
});
afterAll(async () => {
  server.close();
  await database.close();
  await rm(folder, { recursive: true });
});

/** Sends a request like the program: maps the host to the local address and trusts only the store's authority. */
async function send(
  url: string,
  options: { method?: string; headers?: Record<string, string>; body?: Uint8Array } = {},
) {
  const { host, pathname, search } = new URL(url);
  const answer = await new Promise<import('node:http').IncomingMessage>((answered, failed) => {
    const request = requestHttps({
      host: '127.0.0.1',
      port,
      servername: host,
      path: pathname + search,
      method: options.method ?? 'GET',
      headers: { ...options.headers, host },
      ca: readFileSync(store.environment(port).TARVEXBRD_HOST_AUTHORITY),
      agent: false,
    });
    request.on('response', answered).on('error', failed).end(options.body);
  });
  return { status: answer.statusCode, headers: answer.headers, body: await buffer(answer) };
}

const sha256 = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');
const files = () =>
  readdirSync(join(folder, 'objects/contents')).length + readdirSync(join(folder, 'objects/staging')).length;

test('accepts a signed upload once, exactly as announced, and returns it', async () => {
  const picture = randomBytes(300_000);
  const announced = { contentType: 'image/png', size: picture.length, sha256: sha256(picture) };
  const put = store.objects.presignPut('tarvexboard-assets', 'users/u/assets/a.png', announced);
  const upload = (body: Uint8Array, headers = put.headers) => send(put.url, { method: 'PUT', headers, body });

  const other = randomBytes(picture.length);
  expect((await upload(other)).status).toBe(400);
  expect((await upload(picture, { ...put.headers, 'content-type': 'text/html' })).status).toBe(403);
  expect(await store.objects.head('tarvexboard-assets', 'users/u/assets/a.png')).toBeNull();
  expect(files()).toBe(0);

  expect((await upload(picture)).status).toBe(200);
  expect((await upload(picture)).status).toBe(412);

  const url = store.objects.presignGet('tarvexboard-assets', 'users/u/assets/a.png');
  expect(new URL(url).port).toBe('');
  const whole = await send(url);
  expect(whole.headers).toMatchObject({ 'content-type': 'image/png', 'content-length': '300000' });
  expect(whole.body.equals(picture)).toBe(true);
  const end = await send(url, { headers: { range: 'bytes=-10' } });
  expect([end.status, end.headers['content-range']]).toEqual([206, 'bytes 299990-299999/300000']);
  expect(end.body.equals(picture.subarray(-10))).toBe(true);
  expect((await send(url, { headers: { range: 'bytes=300000-' } })).status).toBe(416);
  time += 61_000;
  expect((await send(url)).status).toBe(403);
});

test('deletes everything of an interrupted upload', async () => {
  const put = store.objects.presignPut('tarvexboard-assets', 'broken', { contentType: 'image/png', size: 1_000 });
  const { host, pathname, search } = new URL(put.url);
  const before = files();
  const request = requestHttps({
    host: '127.0.0.1',
    port,
    path: pathname + search,
    method: 'PUT',
    rejectUnauthorized: false,
    headers: { ...put.headers, host },
  });
  request.on('error', () => {}).write(Buffer.alloc(500));
  await expect.poll(files).toBe(before + 1);
  request.destroy();
  await expect.poll(files).toBe(before);
  expect(await store.objects.head('tarvexboard-assets', 'broken')).toBeNull();
});

test('replaces a part that is uploaded again, and joins parts to one object', async () => {
  const pieces = [randomBytes(5_000), randomBytes(100)];
  for (const [index, piece] of pieces.entries()) {
    const md5 = createHash('md5').update(piece).digest('base64');
    const put = store.objects.presignPart('tarvexboard-assets', `parts/${index}`, { size: piece.length, md5 });
    expect(Object.keys(put.headers).sort()).toEqual(['content-length', 'content-md5']);
    expect((await send(put.url, { method: 'PUT', headers: put.headers, body: randomBytes(piece.length) })).status).toBe(
      400,
    );
    for (const _again of [1, 2]) {
      expect((await send(put.url, { method: 'PUT', headers: put.headers, body: piece })).status).toBe(200);
    }
  }
  async function* joined() {
    for (const index of pieces.keys()) yield* store.objects.stream('tarvexboard-assets', `parts/${index}`);
  }
  const stored = await store.objects.write('tarvexboard-assets', 'whole', joined(), 'application/pdf');
  expect(stored).toMatchObject({ size: 5_100, sha256: sha256(Buffer.concat(pieces)) });
});

test("serves public objects without a signature, but doesn't let clients write them", async () => {
  await store.objects.write('tarvexboard-public', 'models/a b.json', Buffer.from('{}'), 'application/json');
  const url = store.objects.publicAddress('models/a b.json');
  expect((await send(url)).body.toString()).toBe('{}');
  expect((await send(url, { method: 'PUT', headers: { 'content-length': '1' }, body: Buffer.from('x') })).status).toBe(
    403,
  );
});

test('keeps a copy after its source was deleted, and deletes unused files at the next start', async () => {
  await store.objects.write('tarvexboard-vr', 'one', Buffer.from('kept'), 'text/plain');
  await store.objects.copy('tarvexboard-vr', 'one', 'two');
  await store.objects.write('tarvexboard-vr', 'three', Buffer.from('removed'), 'text/plain');
  await store.objects.remove('tarvexboard-vr', 'one');
  await store.objects.remove('tarvexboard-vr', 'three');
  const before = files();
  store = await open();
  expect(files()).toBe(before - 1);
  expect(Buffer.from((await store.objects.read('tarvexboard-vr', 'two')) ?? []).toString()).toBe('kept');
});

test('keeps the files of both databases if a cloud is started with another one', async () => {
  const other = await openDatabase(join(folder, 'other-postgres'));
  await store.objects.write('tarvexboard-assets', 'first', Buffer.from('of the first database'), 'text/plain');
  const otherStore = await open(other);
  await otherStore.objects.write('tarvexboard-assets', 'second', Buffer.from('of the second database'), 'text/plain');

  store = await open();
  const first = await store.objects.read('tarvexboard-assets', 'first');
  expect(Buffer.from(first ?? []).toString()).toBe('of the first database');
  const second = await (await open(other)).objects.read('tarvexboard-assets', 'second');
  expect(Buffer.from(second ?? []).toString()).toBe('of the second database');
  await other.close();
});

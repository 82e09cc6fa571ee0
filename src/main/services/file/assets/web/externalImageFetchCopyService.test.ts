import { createServer, type ServerResponse } from 'node:http';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { plainPicture } from '../images/testPictures.ts';
import { type ExternalImageOptions, fetchExternalImageBuffer } from './externalImageFetchCopyService.ts';
import { requestFrom } from './testWeb.ts';

const PUBLIC = '93.184.215.14';
const MAX_BYTES = 2000;

let png: Buffer;
const seen: string[] = [];

const send = (response: ServerResponse, type: string, body: Buffer, headers = {}) =>
  response.writeHead(200, { 'content-type': type, ...headers }).end(body);
const redirect = (response: ServerResponse, location?: string) =>
  response.writeHead(302, location ? { location } : {}).end('elsewhere');

const pages: Record<string, (response: ServerResponse) => unknown> = {
  '/picture?size=1': (response) => send(response, 'IMAGE/PNG; charset=x', png),
  '/mislabelled': (response) => send(response, 'image/jpeg', png),
  '/drawing': (response) => send(response, 'image/svg+xml', Buffer.from('<svg>')),
  '/text': (response) => send(response, 'image/png', Buffer.from('<html>')),
  '/nothing': (response) => send(response, 'image/png', Buffer.alloc(0)),
  '/declared-too-large': (response) => send(response, 'image/png', png, { 'content-length': MAX_BYTES + 1 }),
  '/endless': (response) => {
    response.writeHead(200, { 'content-type': 'image/png' });
    const more = setInterval(() => response.write(Buffer.alloc(500)), 1);
    response.once('close', () => clearInterval(more));
  },
  '/silent': () => {},
  '/slow': (response) => {
    response.writeHead(200, { 'content-type': 'image/png' });
    const more = setInterval(() => response.write('.'), 20);
    response.once('close', () => clearInterval(more));
  },
  '/missing': (response) => response.writeHead(404).end(),
  '/1': (response) => redirect(response, '/2'),
  '/2': (response) => redirect(response, '//second.example/3'),
  '/3': (response) => redirect(response, '/picture?size=1'),
  '/0': (response) => redirect(response, '/1'),
  '/plain': (response) => redirect(response, 'http://first.example/picture'),
  '/inside': (response) => redirect(response, 'https://inside.example/picture'),
  '/nowhere': (response) => redirect(response),
};

const server = createServer((request, response) => {
  seen.push(`${request.headers.host} ${request.url}`);
  pages[request.url ?? '']?.(response);
});

beforeAll(async () => {
  png = await plainPicture().png().toBuffer();
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
});

const HOSTS: Record<string, string[]> = {
  'first.example': [PUBLIC],
  'second.example': ['2606:4700::1111'],
  'inside.example': [PUBLIC, '10.0.0.7'],
  'empty.example': [],
};

const fetchImage = (url: string, options: ExternalImageOptions = {}) =>
  fetchExternalImageBuffer(
    { url },
    {
      lookup: async (host) =>
        (HOSTS[host] ?? [host]).map((address) => ({ address, family: address.includes(':') ? 6 : 4 })),
      request: requestFrom(server),
      maxBytes: MAX_BYTES,
      ...options,
    },
  );

it('follows redirects to the image, and checks the host of each one', async () => {
  expect(await fetchImage(' https://user:secret@first.example/1#top ')).toEqual({
    buffer: png,
    mimeType: 'image/png',
    sizeBytes: png.length,
    finalUrl: 'https://second.example/picture?size=1',
  });
  expect(seen).toEqual([
    ...['first.example /1', 'first.example /2', 'second.example /3', 'second.example /picture?size=1'],
  ]);
});

it.each([
  ['https://first.example/0', 'external_image_redirect_limit'],
  ['https://first.example/plain', 'external_image_https_required'],
  ['https://first.example/inside', 'external_image_private_ip_blocked'],
  ['https://first.example/nowhere', 'external_image_http_error'],
  ['https://first.example/missing', 'external_image_http_error'],
  ['https://first.example/mislabelled', 'external_image_type_mismatch'],
  ['https://first.example/drawing', 'external_image_type_blocked'],
  ['https://first.example/text', 'external_image_magic_blocked'],
  ['https://first.example/nothing', 'external_image_magic_blocked'],
  ['https://first.example/declared-too-large', 'external_image_too_large'],
  ['https://first.example/endless', 'external_image_too_large'],
  ['https://first.example/silent', 'external_image_connect_timeout', { connectTimeoutMs: 60 }],
  ['https://first.example/slow', 'external_image_timeout', { totalTimeoutMs: 300 }],
  ['https://inside.example/picture', 'external_image_private_ip_blocked'],
  ['https://empty.example/picture', 'external_image_dns_empty'],
  ['https://127.0.0.1/a.png', 'external_image_private_ip_blocked'],
  ['https://[::1]/a.png', 'external_image_private_ip_blocked'],
  ['https://2130706433/a.png', 'external_image_private_ip_blocked'],
  ['http://first.example/picture', 'external_image_https_required'],
  ['file:///etc/passwd', 'external_image_https_required'],
  ['no address', 'invalid_external_image_url'],
] as [string, string, ExternalImageOptions?][])('refuses %s: %s', async (url, code, options = {}) => {
  await expect(fetchImage(url, options)).rejects.toMatchObject({
    code,
    message: expect.stringMatching(/^[A-Z].*\.$/),
  });
});

it('detects an answer from another address', async () => {
  await expect(
    fetchImage('https://first.example/picture?size=1', { request: requestFrom(server, '10.0.0.7') }),
  ).rejects.toThrow('External image connection address changed after validation.');
});

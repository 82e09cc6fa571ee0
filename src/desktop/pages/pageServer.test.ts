import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer, type IncomingMessage, request, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type PageServer, startPageServer } from './pageServer.ts';
import { createRequestGuard } from './requestGuard.ts';

const guard = createRequestGuard('secret');
/**
 * The unrelated cookie in front makes the guard find its own among several.
 */
const COOKIE = `other=1; ${guard.cookie.name}=secret`;
const OWN = { Host: 'app.localhost', Cookie: COOKIE };

let folder: string;
let server: PageServer;
let development: Server;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'pages-'));
  await mkdir(join(folder, 'pages/assets'), { recursive: true });
  await writeFile(join(folder, 'pages/index.html'), 'home');
  // The eight characters after the first hyphen, "D4f_x-9Q", match the pattern for hashed names
  // even though they contain a hyphen and an underscore.
  await writeFile(join(folder, 'pages/assets/app-D4f_x-9Q.js'), '0123456789');
  // This file lies next to the served folder, so it can only be reached by a path that leads out
  // of it.
  await writeFile(join(folder, 'outside.txt'), 'private');
  server = await start({});
  development = createServer((asked, answer) => {
    answer.statusCode = asked.url === '/missing.html' ? 404 : 200;
    // Echoing the host and path lets a test see what was forwarded.
    answer.end(`${asked.headers.host} ${asked.url}`);
  });
  development.on('upgrade', (_asked, socket) => {
    socket.end('HTTP/1.1 101 Switching Protocols\r\nConnection: Upgrade\r\nUpgrade: hot\r\n\r\nchanged');
  });
  await new Promise<void>((resolve) => development.listen(0, '127.0.0.1', resolve));
});

afterAll(async () => {
  server.close();
  development.close();
  await rm(folder, { recursive: true });
});

/**
 * Options come last and replace the defaults. All servers share one guard, so the same cookie
 * works on each.
 */
function start(options: { developmentServer?: string; firstPage?: string }) {
  return startPageServer({
    pagesFolder: join(folder, 'pages'),
    developmentServer: null,
    guard,
    headers: { 'Content-Security-Policy': "default-src 'self'" },
    answerOther: async () => false,
    bridge: {
      connect: (_asked, socket) => socket.destroy(),
      answerBlockingCall: (_asked, answer) => answer.end('bridge'),
    },
    ...options,
  });
}

/**
 * The default port is read at each call, after `beforeAll` has set `server`. Headers passed here
 * replace `OWN` entirely, so a test that needs the cookie must spread it.
 */
function ask(path: string, headers: Record<string, string> = OWN, { port } = server): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const asked = request({ port, path, headers }, resolve);
    // A 101 answer raises "upgrade" instead of "response", so without this listener the promise
    // would not resolve.
    asked.on('upgrade', resolve);
    asked.on('error', reject);
    asked.end();
  });
}

// "Secret" has the same length as the real value, so its row tests the comparison of the content.
// In the last row, host and origin are both valid names, but they differ from each other.
test.each([
  ['this run’s browser', OWN, 200],
  ['a page of a partition', { ...OWN, Host: 'prompt.app.localhost', Origin: 'http://prompt.app.localhost' }, 200],
  ['a program without the secret', { Host: 'app.localhost' }, 403],
  ['a program with another secret', { ...OWN, Cookie: `${guard.cookie.name}=Secret` }, 403],
  ['a site that another name leads here', { ...OWN, Host: 'evil.example' }, 403],
  ['a page of another site', { ...OWN, Origin: 'https://evil.example' }, 403],
  ['a partition that asks for the program’s own pages', { ...OWN, Origin: 'http://prompt.app.localhost' }, 403],
])('answers %s with %o: %i', async (_who, headers, status) => {
  expect((await ask('/', headers)).statusCode).toBe(status);
});

test('serves only the first page to a browser without the access cookie', async () => {
  const opened = await start({ firstPage: '/index.html?first' });
  // The exemption compares the whole address, so a missing or longer query needs the cookie again.
  const statuses = ['/index.html?first', '/index.html', '/index.html?first&more'].map(
    async (path) => (await ask(path, { Host: 'app.localhost' }, opened)).statusCode,
  );
  expect(await Promise.all(statuses)).toEqual([200, 403, 403]);
  opened.close();
});

// Encoded separators count too: "/assets/..%2f..%2foutside.txt" decodes to a path two levels above
// "assets", outside "pages". "%00" decodes to a NUL character, and "%zz" can't be decoded.
test.each([
  ['/../outside.txt'],
  ['/%2e%2e/outside.txt'],
  ['/assets/..%2f..%2foutside.txt'],
  ['/index.html%00'],
  ['/%zz'],
  ['/missing.js'],
])('has no page at %s', async (path) => {
  // `request` sends the path as written, whereas a URL parser would resolve the dots before the
  // server saw them.
  expect((await ask(path)).statusCode).toBe(404);
});

test('isolates pages and caches files with a hash in their name forever', async () => {
  const home = await ask('/?mode=library');
  expect(await text(home)).toBe('home');
  expect(home.headers).toMatchObject({
    'content-type': 'text/html; charset=utf-8',
    'cross-origin-opener-policy': 'same-origin',
    'content-security-policy': "default-src 'self'",
    'cache-control': 'no-cache',
  });
  // Both ends of a byte range are inclusive, so 2-4 of "0123456789" is "234".
  const script = await ask('/assets/app-D4f_x-9Q.js', { ...OWN, Range: 'bytes=2-4' });
  expect(script.headers).toMatchObject({ 'content-type': 'text/javascript; charset=utf-8' });
  expect(script.headers['cache-control']).toContain('immutable');
  expect(await text(script)).toBe('234');
});

test('forwards requests and the WebSocket to a development server', async () => {
  const { port } = development.address() as AddressInfo;
  const replaced = await start({ developmentServer: `http://127.0.0.1:${port}` });
  // The echoed host is the development server's own, not "app.localhost", which shows that the
  // header was replaced.
  expect(await text(await ask('/src/app.tsx?v=1', OWN, replaced))).toBe(`127.0.0.1:${port} /src/app.tsx?v=1`);
  // The browser only treats a missing page as an error if the response has no body.
  const missing = await ask('/missing.html', { ...OWN, 'Sec-Fetch-Dest': 'document' }, replaced);
  expect([missing.statusCode, await text(missing)]).toEqual([404, '']);
  const upgrade = await ask('/', { ...OWN, Connection: 'Upgrade', Upgrade: 'hot' }, replaced);
  expect(upgrade.statusCode).toBe(101);
  replaced.close();
});

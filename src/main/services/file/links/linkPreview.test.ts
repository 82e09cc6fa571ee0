import { createServer } from 'node:http';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { plainPicture } from '../assets/images/testPictures.ts';
import { requestFrom } from '../assets/web/testWeb.ts';
import { extractLinkMetadata } from './linkMetadata.ts';
import { extractYouTubeVideoId, fetchLinkPreview, publicLinkError } from './linkPreview.ts';

const PUBLIC = '93.184.215.14';
const HOSTS: Record<string, string[]> = { 'shop.example': [PUBLIC], 'inside.example': [PUBLIC, '10.0.0.7'] };
const html = (head: string) => `<!doctype html><HTML><head>${head}</HEAD ><body>${'x'.repeat(600 * 1024)}`;

type Page = { status?: number; type?: string; location?: string; body?: string | Buffer };
/** "원목 마루" in EUC-KR. */
const KOREAN_TITLE = Buffer.from('bff8b8f120b8b6b7e7', 'hex');
const koreanPage = (meta: string) =>
  Buffer.concat([Buffer.from(`<head>${meta}<title>`), KOREAN_TITLE, Buffer.from('</title></head>')]);
const PAGES: Record<string, Page> = {
  '/oak': { body: html('<title>Oak &amp; ash</title><meta property="og:image" content="/oak.jpg">') },
  '/korean-header': { type: 'text/html; charset=EUC-KR', body: koreanPage('') },
  '/korean-meta': {
    type: 'text/html',
    body: koreanPage('<meta http-equiv="Content-Type" content="text/html; charset=euc-kr">'),
  },
  '/moved': { status: 301, location: '/oak' },
  '/loop': { status: 302, location: '/loop' },
  '/plain': { status: 302, location: 'http://shop.example/oak' },
  '/inside': { status: 302, location: 'https://inside.example/' },
  '/text': { type: 'text/plain', body: 'Oak' },
  '/missing': { status: 404 },
  '/slow': { type: 'text/html', body: `<head>${'<meta'.repeat(100_000)}</head>` },
  '/endless': { body: `<head>${'<meta>'.repeat(100_000)}` },
};
const server = createServer((request, response) => {
  const { status = 200, type = 'text/html; charset=utf-8', location, body = '' } = PAGES[request.url ?? ''] ?? {};
  response.writeHead(status, { 'content-type': type, ...(location && { location }) }).end(body);
});

beforeAll(() => new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening)));
afterAll(() => {
  server.closeAllConnections();
  server.close();
});

async function preview(url: string) {
  const buffer = await plainPicture({ width: 1200, height: 900 }).jpeg().toBuffer();
  return fetchLinkPreview(
    { url },
    {
      lookup: async (host) => (HOSTS[host] ?? []).map((address) => ({ address, family: 4 })),
      request: requestFrom(server),
      fetchImage: async ({ url }) => ({ buffer, mimeType: 'image/jpeg', sizeBytes: buffer.length, finalUrl: url }),
    },
  );
}

it('shows a page with its own texts and a small image, also after redirects', async () => {
  expect(await preview('https://shop.example/moved')).toEqual({
    url: 'https://shop.example/oak',
    title: 'Oak & ash',
    description: '',
    siteName: '',
    imageDataUrl: expect.stringMatching(/^data:image\/webp;base64,/),
  });
});

it.each(['korean-header', 'korean-meta'])('reads a title in the encoding of the page (%s)', async (page) => {
  expect(await preview(`https://shop.example/${page}`)).toMatchObject({ title: '원목 마루' });
});

it.each([
  ['http://shop.example/oak', 'invalid_link_url'],
  ['https://me:secret@shop.example/', 'invalid_link_url'],
  ['https://shop.example:8443/', 'invalid_link_url'],
  ['https://shop.example/a b', 'invalid_link_url'],
  ['https://shop.example/plain', 'invalid_link_url'],
  ['https://127.0.0.1/', 'link_preview_unavailable'],
  ['https://printer.local/', 'link_preview_unavailable'],
  ['https://inside.example/', 'link_preview_unavailable'],
  ['https://shop.example/inside', 'link_preview_unavailable'],
  ['https://shop.example/loop', 'link_preview_unavailable'],
  ['https://shop.example/text', 'link_preview_unavailable'],
  ['https://shop.example/missing', 'link_preview_unavailable'],
  ['https://shop.example/endless', 'link_preview_unavailable'],
  ['https://unknown.example/', 'link_preview_unavailable'],
])('reads nothing from %s', async (url, code) => {
  expect(publicLinkError(await preview(url).catch((error: unknown) => error))).toBe(code);
});

it('uses the first and best texts of a page, without markup', () => {
  const page = `<meta name=description content='A "warm" floor'><META content="Oak&#x20;floor <b>wide</b>" property="OG:Title">
    <meta property="og:title" content="Second"><title>Third</title><meta name="twitter:image" content="http://shop.example/a.jpg">`;
  expect(extractLinkMetadata(page, 'https://shop.example/')).toEqual({
    title: 'Oak floor wide',
    description: 'A "warm" floor',
    siteName: '',
    imageUrl: null,
  });
  const long = extractLinkMetadata(`<title>${'a'.repeat(300)}&#xD800;</title>`, 'https://shop.example/');
  expect(long.title).toHaveLength(200);
});

/** Without protection, this takes minutes. */
it('quickly handles a page that was designed to be slow', async () => {
  const startedAt = performance.now();
  await preview('https://shop.example/slow');
  for (const part of ['<meta ', '<title ', '<title>', '<meta content="']) {
    extractLinkMetadata(part.repeat(500_000 / part.length), 'https://shop.example/');
  }
  expect(performance.now() - startedAt).toBeLessThan(20_000);
});

it.each([
  ['https://youtu.be/abcdefghijk', 'abcdefghijk'],
  ['https://www.youtube.com/watch?v=abcdefghijk', 'abcdefghijk'],
  ['https://m.youtube.com/shorts/abcdefghijk', 'abcdefghijk'],
  ['https://www.youtube.com/watch?v=abcdefghijk&list=x', null],
  ['https://www.youtube.com/watch?v=short', null],
  ['https://shop.example/watch?v=abcdefghijk', null],
])('finds the video of %s', (url, id) => {
  expect(extractYouTubeVideoId(new URL(url))).toBe(id);
});

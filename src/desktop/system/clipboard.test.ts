/*
 * Runs the clipboard against a real test browser. A local HTTP server lets the scheme server
 * answer first, so that pictures offered by `writeImage` can be fetched by the page, and answers
 * other requests with a small HTML page. The tests share one browser session and one system
 * clipboard, so each depends only on what it writes itself.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { AppWindow, Clipboard } from '../contract.ts';
import type { Session } from '../protocol.ts';
import { createClipboard } from './clipboard.ts';
import { createSchemes } from './schemes.ts';
import { launchTestBrowser } from './testBrowser.ts';

type Browser = Awaited<ReturnType<typeof launchTestBrowser>>;

let server: Server;
let browser: Browser;
let session: Session;
let clipboard: Clipboard;
/**
 * A cast object is enough here: `run` reads only `page.url`, for the origin that gets the
 * permissions, and `sessionOf` below ignores its argument.
 */
const window = { page: { url: 'http://app.localhost/index.html' } } as AppWindow;

beforeAll(async () => {
  const schemes = createSchemes({ origin: 'http://app.localhost' });
  server = createServer(async (request, response) => {
    if (await schemes.answer(request, response)) return;
    response.setHeader('Content-Security-Policy', "default-src 'self'");
    response.setHeader('Content-Type', 'text/html').end('<p>Page</p>');
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  browser = await launchTestBrowser({ pagesPort: (server.address() as AddressInfo).port });
  const { protocol } = browser;
  const { targetId } = await protocol.send('Target.createTarget', { url: 'about:blank' });
  const { sessionId } = await protocol.send('Target.attachToTarget', { targetId, flatten: true });
  session = protocol.session(sessionId);
  await session.send('Page.enable');
  // Listens before navigating, since the load event could otherwise fire unheard and leave
  // `loaded` pending.
  const loaded = new Promise((resolve) => session.on('Page.loadEventFired', resolve));
  await session.send('Page.navigate', { url: window.page.url });
  await loaded;
  clipboard = createClipboard({ browser: () => protocol, sessionOf: () => session, schemes });
});

afterAll(async () => {
  await browser.close();
  server.close();
});

it('writes a large image and reads back the same pixels', async () => {
  // As text, this image is longer than the largest message to a page.
  const picture = await sharp({ create: { width: 1200, height: 1000, channels: 3, background: '#123' } })
    .png({ compressionLevel: 0 })
    .toBuffer();
  // The raw pixels take 1200 × 1000 × 3 = 3.6 million bytes and base64 adds a third, so about 4.8
  // million characters exceed the limit of 4,194,304.
  expect(picture.toString('base64').length).toBeGreaterThan(4 * 1024 * 1024);
  await clipboard.writeImage(window, picture);
  const read = await clipboard.readImage(window);
  // Compares decoded pixels, because the browser may encode the PNG anew or add an alpha channel.
  const pixels = (png: Uint8Array) => sharp(png).removeAlpha().raw().toBuffer();
  expect((await pixels(read!)).equals(await pixels(picture))).toBe(true);
});

it('returns no image when the clipboard holds text, and runs simultaneous operations one by one', async () => {
  // Neither call waits for the other here; the read must queue behind the write and so find only
  // text.
  const [, picture] = await Promise.all([clipboard.writeText(window, '한글 🔑'), clipboard.readImage(window)]);
  expect(picture).toBeNull();
  const { result } = await session.send('Runtime.evaluate', {
    expression: 'navigator.clipboard.readText()',
    awaitPromise: true,
  });
  expect(result.value).toBe('한글 🔑');
});

it('refuses data that is not an image', async () => {
  await expect(clipboard.writeImage(window, Buffer.from('not a picture'))).rejects.toThrow();
});

/*
 * Sends real HTTP requests to a local server and checks how published files and custom schemes are
 * answered. The server replies 418 to whatever `schemes.answer` declines, which tells a declined
 * request from a 404 given by `schemes` itself. The folder, the server and `schemes` are shared by
 * all tests, so each handler is registered under a scheme name of its own.
 */
import { mkdtemp, rm, truncate, writeFile } from 'node:fs/promises';
import { createServer, get, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { createSchemes, type SchemeServer } from './schemes.ts';

let folder: string;
let server: Server;
let schemes: SchemeServer;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'schemes-'));
  // `schemes` is assigned only after the server listens, because its origin contains the port.
  // That works because the callback reads the variable when a request arrives.
  server = createServer(async (request, response) => {
    if (!(await schemes.answer(request, response))) response.writeHead(418).end();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  schemes = createSchemes({ origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}` });
});

afterAll(async () => {
  // `fetch` can keep connections open for reuse, and these would delay the end of the server.
  server.closeAllConnections();
  server.close();
  await rm(folder, { recursive: true });
});

/**
 * Writing a name again replaces the file's content, but the file is published anew each time.
 */
async function publish(name: string, content: string) {
  const path = join(folder, name);
  await writeFile(path, content);
  return schemes.publishFile(path);
}

describe('a published file', () => {
  // The file has 10 bytes, at positions 0 to 9. An end beyond the file is cut to 9, and `-3` means
  // the last three bytes, 7 to 9. A range that selects no byte gives 416 with the full size. Forms
  // that are not supported, such as two ranges or a capitalised unit, are ignored and give the
  // whole file. The 16-digit start is 2^53 + 1, which a number can't hold exactly.
  it.each([
    { range: undefined, status: 200, text: '0123456789', contentRange: null },
    { range: 'bytes=0-', status: 206, text: '0123456789', contentRange: 'bytes 0-9/10' },
    { range: ' bytes=2-4 ', status: 206, text: '234', contentRange: 'bytes 2-4/10' },
    { range: 'bytes=5-1000', status: 206, text: '56789', contentRange: 'bytes 5-9/10' },
    { range: 'bytes=-3', status: 206, text: '789', contentRange: 'bytes 7-9/10' },
    { range: 'bytes=-500', status: 206, text: '0123456789', contentRange: 'bytes 0-9/10' },
    { range: 'bytes=10-', status: 416, text: '', contentRange: 'bytes */10' },
    { range: 'bytes=-0', status: 416, text: '', contentRange: 'bytes */10' },
    { range: 'bytes=5-2', status: 416, text: '', contentRange: 'bytes */10' },
    { range: 'bytes=9007199254740993-', status: 416, text: '', contentRange: 'bytes */10' },
    { range: 'bytes=0-1,4-5', status: 200, text: '0123456789', contentRange: null },
    { range: 'Bytes=0-1', status: 200, text: '0123456789', contentRange: null },
    { range: 'bytes=-', status: 200, text: '0123456789', contentRange: null },
  ])('answers the range $range with $status', async ({ range, status, text, contentRange }) => {
    const answer = await fetch(await publish('clip.mp4', '0123456789'), range ? { headers: { Range: range } } : {});
    expect(answer.status).toBe(status);
    // A missing header reads as null, which the table expects for whole answers.
    expect(answer.headers.get('Content-Range')).toBe(contentRange);
    expect(answer.headers.get('Content-Type')).toBe('video/mp4');
    expect(await answer.text()).toBe(text);
  });

  it('keeps an unusual name, answers HEAD without a body and refuses other methods', async () => {
    // Unescaped, `#` would cut the address off, `?` would start a query and `%` would start an
    // escape.
    const address = await publish('100% 평면도 #1?.png', 'picture');
    const head = await fetch(address, { method: 'HEAD' });
    expect(head.headers.get('Content-Length')).toBe('7');
    expect(await head.text()).toBe('');
    expect(await (await fetch(address)).text()).toBe('picture');
    expect((await fetch(address, { method: 'POST' })).status).toBe(405);
    // An empty file has no last byte position, yet a plain request for it must succeed.
    expect((await fetch(await publish('empty.txt', ''))).status).toBe(200);
  });

  it('is no longer served once withdrawn, while other files still are', async () => {
    const [first, second] = [await publish('a.txt', 'a'), await publish('b.txt', 'b')];
    schemes.withdrawFile(first);
    expect((await fetch(first)).status).toBe(404);
    expect((await fetch(second)).status).toBe(200);
    // The file name is still right and the file still published, so the 404 comes from the 48
    // replaced digits alone.
    expect((await fetch(second.replace(/[0-9a-f]{48}/, '0'.repeat(48)))).status).toBe(404);
  });

  it('cannot act as a page of the program', async () => {
    const drawing = await fetch(await publish('drawing.svg', '<svg xmlns="http://www.w3.org/2000/svg"/>'));
    // An SVG opened by itself is a document that can run scripts. The sandbox denies it scripts
    // and the program's origin.
    expect(drawing.headers.get('Content-Security-Policy')).toBe('sandbox');
    const page = await fetch(await publish('page.html', '<script>parent.host</script>'));
    // The neutral type makes the browser treat the file as data, and `nosniff` keeps it from
    // guessing HTML from the content.
    expect(page.headers.get('Content-Type')).toBe('application/octet-stream');
    expect(page.headers.get('X-Content-Type-Options')).toBe('nosniff');
  });

  it('is streamed instead of being loaded into memory', async () => {
    const address = await publish('film.mov', '');
    // Extends the file to 1 GiB without writing that much. It was published while empty, so the
    // size has to be taken at the time of the request.
    await truncate(join(folder, 'film.mov'), 2 ** 30);
    const before = process.memoryUsage().rss;
    const received = await new Promise<number>((resolve) => {
      get(address, (response) => {
        let bytes = 0;
        response.on('data', (chunk: Buffer) => {
          bytes += chunk.length;
          // Half of the file is enough. Ending the response early also triggers `close`, which
          // delivers the count.
          if (bytes > 2 ** 29) response.destroy();
        });
        response.on('close', () => resolve(bytes));
      });
    });
    expect(received).toBeGreaterThan(2 ** 29);
    // Client and server share this process, so the measure covers both. More than 512 MiB passed
    // through while memory may grow by less than 256 MiB.
    expect(process.memoryUsage().rss - before).toBeLessThan(2 ** 28);
  });
});

describe('a custom scheme', () => {
  it('passes the original address, method and headers to its handler', async () => {
    // The handler repeats what it was given, so the text of the answer shows the request as the
    // handler saw it.
    schemes.handle('sample-view', async ({ url, method, headers }) => ({
      status: 206,
      headers: { 'Content-Type': 'text/plain' },
      body: `${method} ${url} ${headers.range}`,
    }));
    // `pageAddress` turns the custom address into one that the server can receive. The handler
    // must get the original back, with `%20` still escaped.
    const answer = await fetch(schemes.pageAddress('sample-view://card/a%20b?size=2'), {
      headers: { Range: 'bytes=0-' },
    });
    expect(answer.status).toBe(206);
    expect(await answer.text()).toBe('GET sample-view://card/a%20b?size=2 bytes=0-');
  });

  it('streams a response that is produced in pieces', async () => {
    schemes.handle('sample-pieces', async () => ({
      status: 200,
      body: (async function* () {
        // The pieces are separate buffers, and the page receives them joined in order.
        yield Buffer.from('one ');
        yield Buffer.from('two');
      })(),
    }));
    expect(await (await fetch(schemes.pageAddress('sample-pieces://all'))).text()).toBe('one two');
  });

  it('hides the details of a failure from the page, and ignores other addresses', async () => {
    schemes.handle('sample-broken', async () => {
      throw new Error('/home/somebody/secret.txt');
    });
    // Keeps the expected error out of the test output and counts it: the details go to the log,
    // while the page gets an empty body.
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    const broken = await fetch(schemes.pageAddress('sample-broken://x/y'));
    expect([broken.status, await broken.text()]).toEqual([500, '']);
    expect(log).toHaveBeenCalledOnce();
    log.mockRestore();
    // An address of the right form whose scheme has no handler is still answered here, with 404.
    // Outside the `_schemes` path the request is left to the server, which gives 418.
    expect((await fetch(schemes.pageAddress('sample-unknown://x/y'))).status).toBe(404);
    expect((await fetch(schemes.pageAddress('x://y').replace('_schemes', 'index.html'))).status).toBe(418);
  });
});

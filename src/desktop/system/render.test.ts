/*
 * Renders documents and pages in a real headless browser and checks the pixels, the PDF and the
 * requests that were made. One local server plays the program: `schemes` answers first, which is
 * how documents passed as text are served, and the rest is noted in `asked` and answered with a
 * blue page. Most tests share `render`, whose browser starts at the first drawing. The last test
 * builds its own renderer to count launches.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import sharp from 'sharp';
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest';
import { createRender, type StoppableRender } from './render.ts';
import { createSchemes } from './schemes.ts';
import { launchTestBrowser } from './testBrowser.ts';

let server: Server;
let asked: string[];
const schemes = createSchemes({ origin: 'http://app.localhost' });
let render: StoppableRender;
let openRender: (readyLimitMs: number) => StoppableRender;

beforeAll(async () => {
  asked = [];
  server = createServer(async (request, response) => {
    if (await schemes.answer(request, response)) return;
    asked.push(request.url ?? '');
    // Simulates an image that never finishes loading.
    if (request.url === '/endless.png') return;
    response.setHeader('Content-Type', 'text/html');
    response.end('<body style="margin:0;background:#00f"><p>Page</p></body>');
  });
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  // Each call makes a separate renderer with its own browser, so a test can choose another time
  // limit.
  openRender = (readyLimitMs) =>
    createRender({
      launch: () => launchTestBrowser({ pagesPort: port }),
      schemes,
      readyLimitMs,
      pageAddress: (path, query) => `http://app.localhost/${path}?${new URLSearchParams(query)}`,
    });
  render = openRender(60_000);
});

afterAll(async () => {
  await render.stop();
  // The endless image request is never answered, and `close` alone would wait for such a
  // connection.
  server.closeAllConnections();
  server.close();
});

async function cornerColor(png: Uint8Array) {
  // Without alpha a pixel has three bytes, so the first three are the top left corner.
  const { data, info } = await sharp(png).removeAlpha().raw().toBuffer({ resolveWithObject: true });
  return { width: info.width, height: info.height, color: [...data.subarray(0, 3)] };
}

describe('rendering an image', () => {
  it('renders a document in the requested size and scale', async () => {
    const html = '<body style="margin:0;background:#f00">한글</body>';
    const png = await render.png({ html }, { width: 120, height: 80, scale: 2 });
    // The size is in layout pixels: 120 by 80 at scale 2 gives an image of 240 by 160.
    expect(await cornerColor(png)).toEqual({ width: 240, height: 160, color: [255, 0, 0] });
  });

  it('renders a page of the program', async () => {
    const png = await render.png({ path: 'tour.html', query: { id: 'a b' } }, { width: 50, height: 40 });
    expect(await cornerColor(png)).toEqual({ width: 50, height: 40, color: [0, 0, 255] });
    // `URLSearchParams` writes the space as a plus sign.
    expect(asked).toContain('/tour.html?id=a+b');
  });

  it('renders the document even when its script navigates to another page', async () => {
    const html = `<body style="margin:0;background:#0f0"><script>
      location.href = 'http://app.localhost/elsewhere'; open('http://app.localhost/popup');
    </script></body>`;
    const png = await render.png({ html }, { width: 10, height: 10 });
    // Green shows that the document itself was captured, not the blue page it tried to reach.
    expect((await cornerColor(png)).color).toEqual([0, 255, 0]);
    expect(asked.filter((url) => /elsewhere|popup/.test(url))).toEqual([]);
  });
});

describe('rendering a PDF', () => {
  // Latin-1 maps each byte to one character, so the binary parts of the PDF don't disturb the
  // search.
  const pageSize = (pdf: Uint8Array) =>
    /\/MediaBox \[0 0 ([\d.]+) ([\d.]+)\]/.exec(Buffer.from(pdf).toString('latin1'));

  it('uses A4 by default', async () => {
    // The first image is empty and can't be decoded. It still counts as an image and must not hold
    // up the print until the limit.
    const html = `<p>Text</p><img src="data:,"><img src="data:image/gif;base64,R0lGODlhAQABAAAAACw=">`;
    const { pdf, readiness } = await render.print({ html });
    expect(Buffer.from(pdf.subarray(0, 5)).toString()).toBe('%PDF-');
    // The sizes are in points, 72 to an inch. A4 is about 595.3 wide, but the browser's page comes
    // out slightly wider, hence 596.
    expect(pageSize(pdf)?.slice(1).map(Number).map(Math.round)).toEqual([596, 842]);
    expect(readiness).toMatchObject({ timedOut: false, imageCount: 2, textLength: 4 });
  });

  it('does not wait forever for an image that never loads', async () => {
    // The 48 characters of the document add only about 0.2 ms to this limit.
    const impatient = openRender(4_000);
    // Runs even if a check fails, so the second browser doesn't outlive the test.
    onTestFinished(impatient.stop);
    const { pdf, readiness } = await impatient.print({ html: '<img src="http://app.localhost/endless.png">Text' });
    expect(pdf.length).toBeGreaterThan(0);
    expect(readiness).toMatchObject({ timedOut: true, imageCount: 1, loadedImages: 0, textLength: 4 });
  });

  it('uses the requested paper size', async () => {
    const square = await render.pdf({ html: 'x' }, { paper: { width: 100, height: 100 } });
    expect(pageSize(square)?.slice(1).map(Number).map(Math.round)).toEqual([284, 284]);
  });
});

it('starts the browser once, ends it when idle and starts it again when needed', async () => {
  const browser = await launchTestBrowser();
  // `close` is a mock, so the real browser keeps running and never reports its end. A second
  // launch therefore proves that the renderer itself let go of the browser when idle.
  const launch = vi.fn(async () => ({ protocol: browser.protocol, close }));
  const close = vi.fn();
  const brief = createRender({ launch, pageAddress: () => 'data:text/html,Page', schemes, idleMs: 20 });
  const draw = () => brief.png({ path: '' }, { width: 10, height: 10 });
  // The three drawings overlap and must share one pending launch. The idle time starts only when
  // the last of them has finished.
  await Promise.all([draw(), draw(), draw()]);
  expect(launch).toHaveBeenCalledTimes(1);
  await vi.waitFor(() => expect(close).toHaveBeenCalledTimes(1));
  await draw();
  expect(launch).toHaveBeenCalledTimes(2);
  await browser.close();
});

import type { PageReadiness, PdfOptions, Render } from '../contract.ts';
import type { Protocol, Session } from '../protocol.ts';
import { blockNavigation, startNavigation, waitForContent, withHiddenPage } from './hiddenPage.ts';
import { printToPdf } from './printToPdf.ts';
import type { SchemeServer } from './schemes.ts';

export interface RenderBrowser {
  protocol: Protocol;
  close(): void | Promise<void>;
}

type Source = Parameters<Render['print']>[0];
type Size = Parameters<Render['png']>[1];

export interface StoppableRender extends Render {
  stop(): Promise<void>;
}

const IDLE_MS = 60_000;
const READY_LIMIT_MS = 15_000;
/**
 * Large documents contain their images, and get more time: on a busy computer, they would otherwise be captured before
 * they are complete.
 */
const LENGTH_PER_EXTRA_MS = 250;
/** A4 at 96 dots per inch: the layout size of a document before it is printed. */
const PRINT_SIZE = { width: 794, height: 1123 };
/**
 * A document may contain foreign content. Its scripts can run, but are isolated from the program's pages and their
 * storage.
 */
const DOCUMENT_HEADERS = {
  'Content-Type': 'text/html; charset=utf-8',
  'Content-Security-Policy': 'sandbox allow-scripts',
};

/**
 * Renders pages in a separate headless browser, because the visible browser neither paints nor prints hidden pages. The
 * headless browser starts at the first use and ends after it has been idle for a while.
 */
export function createRender({
  launch,
  pageAddress,
  schemes,
  idleMs = IDLE_MS,
  readyLimitMs = READY_LIMIT_MS,
}: {
  /** Launches a headless browser with its own profile that is allowed to load the program's pages. */
  launch: () => Promise<RenderBrowser>;
  pageAddress: (path: string, query?: Record<string, string>) => string;
  schemes: Pick<SchemeServer, 'offer'>;
  idleMs?: number;
  /** Time limit for the fonts and images of a page. */
  readyLimitMs?: number;
}): StoppableRender {
  let browser: Promise<RenderBrowser> | null = null;
  let drawing = 0;
  let idleTimer: NodeJS.Timeout | undefined;

  function running(): Promise<RenderBrowser> {
    if (browser) return browser;
    const started = launch();
    const forget = () => {
      if (browser === started) browser = null;
    };
    started.then(({ protocol }) => protocol.closed.then(forget), forget);
    browser = started;
    return started;
  }

  async function stop() {
    clearTimeout(idleTimer);
    const ending = browser;
    browser = null;
    await (await ending?.catch(() => null))?.close();
  }

  async function draw<Result>(
    source: Source,
    { width, height, scale = 1 }: Size,
    finish: (session: Session, readiness: PageReadiness) => Promise<Result>,
  ): Promise<Result> {
    clearTimeout(idleTimer);
    drawing++;
    try {
      const { protocol } = await running();
      return await withHiddenPage(protocol, async (session, frameId) => {
        const metrics = { width, height, deviceScaleFactor: scale, mobile: false };
        await session.send('Emulation.setDeviceMetricsOverride', metrics);
        const extraMs = 'html' in source ? source.html.length / LENGTH_PER_EXTRA_MS : 0;
        const show = async (address: string) => {
          await startNavigation(session, address);
          return finish(session, await waitForContent(session, readyLimitMs + extraMs));
        };
        if ('path' in source) return show(pageAddress(source.path, source.query));
        return schemes.offer({ headers: DOCUMENT_HEADERS, body: source.html }, async (address) => {
          await blockNavigation(session, frameId, address);
          return show(address);
        });
      });
    } finally {
      drawing--;
      if (drawing === 0) {
        idleTimer = setTimeout(stop, idleMs);
        idleTimer.unref();
      }
    }
  }

  async function print(source: Source, options?: PdfOptions) {
    return draw(source, PRINT_SIZE, async (session, readiness) => ({
      pdf: await printToPdf(session, options),
      readiness,
    }));
  }

  return {
    png: (source, size) =>
      draw(source, size, async (session) => {
        const { data } = await session.send('Page.captureScreenshot', { format: 'png' });
        return Buffer.from(data, 'base64');
      }),
    pdf: async (source, options) => (await print(source, options)).pdf,
    print,
    stop,
  };
}

import type { PageReadiness } from '../contract.ts';
import { pageCall } from '../pageScript.ts';
import { dismiss, type Protocol, type Session } from '../protocol.ts';

const LOAD_LIMIT_MS = 30_000;
/** The page applies the time limit itself. This extra time is for a page that hangs and can't. */
const ANSWER_GRACE_MS = 2_000;

/** Opens a page in a headless browser, passes it to `use` and closes it afterwards. */
export async function withHiddenPage<Result>(
  protocol: Protocol,
  use: (session: Session, frameId: string) => Promise<Result>,
): Promise<Result> {
  const { targetId } = await protocol.send('Target.createTarget', { url: 'about:blank' });
  try {
    const { sessionId } = await protocol.send('Target.attachToTarget', { targetId, flatten: true });
    return await use(protocol.session(sessionId), targetId);
  } finally {
    dismiss(protocol.send('Target.closeTarget', { targetId }));
  }
}

/** Blocks every later navigation to another address, so that links and scripts of the page can't replace it. */
export async function blockNavigation(session: Session, frameId: string, address: string): Promise<void> {
  session.on('Fetch.requestPaused', ({ requestId, request, frameId: asking }) => {
    const leaves = asking === frameId && request.url !== address;
    dismiss(
      leaves
        ? session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
        : session.send('Fetch.continueRequest', { requestId }),
    );
  });
  await session.send('Fetch.enable', { patterns: [{ urlPattern: '*', resourceType: 'Document' }] });
}

/** Resolves as soon as the page has started to load; `waitForContent` waits for the rest. */
export async function startNavigation(session: Session, url: string): Promise<void> {
  await session.send('Page.enable');
  const begun = new Promise((resolve) => session.on('Page.frameNavigated', resolve));
  const { errorText } = await within(LOAD_LIMIT_MS, 'page_pdf_load_timeout', session.send('Page.navigate', { url }));
  if (errorText) throw Object.assign(new Error(errorText), { code: 'page_not_loaded' });
  await begun;
}

/** Waits for fonts and images up to a time limit. A page with an image that never loads is captured without it. */
export async function waitForContent(session: Session, limitMs: number): Promise<PageReadiness> {
  const answer = session.send('Runtime.evaluate', {
    expression: pageCall(readyInPage, limitMs),
    awaitPromise: true,
    returnByValue: true,
    userGesture: true,
  });
  const { result } = await within(limitMs + ANSWER_GRACE_MS, 'page_pdf_ready_timeout', answer);
  return result.value;
}

function readyInPage(limitMs: number): Promise<PageReadiness> {
  const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  const frame = () => new Promise(requestAnimationFrame);
  const report = (timedOut: boolean) => ({
    timedOut,
    readyState: document.readyState,
    imageCount: document.images.length,
    loadedImages: [...document.images].filter((image) => image.complete && image.naturalWidth > 0).length,
    // biome-ignore lint/performance/useDomNodeTextContent: only the visible text counts.
    textLength: (document.body?.innerText ?? '').replace(/\s/g, '').length,
  });

  async function drawn(image: HTMLImageElement) {
    image.loading = 'eager';
    if (!image.complete) {
      await new Promise((resolve) => {
        image.onload = resolve;
        image.onerror = resolve;
      });
    }
    // A broken image is captured as it is.
    await image.decode().catch(() => {});
  }

  async function ready() {
    while (document.readyState !== 'complete') await wait(10);
    await document.fonts.ready;
    await Promise.all([...document.images].filter((image) => image.hasAttribute('src')).map(drawn));
    await frame();
    await frame();
    await wait(50);
    return report(false);
  }
  return Promise.race([ready(), wait(limitMs).then(() => report(true))]);
}

async function within<Result>(ms: number, code: string, work: Promise<Result>): Promise<Result> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(Object.assign(new Error(code), { code })), ms);
  });
  return Promise.race([work, late]).finally(() => clearTimeout(timer));
}

/** Opens the browser's windows, one for each page, and closes windows that the program didn't request. */
import { setTimeout as wait } from 'node:timers/promises';
import type { Browser } from '../browser/launchBrowser.ts';
import type { Rect } from '../contract.ts';
import { pageCall } from '../pageScript.ts';
import { BLANK_PATH } from '../pages/pageServer.ts';
import { PAGES_ORIGIN } from '../pages/requestGuard.ts';
import { dismiss, type Session } from '../protocol.ts';
import { openExpression } from './placement.ts';
import { isPrintDialog } from './printDialog.ts';

export interface NativeWindow {
  readonly targetId: string;
  /** The browser's id of the window. The page doesn't have to wait for it. */
  readonly windowId: Promise<number>;
  readonly session: Session;
}

type Size = Pick<Rect, 'width' | 'height'>;

export interface NativeWindows {
  readonly ready: Promise<unknown>;
  /** Opens a window whose page doesn't run until `start` is called. `start` resolves when the page accepts commands. */
  open(opening: {
    size: Size;
    /** The window must not be visible yet. */
    hidden: boolean;
    /**
     * The page that the window will load first. The window then opens with it if possible: loading it later would make
     * the browser start a second process.
     */
    address: string | null;
  }): Promise<NativeWindow & { start(): Promise<void> }>;
}

/** The window that opens together with the browser, so that the program shows something as early as possible. */
export const FIRST_WINDOW = `${PAGES_ORIGIN}${BLANK_PATH}first`;

/**
 * The address with which a page opens a window whose own page isn't known yet. From the command line, the browser
 * doesn't open it, so those windows use `BLANK_PATH`.
 */
const EMPTY_PAGE = 'about:blank';
const OPENER_PATIENCE_MS = 1_000;
const LOAD_PATIENCE_MS = 500;
const OPENING_PATIENCE_MS = 3_000;

interface Attached {
  targetId: string;
  session: Session;
  /** Resolves when the page accepts commands and can navigate. */
  ready: Promise<void>;
}

export function isBlankPage(url: string): boolean {
  return url === '' || url.startsWith(EMPTY_PAGE) || url.startsWith(PAGES_ORIGIN + BLANK_PATH);
}

export function createNativeWindows({
  browser: { protocol, openWindow },
  headless,
  onPopup,
}: {
  browser: Browser;
  headless: boolean;
  /** A page called `window.open`. */
  onPopup(openerTargetId: string, url: string): void;
}): NativeWindows {
  const pages = new Map<string, Session>();
  /** The address of each page's last `window.open` call. The page is blocked until that window exists. */
  const requestedAddresses = new Map<string, string>();
  /** Pending windows that were opened by a page, by the requested address. */
  const pendingFromPages = new Map<string, (attached: Attached) => void>();
  /** Addresses of windows that took too long to open, and were opened again in another way. */
  const lateAddresses = new Set<string>();
  /** Pending windows that were opened without a page, in order. They appear before their address is known. */
  const pendingFromOutside: ((attached: Attached) => void)[] = [];
  let lastId = 0;
  const first = new Promise<Attached>((resolve) => pendingFromOutside.push(resolve));
  let isFirstTaken = false;

  protocol.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    const { targetId, openerId, url } = targetInfo;
    if (isPrintDialog(url)) return;
    const session = protocol.session(sessionId);
    const address = (openerId && requestedAddresses.get(openerId)) || url;
    const opening = openerId ? pendingFromPages.get(address) : pendingFromOutside.shift();
    pendingFromPages.delete(address);
    const isLate = lateAddresses.delete(address);
    if (opening) {
      pages.set(targetId, session);
      session.on('Page.windowOpen', (asked) => requestedAddresses.set(targetId, asked.url));
      const ready = untilArrived(session, openerId && isBlankPage(address) ? EMPTY_PAGE : 'http:');
      // The browser may end before any code waits for this promise.
      dismiss(ready);
      opening({ targetId, session, ready });
      return;
    }
    // The opener is blocked until the new page runs, even if the new window is closed right away.
    dismiss(session.send('Runtime.runIfWaitingForDebugger'));
    if (url.startsWith('devtools://')) return;
    dismiss(protocol.send('Target.closeTarget', { targetId }));
    if (openerId && !isLate && !isBlankPage(address)) onPopup(openerId, address);
  });
  protocol.on('Target.detachedFromTarget', ({ targetId = '' }) => {
    pages.delete(targetId);
    requestedAddresses.delete(targetId);
  });

  /** Finds a page that responds. A page that hangs would open the window only later. */
  async function findOpener(): Promise<Session | null> {
    // Before the first window is ready, there is no opener. If that window closed while opening, its promise rejects,
    // which doesn't matter here.
    await (await first).ready.catch(() => {});
    if (pages.size === 0) return null;
    const expression = pageCall(untilLoaded, LOAD_PATIENCE_MS);
    const answers = [...pages.values()].map((session) =>
      session.send('Runtime.evaluate', { expression, awaitPromise: true }).then(() => session),
    );
    const patience = wait(OPENER_PATIENCE_MS, null);
    return Promise.race([Promise.any(answers).catch(() => patience), patience]);
  }

  async function requestWindow(size: Size, hidden: boolean, page: string | null): Promise<Attached> {
    lastId += 1;
    const id = lastId;
    const opener = await findOpener();
    return new Promise((resolve) => {
      if (!opener) {
        requestFromOutside(id, size, resolve);
        return;
      }
      // Each pending window needs an address of its own.
      const address = page && !pendingFromPages.has(page) ? page : `${EMPTY_PAGE}#${id}`;
      pendingFromPages.set(address, resolve);
      const expression = openExpression(address, size, hidden);
      dismiss(opener.send('Runtime.evaluate', { expression, userGesture: true }));
      // The opener may have started to hang after it was checked. Then the window is opened without it, and a window
      // that the opener still opens later is closed.
      setTimeout(() => {
        if (!pendingFromPages.delete(address)) return;
        lateAddresses.add(address);
        requestFromOutside(id, size, resolve);
      }, OPENING_PATIENCE_MS).unref();
    });
  }

  function requestFromOutside(id: number, { width, height }: Size, resolve: (attached: Attached) => void) {
    const address = `${PAGES_ORIGIN}${BLANK_PATH}${id}`;
    pendingFromOutside.push(resolve);
    // A headless browser ignores such commands, so the protocol creates the window. Its address bar doesn't matter,
    // because nobody sees it.
    if (headless) dismiss(protocol.send('Target.createTarget', { url: address, newWindow: true, width, height }));
    // Here, the browser chooses size and position, and the window visibly jumps to its own afterwards.
    else openWindow(address);
  }

  return {
    ready: protocol.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    }),
    async open({ size, hidden, address }) {
      const attached = isFirstTaken ? requestWindow(size, hidden, address) : first;
      isFirstTaken = true;
      const { targetId, session, ready } = await attached;
      const windowId = protocol.send('Browser.getWindowForTarget', { targetId }).then((found) => found.windowId);
      dismiss(windowId);
      const start = () => {
        dismiss(session.send('Runtime.runIfWaitingForDebugger'));
        return ready;
      };
      return { targetId, session, windowId, start };
    },
  };
}

/**
 * Waits until the page has loaded. The page is blocked while it opens a window, and an unfinished splash screen would
 * appear later.
 */
async function untilLoaded(patienceMs: number): Promise<void> {
  if (document.readyState === 'complete') return;
  await new Promise((resolve) => {
    addEventListener('load', resolve);
    setTimeout(resolve, patienceMs);
  });
}

/**
 * Waits until the window shows the page that it opened with. Before that, it can't navigate. The browser may not report
 * when an empty page arrives, but it always reports when it has loaded.
 */
async function untilArrived(session: Session, openedOn: string) {
  dismiss(session.send('Page.enable'));
  dismiss(session.send('Runtime.enable'));
  // Otherwise, each `new Error()` in the page records the positions of its stack, for which the browser parses the whole
  // script again. React creates one when it loads.
  dismiss(session.send('Runtime.setMaxCallStackSizeToCapture', { size: 0 }));
  let hasLoaded = false;
  let changed = Promise.withResolvers<void>();
  const noteChange = (loaded: boolean) => () => {
    hasLoaded = loaded;
    changed.resolve();
  };
  const listeners = [
    session.on('Page.frameNavigated', noteChange(false)),
    session.on('Page.loadEventFired', noteChange(true)),
  ];
  for (;;) {
    changed = Promise.withResolvers();
    const { frame } = (await session.send('Page.getFrameTree')).frameTree;
    // The browser's own error page would abort the next navigation while it loads.
    if (frame.url.startsWith(openedOn) || (frame.unreachableUrl && hasLoaded)) break;
    await changed.promise;
  }
  for (const off of listeners) off();
}

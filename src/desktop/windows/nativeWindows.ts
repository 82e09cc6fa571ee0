/** Opens the browser's windows, each for one page, and closes those that nobody here asked for. */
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
  /** The browser's own number of the window; its page need not wait for it. */
  readonly windowId: Promise<number>;
  readonly session: Session;
}

type Size = Pick<Rect, 'width' | 'height'>;

export interface NativeWindows {
  readonly ready: Promise<unknown>;
  /** The page of the new window does nothing before `start`, which resolves when it can be spoken to. */
  open(opening: {
    size: Size;
    /** Not to be seen yet. */
    hidden: boolean;
  }): Promise<NativeWindow & { start(): Promise<void> }>;
}

/** The window that comes with the browser, so that the program shows something at the earliest moment. */
export const FIRST_WINDOW = `${PAGES_ORIGIN}${BLANK_PATH}first`;

/** What windows open on. The browser opens none from outside on an address without a server. */
const EMPTY_PAGE = 'about:blank';
const OPENER_PATIENCE_MS = 1_000;
const LOAD_PATIENCE_MS = 500;
const OPENING_PATIENCE_MS = 3_000;

interface Attached {
  targetId: string;
  session: Session;
  /** The page can be spoken to and sent elsewhere. */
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
  /** A page tried to open a window. */
  onPopup(openerTargetId: string, url: string): void;
}): NativeWindows {
  const pages = new Map<string, Session>();
  /** What each page last asked `window.open` for. It stands still until the window is there. */
  const askedFor = new Map<string, string>();
  /** Windows on their way from a page, by the address it was asked to open. */
  const fromPages = new Map<string, (attached: Attached) => void>();
  /** Windows on their way without the help of a page, in order. They arrive before their address is known. */
  const fromOutside: ((attached: Attached) => void)[] = [];
  let lastId = 0;
  const first = new Promise<Attached>((resolve) => fromOutside.push(resolve));
  let isFirstTaken = false;

  protocol.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    const { targetId, openerId, url } = targetInfo;
    if (isPrintDialog(url)) return;
    const session = protocol.session(sessionId);
    const address = (openerId && askedFor.get(openerId)) || url;
    const opening = openerId ? fromPages.get(address) : fromOutside.shift();
    fromPages.delete(address);
    if (opening) {
      pages.set(targetId, session);
      session.on('Page.windowOpen', (asked) => askedFor.set(targetId, asked.url));
      const ready = untilArrived(session, openerId ? EMPTY_PAGE : PAGES_ORIGIN);
      // The browser may end before anybody waits for it.
      dismiss(ready);
      opening({ targetId, session, ready });
      return;
    }
    // Its opener stands still until the new page runs, even if only to end.
    dismiss(session.send('Runtime.runIfWaitingForDebugger'));
    if (url.startsWith('devtools://')) return;
    dismiss(protocol.send('Target.closeTarget', { targetId }));
    if (openerId && !isBlankPage(address)) onPopup(openerId, address);
  });
  protocol.on('Target.detachedFromTarget', ({ targetId = '' }) => {
    pages.delete(targetId);
    askedFor.delete(targetId);
  });

  /** A page that answers: one that hangs would open the window some time later. */
  async function findOpener(): Promise<Session | null> {
    // Until then there is none. One that was closed on its way has nobody waiting for it.
    await (await first).ready.catch(() => {});
    if (pages.size === 0) return null;
    const expression = pageCall(untilLoaded, LOAD_PATIENCE_MS);
    const answers = [...pages.values()].map((session) =>
      session.send('Runtime.evaluate', { expression, awaitPromise: true }).then(() => session),
    );
    const patience = wait(OPENER_PATIENCE_MS, null);
    return Promise.race([Promise.any(answers).catch(() => patience), patience]);
  }

  async function requestWindow(size: Size, hidden: boolean): Promise<Attached> {
    lastId += 1;
    const id = lastId;
    const opener = await findOpener();
    return new Promise((resolve) => {
      if (!opener) {
        requestFromOutside(id, size, resolve);
        return;
      }
      const address = `${EMPTY_PAGE}#${id}`;
      fromPages.set(address, resolve);
      const expression = openExpression(address, size, hidden);
      dismiss(opener.send('Runtime.evaluate', { expression, userGesture: true }));
      // The page may have begun to hang since it answered. Should its window still come, nobody expects it any more.
      setTimeout(() => {
        if (fromPages.delete(address)) requestFromOutside(id, size, resolve);
      }, OPENING_PATIENCE_MS).unref();
    });
  }

  function requestFromOutside(id: number, { width, height }: Size, resolve: (attached: Attached) => void) {
    const address = `${PAGES_ORIGIN}${BLANK_PATH}${id}`;
    fromOutside.push(resolve);
    // A browser without a screen takes no orders from outside, and nobody sees what else is in such a window.
    if (headless) dismiss(protocol.send('Target.createTarget', { url: address, newWindow: true, width, height }));
    // The browser chooses size and place, and the window jumps to its own.
    else openWindow(address);
  }

  return {
    ready: protocol.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    }),
    async open({ size, hidden }) {
      const attached = isFirstTaken ? requestWindow(size, hidden) : first;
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

/** A page stands still while it opens a window, and the splash would be seen later for it. */
async function untilLoaded(patienceMs: number): Promise<void> {
  if (document.readyState === 'complete') return;
  await new Promise((resolve) => {
    addEventListener('load', resolve);
    setTimeout(resolve, patienceMs);
  });
}

/**
 * A page that is still on its way to where the window opened can't be sent elsewhere. The browser may keep quiet about
 * its arrival, but not about the end of its load.
 */
async function untilArrived(session: Session, openedOn: string) {
  dismiss(session.send('Page.enable'));
  dismiss(session.send('Runtime.enable'));
  for (;;) {
    const loaded = new Promise((resolve) => session.on('Page.loadEventFired', resolve));
    const { frameTree } = await session.send('Page.getFrameTree');
    if (frameTree.frame.url.startsWith(openedOn)) return;
    await loaded;
  }
}

import { setTimeout as wait } from 'node:timers/promises';
import type { PageEvents } from '../contract.ts';
import type { Events } from '../events.ts';
import { dismiss, type Session } from '../protocol.ts';
import { loadFailure } from './loadFailure.ts';
import { isBlankPage } from './nativeWindows.ts';
import type { TopFrame } from './topFrame.ts';

/** The navigation was aborted, and the page stayed where it was. */
const STOPPED = 'net::ERR_ABORTED';
const ERROR_PAGE_PATIENCE_MS = 30_000;

export interface PageLoads {
  load(address: string): Promise<void>;
  reload(): Promise<void>;
  /** Ends the page's process, even if the page hangs. */
  crash(): void;
  /** Returns true if the program itself is loading this address, so no permission is needed. */
  isOwn(address: string): boolean;
}

/** Loads pages into one window and reports the result. */
export function createPageLoads(
  session: Session,
  targetId: string,
  {
    events,
    topFrame,
    firstAddress,
    untilMovable,
  }: {
    events: Events<PageEvents>;
    topFrame: TopFrame;
    /** The page that the program is about to load, if it is already known. The window may open with it. */
    firstAddress: string | null;
    /** Settles when the page can navigate. */
    untilMovable(): Promise<unknown>;
  },
): PageLoads {
  let ownAddress = firstAddress;
  /** Until the first load, the window shows the page that it opened with. */
  let isUntouched = true;
  let openedWith = '';
  /** Loader id of the document that finished loading last. */
  let finishedLoader = '';
  /** True while the browser shows its own error page for a failed load. */
  let showsError = false;
  /** Pending only between the command to end a process and its end. */
  let ending: Promise<void> = Promise.resolve();
  let isGone = false;

  dismiss(session.send('Page.setLifecycleEventsEnabled', { enabled: true }));
  session.on('Page.lifecycleEvent', ({ frameId, loaderId, name }) => {
    if (frameId !== targetId || name !== 'load' || showsError || isBlankPage(topFrame.current.url)) return;
    finishedLoader = loaderId;
    events.emit('did-finish-load');
  });
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.parentId) {
      if (frame.unreachableUrl) events.emit('did-fail-load', loadFailure('', frame.unreachableUrl, false));
      return;
    }
    isGone = false;
    showsError = Boolean(frame.unreachableUrl);
    topFrame.committed(frame.url);
    if (isUntouched) openedWith = frame.url;
    if (!frame.unreachableUrl && !isBlankPage(frame.url)) events.emit('did-navigate', frame.url);
    // When the program itself started the load, the result of that command reports the failure with its cause.
    if (frame.unreachableUrl && !ownAddress) events.emit('did-fail-load', loadFailure('', frame.unreachableUrl, true));
  });
  session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
    if (frameId === targetId) topFrame.moved(url);
  });
  session.on('Inspector.targetCrashed', () => {
    isGone = true;
  });

  async function load(address: string) {
    await ending;
    await untilMovable();
    const isFirst = isUntouched;
    const cameWithWindow = isFirst && openedWith === address;
    isUntouched = false;
    ownAddress = null;
    if (cameWithWindow) {
      if (!finishedLoader) await untilFinished();
      return;
    }
    ownAddress = address;
    const { loaderId, errorText } = await navigate(address).finally(() => {
      ownAddress = null;
    });
    if (errorText) {
      const failure = loadFailure(errorText, address, true);
      events.emit('did-fail-load', failure);
      const { code, description } = failure;
      throw Object.assign(new Error(`${description} (${code}) loading ${address}`), { code: description });
    }
    // Without a loader id, the page only moved within its document.
    if (loaderId && finishedLoader !== loaderId) await untilFinished();
    // Otherwise, the mouse's back button would return to the empty page that the window opened with.
    if (isFirst) dismiss(session.send('Page.resetNavigationHistory'));
  }

  /**
   * After a failure, this waits until the browser's own error page has loaded. Otherwise, that page would abort the
   * next navigation.
   */
  async function navigate(url: string) {
    const errorPage = Promise.withResolvers<void>();
    const off = session.on('Page.loadEventFired', () => {
      if (showsError) errorPage.resolve();
    });
    try {
      const answer = await session.send('Page.navigate', { url });
      if (answer.errorText && answer.errorText !== STOPPED) {
        await Promise.race([errorPage.promise, wait(ERROR_PAGE_PATIENCE_MS, undefined, { ref: false })]);
      }
      return answer;
    } finally {
      off();
    }
  }

  function untilFinished(): Promise<void> {
    return new Promise((resolve, reject) => {
      const listeners = [
        events.on('did-finish-load', () => settle(resolve)),
        events.on('gone', () => settle(() => reject(lostWhileLoading()))),
        events.on('destroyed', () => settle(() => reject(lostWhileLoading()))),
      ];
      const settle = (outcome: () => void) => {
        for (const off of listeners) off();
        outcome();
      };
    });
  }

  return {
    load,
    async reload() {
      await ending;
      await untilMovable();
      if (isGone) await load(topFrame.current.url);
      else await session.send('Page.reload');
    },
    crash() {
      ending = new Promise((resolve) => session.on('Inspector.targetCrashed', resolve));
      dismiss(session.send('Page.crash'));
    },
    isOwn: (address) => address === ownAddress,
  };
}

function lostWhileLoading() {
  return Object.assign(new Error('The page ended while it loaded.'), { code: 'browser_gone' });
}

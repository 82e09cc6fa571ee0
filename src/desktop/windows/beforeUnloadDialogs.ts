import { dismiss, type Session } from '../protocol.ts';
import type { NavigationRequest } from './navigationGate.ts';

/** The navigation gate checks these later. */
const IS_FETCHED = /^https?:/;

export interface BeforeUnloadDialogs {
  /** Wait for this before navigating: a navigation that starts while an answer is being sent is lost. */
  settled(): Promise<unknown>;
}

/**
 * Answers the browser's "Leave this page?" questions, which it asks before every navigation and close. Navigations are
 * allowed if `admits` returns true. A close is never allowed here, because the window decides about that itself.
 */
export function answerBeforeUnloadDialogs(
  session: Session,
  targetId: string,
  { admits, isEnding, onClose }: { admits(request: NavigationRequest): boolean; isEnding(): boolean; onClose(): void },
): BeforeUnloadDialogs {
  let answered: Promise<unknown> = Promise.resolve();
  /** Announced navigations that will ask next, by the frame that navigates. */
  const announced = new Map<string, string>();
  /** Frames that are loading since their navigation was announced. */
  const loading = new Set<string>();
  /**
   * Frames whose navigation was just allowed. If the page started it, the browser announces it a second time, which
   * must be ignored.
   */
  const allowed = new Set<string>();

  function announce(frameId: string, url: string) {
    announced.set(frameId, url);
    loading.delete(frameId);
  }

  session.on('Page.frameRequestedNavigation', ({ frameId, url }) => announce(frameId, url));
  session.on('Page.frameStartedNavigating', ({ frameId, url }) => {
    if (!allowed.delete(frameId)) announce(frameId, url);
  });
  session.on('Page.frameStartedLoading', ({ frameId }) => void loading.add(frameId));
  session.on('Page.frameStoppedLoading', ({ frameId }) => {
    // The navigation was aborted, so its announcement must be removed. Otherwise, the next question, which may be about
    // a close, would be answered as a navigation, and the user would lose unsaved work.
    if (loading.delete(frameId)) announced.delete(frameId);
  });
  session.on('Page.frameNavigated', ({ frame }) => {
    announced.delete(frame.id);
    allowed.delete(frame.id);
    // The browser asks only if the user has interacted with the page, so an interaction is simulated.
    if (frame.id === targetId) dismiss(session.send('Runtime.evaluate', { expression: '0', userGesture: true }));
  });

  session.on('Page.javascriptDialogOpening', ({ type, frameId }) => {
    if (type !== 'beforeunload') return;
    // When a page navigates, the browser also asks the frames inside it.
    const leaving = announced.has(frameId) ? frameId : targetId;
    const url = announced.get(leaving);
    const mayLeave =
      isEnding() ||
      (url !== undefined &&
        (IS_FETCHED.test(url) || admits({ url, mainFrame: leaving === targetId, redirected: false })));
    announced.delete(leaving);
    if (mayLeave) allowed.add(leaving);
    // Must be answered immediately, or the browser shows its own dialog.
    const answering = session.send('Page.handleJavaScriptDialog', { accept: mayLeave });
    // If the page stays, the answer has been processed once the page runs scripts again.
    answered = mayLeave ? answering : answering.then(() => session.send('Runtime.evaluate', { expression: '0' }));
    dismiss(answered);
    if (url === undefined && !mayLeave) onClose();
  });

  return { settled: () => answered.catch(() => {}) };
}

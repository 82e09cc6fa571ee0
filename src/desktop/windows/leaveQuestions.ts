import { dismiss, type Session } from '../protocol.ts';
import type { NavigationRequest } from './navigationGate.ts';

/** These pass the navigation gate later. */
const IS_FETCHED = /^https?:/;

export interface LeaveQuestions {
  /** A navigation that starts while an answer is on its way is lost. */
  settled(): Promise<unknown>;
}

/**
 * Every way out of a page first asks the page whether it may be left, and here the program answers: navigations as
 * `admits` says, and a close never, because the window decides about that by itself.
 */
export function answerLeaveQuestions(
  session: Session,
  targetId: string,
  { admits, isEnding, onClose }: { admits(request: NavigationRequest): boolean; isEnding(): boolean; onClose(): void },
): LeaveQuestions {
  let answered: Promise<unknown> = Promise.resolve();
  /** Navigations that will ask next, by the frame that leaves its page. */
  const announced = new Map<string, string>();
  /** Frames that load since their navigation was announced. */
  const loading = new Set<string>();
  /** What a page starts by itself is announced again once it was allowed. */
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
    // It was broken off. The next question is another one: a close that it answered would lose the user's work.
    if (loading.delete(frameId)) announced.delete(frameId);
  });
  session.on('Page.frameNavigated', ({ frame }) => {
    announced.delete(frame.id);
    allowed.delete(frame.id);
    // The browser asks only for pages that somebody has touched.
    if (frame.id === targetId) dismiss(session.send('Runtime.evaluate', { expression: '0', userGesture: true }));
  });

  session.on('Page.javascriptDialogOpening', ({ type, frameId }) => {
    if (type !== 'beforeunload') return;
    // A page that leaves also asks the frames in it.
    const leaving = announced.has(frameId) ? frameId : targetId;
    const url = announced.get(leaving);
    const mayLeave =
      isEnding() ||
      (url !== undefined &&
        (IS_FETCHED.test(url) || admits({ url, mainFrame: leaving === targetId, redirected: false })));
    announced.delete(leaving);
    if (mayLeave) allowed.add(leaving);
    // At once, or the browser shows its own question.
    const answering = session.send('Page.handleJavaScriptDialog', { accept: mayLeave });
    // A page that stays has taken the answer when it can speak again.
    answered = mayLeave ? answering : answering.then(() => session.send('Runtime.evaluate', { expression: '0' }));
    dismiss(answered);
    if (url === undefined && !mayLeave) onClose();
  });

  return { settled: () => answered.catch(() => {}) };
}

import type { PageEvents } from '../contract.ts';
import { type Events, isPrevented } from '../events.ts';
import { dismiss, type Session } from '../protocol.ts';
import { answerBeforeUnloadDialogs } from './beforeUnloadDialogs.ts';
import type { NavigationGate, NavigationRequest } from './navigationGate.ts';
import { createPageLoads, type PageLoads } from './pageLoads.ts';
import { NOTICE_BINDING, type PageNotice, WATCH_WORLD, watchScript } from './pageWatch.ts';
import type { TopFrame } from './topFrame.ts';
import { freeUnusedImages } from './unusedImages.ts';

export interface PagePreparation {
  events: Events<PageEvents>;
  topFrame: TopFrame;
  /** The page that the program is about to load, if it is already known. */
  firstAddress: string | null;
  gate: NavigationGate;
  /** Runs before any script of the page. */
  script: string | null;
  /** True if the window must close even if the page objects. */
  isEnding(): boolean;
  onClose(): void;
  onNotice(notice: PageNotice): void;
}

/** Applies all settings that must be active before the page of a new window runs its first script. */
export function preparePage(session: Session, targetId: string, parts: PagePreparation): PageLoads {
  const { events, topFrame, firstAddress, gate, isEnding, onClose, onNotice, script } = parts;
  const questions = answerBeforeUnloadDialogs(session, targetId, { admits, isEnding, onClose });
  const loads = createPageLoads(session, targetId, {
    events,
    topFrame,
    firstAddress,
    untilMovable: questions.settled,
  });

  function admits(request: NavigationRequest): boolean {
    if (request.mainFrame && !request.redirected && loads.isOwn(request.url)) return true;
    const event = request.redirected ? 'will-redirect' : 'will-navigate';
    return !isPrevented(({ prevent }) => events.emit(event, { ...request, prevent }));
  }

  gate.guard(targetId, admits);
  session.on('Page.frameAttached', ({ frameId }) => gate.addFrame(frameId, targetId));

  session.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name === NOTICE_BINDING && !isEnding()) onNotice(JSON.parse(payload));
  });
  session.on('Runtime.consoleAPICalled', ({ args }) => {
    // Logged objects would stay in the page's memory for inspection, so they are released.
    if (args.some(({ objectId }) => objectId)) {
      dismiss(session.send('Runtime.releaseObjectGroup', { objectGroup: 'console' }));
    }
  });
  freeUnusedImages(session);
  dismiss(session.send('Runtime.addBinding', { name: NOTICE_BINDING, executionContextName: WATCH_WORLD }));
  const watch = { source: watchScript(), worldName: WATCH_WORLD };
  dismiss(session.send('Page.addScriptToEvaluateOnNewDocument', watch));
  if (script) dismiss(session.send('Page.addScriptToEvaluateOnNewDocument', { source: script }));
  return loads;
}

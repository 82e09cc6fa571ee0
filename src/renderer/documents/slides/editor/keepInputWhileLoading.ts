import { dropEarlyInput, keepInputOf, repeatEarlyInput } from '../../../platform/pages/earlyInput.ts';
import type { Workspace } from './createWorkspace.ts';
import { isPageLoading } from './waitingInput.ts';

/** After this time, the user needs the buttons again, for example to open another page. */
const SLOW_PAGE_MS = 5_000;

/**
 * Keeps everything that the user does in the slides after a click on a page that is still loading, and repeats it when
 * the page is on the canvas. Without this, the letters of a text that is begun right after a page turn would choose
 * tools. The same applies to a text that was open when the page was loaded again.
 */
export function keepInputWhileLoading(stage: HTMLElement, { session, surface, whenLoaded }: Workspace): () => void {
  const ending = new AbortController();
  const { signal } = ending;
  /** The page loads again with each version of the colleague who edits it. */
  const isReadOnly = () => {
    const { document, access } = session.store.getState();
    return document !== null && access !== 'editing';
  };

  async function untilLoaded(): Promise<void> {
    if (!isPageLoading(session, surface)) return;
    const { promise, resolve } = Promise.withResolvers<void>();
    const openPage = () => session.store.getState().document?.activePageId;
    /** The page that was open when the user last clicked a button beside the canvas. */
    let leftPage: string | undefined;
    const clicks = new AbortController();
    const timer = setTimeout(() => {
      keepInputOf(stage, stage);
      const noteClick = ({ target }: Event) => {
        if (target instanceof Node && !stage.contains(target)) leftPage = openPage();
      };
      addEventListener('click', noteClick, { capture: true, signal: clicks.signal });
    }, SLOW_PAGE_MS);
    signal.addEventListener('abort', () => resolve());
    whenLoaded(resolve);
    await promise;
    clearTimeout(timer);
    clicks.abort();
    // The input was meant for the page that the user has left.
    if ((leftPage !== undefined && leftPage !== openPage()) || isReadOnly()) dropEarlyInput();
  }

  const keepInput = () => {
    // The input since the click that opened the slides would otherwise wait forever, and the keyboard would not work.
    if (isReadOnly()) return dropEarlyInput();
    if (!isPageLoading(session, surface)) return;
    // A loaded page has no selection. A click on a selected text opens it, and the next letters must not be shortcuts.
    const selected = new Set(surface.selected().map(({ id }) => id));
    keepInputOf(stage.parentElement ?? stage, stage);
    void repeatEarlyInput(stage, {
      focus: () => surface.focusOpenText() || stage.focus({ preventScroll: true }),
      async whenReady() {
        await untilLoaded();
        // The text that was open before the page was loaded again is already open.
        if (selected.size > 0 && surface.selected().length === 0) {
          surface.select(surface.ownObjects().filter(({ id }) => selected.has(id)));
        }
        selected.clear();
      },
    });
  };
  keepInput();
  stage.addEventListener('pointerdown', keepInput, { signal, capture: true });
  const stopFollowing = session.store.subscribe(({ isChanging }, before) => {
    // The text is suspended right after this event.
    if (isChanging && !before.isChanging) queueMicrotask(() => surface.isTextSuspended() && keepInput());
  });
  signal.addEventListener('abort', stopFollowing);
  return () => ending.abort();
}

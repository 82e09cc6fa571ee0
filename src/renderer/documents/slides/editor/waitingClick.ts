/**
 * Repeats a click on a page that is still loading, and then enters what was typed after it. Without this, the letters of
 * a text that is started right after a page turn would choose tools.
 */
import { pause } from '../../../../shared/async/pause.ts';
import { dropEarlyInput, keepInputWhile, repeatEarlyInput } from '../../../platform/pages/earlyInput.ts';
import type { Workspace } from './createWorkspace.ts';

interface WaitingClick {
  /** True until the click and the text after it are on the page. */
  isWaiting(): boolean;
  stop(): void;
}

type ClickTarget = Pick<Workspace, 'whenLoaded'> & {
  session: Pick<Workspace['session'], 'pageTurns' | 'holdPage'>;
  editor: { store: { getState(): Pick<ReturnType<Workspace['editor']['store']['getState']>, 'tool'> } };
  surface: { canvas: Pick<Workspace['surface']['canvas'], 'upperCanvasEl'> };
};

const LONGEST_CLICK_PX = 4;
/** They end the typing, so they are repeated after the text was entered. So is a click beside it. */
const LEAVING_KEYS = ['Escape', 'PageUp', 'PageDown'];

/** While a page is loading, the canvas takes no clicks, so they reach the stage below it. */
export function followWaitingClick(
  stage: HTMLElement,
  { whenLoaded, session, editor, surface }: ClickTarget,
): WaitingClick {
  let place: MouseEventInit | null = null;
  /** The click and the text after it must not reach another page that the user opens in the meantime. */
  let clickedTurn = 0;
  let pressed: MouseEvent | null = null;
  const leaving: (() => void)[] = [];
  const ending = new AbortController();
  const { signal } = ending;

  const untilLoaded = () =>
    new Promise<void>((resolve) => {
      signal.addEventListener('abort', () => resolve());
      whenLoaded(resolve);
    });

  const isOtherPage = () => session.pageTurns() !== clickedTurn;

  function click(): void {
    const at = place ?? {};
    place = null;
    clickAt(at);
  }

  function clickAt(position: MouseEventInit): void {
    const at = { ...position, bubbles: true, cancelable: true };
    surface.canvas.upperCanvasEl.dispatchEvent(new MouseEvent('mousedown', at));
    document.dispatchEvent(new MouseEvent('mouseup', at));
  }

  async function repeat(): Promise<void> {
    await untilLoaded();
    if (signal.aborted || !place) return;
    if (isOtherPage()) return drop();
    const { tool } = editor.store.getState();
    if (tool === 'select' || tool === 'hand') {
      click();
      return repeatEarlyInput(stage);
    }
    // The click opens a text field, which would split a Korean syllable that is still being typed.
    const type = (text: string) => {
      if (isOtherPage()) return drop();
      click();
      // Some fields open a moment later.
      if (text) setTimeout(() => document.execCommand('insertText', false, text));
    };
    await repeatEarlyInput(stage, { type, isWhole: true });
    if (place && !signal.aborted) click();
  }

  async function enter(): Promise<void> {
    await keepInputWhile(repeat);
    // The text is inserted a moment later.
    await pause(0);
    if (signal.aborted) return;
    for (const repeatEvent of leaving.splice(0)) repeatEvent();
  }

  function drop(): void {
    place = null;
    dropEarlyInput();
  }

  stage.addEventListener(
    'mousedown',
    (event) => {
      pressed = event.target === stage ? event : null;
      // The letters after the first click must stay together.
      if (place && pressed) event.preventDefault();
    },
    { signal },
  );
  stage.addEventListener(
    'click',
    ({ target, clientX, clientY, shiftKey }) => {
      if (target !== stage || !pressed) return;
      // Half a drag would leave a dot or a tiny shape.
      if (Math.hypot(clientX - pressed.clientX, clientY - pressed.clientY) > LONGEST_CLICK_PX) return;
      if (place && isOtherPage()) drop();
      const isFirst = place === null;
      clickedTurn = session.pageTurns();
      place = { clientX, clientY, shiftKey };
      if (isFirst) session.holdPage(enter());
    },
    { signal },
  );
  addEventListener(
    'keydown',
    (event) => {
      if (!place || !LEAVING_KEYS.includes(event.key)) return;
      event.preventDefault();
      const key = new KeyboardEvent('keydown', event);
      leaving.push(() => (document.activeElement ?? stage).dispatchEvent(key));
    },
    { signal, capture: true },
  );
  stage.addEventListener(
    'mousedown',
    (event) => {
      const { target, button, isTrusted, clientX, clientY, shiftKey } = event;
      if (!place || !isTrusted || button !== 0 || target !== surface.canvas.upperCanvasEl) return;
      // The page is loaded, but the text is not on it yet.
      event.preventDefault();
      event.stopPropagation();
      leaving.push(() => clickAt({ clientX, clientY, shiftKey }));
    },
    { signal, capture: true },
  );
  return { isWaiting: () => place !== null, stop: () => ending.abort() };
}

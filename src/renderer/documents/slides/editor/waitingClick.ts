/**
 * Repeats clicks on a page that is still loading, and enters what was typed after them. Without this, the letters of a
 * text that is started right after a page turn would choose tools.
 */
import { IText } from 'fabric';
import { pause } from '../../../../shared/async/pause.ts';
import { isEditingText } from '../../../board/keyboard/isEditableTarget.ts';
import { matchesShortcut } from '../../../board/keyboard/shortcuts.ts';
import {
  completeEarlyText,
  copyTransfer,
  dropEarlyInput,
  earlyLength,
  keepInputWhile,
  repeatEarlyInput,
} from '../../../platform/pages/earlyInput.ts';
import { isPageKey } from '../canvas/textKeys.ts';
import type { Workspace } from './createWorkspace.ts';

interface WaitingClick {
  /** True until the clicks and the texts after them are on the page. */
  isWaiting(): boolean;
  stop(): void;
}

type ClickTarget = Pick<Workspace, 'whenLoaded'> & {
  session: Pick<Workspace['session'], 'pageTurns' | 'holdPage'>;
  editor: { store: { getState(): Pick<ReturnType<Workspace['editor']['store']['getState']>, 'tool'> } };
  surface: { canvas: Pick<Workspace['surface']['canvas'], 'upperCanvasEl' | 'findTarget' | 'getActiveObject'> };
};

/** A click, and what the user did after it. */
interface EarlyClick {
  at: MouseEventInit;
  /** True for a click on the selected object, and for the second of two slow clicks. It opens a text. */
  isSecond: boolean;
  /** The part of the early text that was typed after this click. */
  start: number;
  end?: number;
  /** That part, as soon as it has been read from the field. */
  text: string;
  /** Set if the text replaces all of an existing one. */
  selectAll?: KeyboardEvent;
  /** Keys and pastes after the text. The first one leaves the text, so the others are shortcuts. */
  events: Event[];
}

const LONGEST_CLICK_PX = 4;
const OTHER_FIELDS = 'input, [role="dialog"], [role="menu"]';

/** While a page is loading, the canvas takes no clicks, so they reach the stage below it. */
export function followWaitingClick(
  stage: HTMLElement,
  { whenLoaded, session, editor, surface }: ClickTarget,
): WaitingClick {
  let clicks: EarlyClick[] = [];
  /** The clicks and their texts must not reach another page that the user opens in the meantime. */
  let clickedTurn = 0;
  let pressed: MouseEvent | null = null;
  let entering: Promise<void> | null = null;
  let isRepeating = false;
  /** The click whose text field is opening. Letters that are typed now follow its text. */
  let opening: EarlyClick | null = null;
  let releasePage = () => {};
  const ending = new AbortController();
  const { signal } = ending;

  const untilLoaded = () =>
    new Promise<void>((resolve) => {
      signal.addEventListener('abort', () => resolve());
      whenLoaded(resolve);
    });

  const isOtherPage = () => session.pageTurns() > clickedTurn;

  function add(at: MouseEventInit): void {
    if (clicks.length > 0 && isOtherPage()) drop();
    const last = clicks.at(-1);
    const start = last ? earlyLength() : 0;
    // Some users click again if nothing happens at once.
    if (last?.start === start && !last.text && last.events.length === 0) {
      last.isSecond = distance(last.at, at) <= LONGEST_CLICK_PX;
      last.at = at;
    } else {
      if (last) last.end ??= start;
      const selected = surface.canvas.getActiveObject();
      clicks.push({ at, isSecond: selected !== undefined && selected === targetAt(at), start, text: '', events: [] });
      completeEarlyText();
    }
    if (last) return;
    clickedTurn = session.pageTurns();
    entering ??= enter().finally(() => {
      entering = null;
    });
    const entered = entering;
    holdPage();
    void keepInputWhile(() => entered).finally(() => releasePage());
  }

  function holdPage(): void {
    const { promise, resolve } = Promise.withResolvers<void>();
    releasePage = resolve;
    session.holdPage(promise);
  }

  async function enter(): Promise<void> {
    await untilLoaded();
    if (signal.aborted) return;
    const { tool } = editor.store.getState();
    const isDrawing = tool !== 'select' && tool !== 'hand';
    // As shortcuts, Ctrl+A and Backspace after a click that opens a text would delete all objects of the page.
    if ((isDrawing || clicks.some(opensObject)) && !isOtherPage()) await readTexts();
    if (isOtherPage()) drop();
    for (let [click] = clicks; click && !signal.aborted; [click] = clicks) {
      opening = click.text ? click : null;
      repeatClick(click);
      await repeatEarlyInput(stage);
      // Some fields open a moment later.
      await pause(0);
      opening = null;
      if (click.selectAll && isEditingText(document.activeElement)) repeat(click.selectAll);
      if (click.text) document.execCommand('insertText', false, click.text);
      while (click.events[0] && clicks[0] === click) {
        const [event] = click.events;
        repeat(event);
        if (isPageTurn(event)) await followPageTurn();
        click.events.shift();
      }
      if (clicks[0] === click) clicks.shift();
    }
  }

  /** The click opens a text field, which would split a Korean syllable that is still being typed. */
  async function readTexts(): Promise<void> {
    const type = (typed: string) => {
      for (const click of clicks) {
        click.text += typed.slice(click.start, click.end);
        click.start = 0;
        if (click.end !== undefined) click.end = 0;
      }
    };
    await repeatEarlyInput(stage, { type, isWhole: true });
  }

  /** What the user did after a page turn must not reach the previous page. */
  async function followPageTurn(): Promise<void> {
    clickedTurn = session.pageTurns() + 1;
    releasePage();
    // The page turn has waited for this and begins now, unless this is the last page.
    await pause(0);
    if (!isOtherPage()) clickedTurn = session.pageTurns();
    await keepInputWhile(async () => {
      await untilLoaded();
      await readTexts();
    });
    if (isOtherPage()) drop();
    else holdPage();
  }

  function repeatClick(click: EarlyClick): void {
    const at = { ...click.at, bubbles: true, cancelable: true };
    const { upperCanvasEl } = surface.canvas;
    const isDouble = isDoubleClick(click.at);
    // The page was loaded without its selection, so the first click selects the object again.
    for (let count = opensObject(click) ? 2 : 1; count > 0; count -= 1) {
      upperCanvasEl.dispatchEvent(new MouseEvent('mousedown', at));
      document.dispatchEvent(new MouseEvent('mouseup', at));
    }
    if (isDouble) upperCanvasEl.dispatchEvent(new MouseEvent('dblclick', { ...at, detail: 2 }));
  }

  /** Only the selection tool opens texts with a double click. The other tools would draw two objects. */
  function isDoubleClick({ detail = 1 }: MouseEventInit): boolean {
    return detail > 1 && editor.store.getState().tool === 'select';
  }

  function opensObject({ at, isSecond }: EarlyClick): boolean {
    const isSelecting = editor.store.getState().tool === 'select';
    return isDoubleClick(at) || (isSecond && isSelecting && !at.shiftKey && targetAt(at) instanceof IText);
  }

  const targetAt = (at: MouseEventInit) => surface.canvas.findTarget(new MouseEvent('mousedown', at)).target;

  function repeat(event: Event): void {
    isRepeating = true;
    (document.activeElement ?? stage).dispatchEvent(event);
    isRepeating = false;
  }

  function drop(): void {
    clicks = [];
    dropEarlyInput();
  }

  /** Returns the click whose text the user has left, or leaves with this key. */
  function leftClick({ target }: Event, isLeaving = false): EarlyClick | null {
    const click = clicks.at(-1);
    if (!click || isRepeating || (target instanceof Element && target.closest(OTHER_FIELDS))) return null;
    return click.events.length > 0 || isLeaving ? click : null;
  }

  stage.addEventListener(
    'mousedown',
    (event) => {
      pressed = event.target === stage ? event : null;
      // The letters after the first click must stay together.
      if (clicks.length > 0 && pressed) event.preventDefault();
    },
    { signal },
  );
  stage.addEventListener(
    'click',
    ({ target, clientX, clientY, shiftKey, detail }) => {
      if (target !== stage || !pressed) return;
      // Half a drag would leave a dot or a tiny shape.
      if (distance(pressed, { clientX, clientY }) > LONGEST_CLICK_PX) return;
      add({ clientX, clientY, shiftKey, detail });
    },
    { signal },
  );
  addEventListener(
    'keydown',
    (event) => {
      if (opening && !isRepeating && event.key.length === 1 && !event.ctrlKey && !event.metaKey) {
        event.preventDefault();
        event.stopImmediatePropagation();
        opening.text += event.key;
        return;
      }
      const written = leftClick(event, true);
      if (written?.events.length === 0 && matchesShortcut(event, 'Mod+A')) {
        written.selectAll = new KeyboardEvent('keydown', event);
      }
      const click = leftClick(event, event.key === 'Escape' || isPageKey(event));
      // The browser sends a paste event after this key.
      if (!click || ((event.ctrlKey || event.metaKey) && event.code === 'KeyV')) return;
      event.preventDefault();
      click.end ??= earlyLength();
      // Without its release, a repeated space bar would go on moving the view.
      click.events.push(new KeyboardEvent('keydown', event), new KeyboardEvent('keyup', event));
      completeEarlyText();
    },
    { signal, capture: true },
  );
  addEventListener(
    'paste',
    (event) => {
      const click = leftClick(event);
      if (!click) return;
      event.preventDefault();
      const clipboardData = copyTransfer(event.clipboardData);
      click.events.push(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }));
    },
    { signal, capture: true },
  );
  stage.addEventListener(
    'mousedown',
    (event) => {
      const { target, button, isTrusted, clientX, clientY, shiftKey, detail } = event;
      if (clicks.length === 0 || !isTrusted || button !== 0 || target !== surface.canvas.upperCanvasEl) return;
      // The page is loaded, but the text is not on it yet.
      event.preventDefault();
      event.stopPropagation();
      add({ clientX, clientY, shiftKey, detail });
    },
    { signal, capture: true },
  );
  return { isWaiting: () => clicks.length > 0, stop: () => ending.abort() };
}

const distance = (from: MouseEventInit, to: MouseEventInit) =>
  Math.hypot((to.clientX ?? 0) - (from.clientX ?? 0), (to.clientY ?? 0) - (from.clientY ?? 0));

const isPageTurn = (event: Event) => event instanceof KeyboardEvent && event.type === 'keydown' && isPageKey(event);

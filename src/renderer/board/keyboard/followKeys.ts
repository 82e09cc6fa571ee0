import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { tellBoard } from '../canvas/notices.ts';
import { handleBoardKey } from './boardKeys.ts';
import { isOnBoardPage, isWriting } from './isEditableTarget.ts';

/** Without a key for this long, the user has noticed that the text is gone. */
const TYPING_PAUSE_MS = 1_000;

/**
 * The board takes the keys that are pressed on it, and those of a window in which nothing has the focus. Alt+F10 goes to
 * the toolbar of the selection, as in other editors, because Tab walks over the nodes.
 */
export function followKeys(canvas: BoardCanvasCore, element: HTMLElement): () => void {
  const isMeant = ({ target, key }: KeyboardEvent) =>
    isOnBoardPage(element, target) && !(target instanceof Element && isForControl(target, key));
  /** The tool that Space has put aside. */
  let aside: string | null = null;
  let isByTab = false;
  let ignoredUntil = 0;

  // If somebody else deletes the text that the user types in, the next letters must not act as shortcuts.
  const releaseEditing = canvas.state.subscribe(({ editing, scene }, before) => {
    if (before.editing === null || editing !== null || scene.byId.has(before.editing)) return;
    if (canvas.board.isOwnChange()) return;
    ignoredUntil = Date.now() + TYPING_PAUSE_MS;
    tellBoard('canvas:notices.editedTextDeleted', { type: 'warning' });
  });

  const press = (event: KeyboardEvent) => {
    isByTab = event.key === 'Tab';
    if (event.defaultPrevented || !isMeant(event)) return;
    if (Date.now() < ignoredUntil && !event.ctrlKey && !event.metaKey) {
      ignoredUntil = Date.now() + TYPING_PAUSE_MS;
      event.preventDefault();
      return;
    }
    // The browser pastes only where something has the focus.
    if (event.target === document.body) takeFocus(element);
    if (event.key === ' ' && !isWriting(event.target)) {
      event.preventDefault();
      if (event.repeat || aside !== null) return;
      aside = canvas.state.getState().tool;
      canvas.setTool('hand');
    } else if (event.key === 'F10' && event.altKey) {
      event.preventDefault();
      element.querySelector<HTMLElement>('[role="toolbar"] button')?.focus();
    } else if (handleBoardKey(canvas, event)) event.preventDefault();
  };
  const takeUpTool = () => {
    if (aside !== null) canvas.setTool(aside);
    aside = null;
  };
  const release = ({ key }: KeyboardEvent) => {
    if (key === ' ') takeUpTool();
  };
  // Shortcuts would light up the whole board; only who comes by Tab has to see where they are.
  const arrive = () => element.toggleAttribute('data-reached-by-key', isByTab && element.matches(':focus-visible'));
  /** A button that the mouse has pressed leaves the keys with the board: Space would press it again. */
  const keepKeys = (event: MouseEvent) => {
    const isButton = event.target instanceof Element && event.target.closest('button') !== null;
    if (isButton && document.activeElement === element) event.preventDefault();
  };
  element.addEventListener('mousedown', keepKeys);
  // Not on the window: a tip that is open keeps Escape from getting there.
  document.addEventListener('keydown', press);
  addEventListener('keyup', release);
  // Another window hears of it when the key is let go there.
  addEventListener('blur', takeUpTool);
  element.addEventListener('focus', arrive);
  return () => {
    releaseEditing();
    element.removeEventListener('mousedown', keepKeys);
    element.removeEventListener('focus', arrive);
    document.removeEventListener('keydown', press);
    removeEventListener('keyup', release);
    removeEventListener('blur', takeUpTool);
  };
}

/** For the keys alone: whoever did not come by Tab need not see it. */
export function takeFocus(element: HTMLElement): void {
  element.focus({ preventScroll: true });
  element.removeAttribute('data-reached-by-key');
}

/** Controls that float over the board keep the keys that work them; the others still mean the board. */
function isForControl(target: Element, key: string): boolean {
  return (
    /^( |Enter|Tab|Arrow.*|Home|End)$/.test(key) && target.closest('button, [role="menu"], [role="slider"]') !== null
  );
}

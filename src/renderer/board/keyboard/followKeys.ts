import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { SELECT_TOOL } from '../canvas/canvas.ts';
import { handleBoardKey } from './boardKeys.ts';
import { isOnBoardPage, isWriting } from './isEditableTarget.ts';

/**
 * The board takes the keys that are pressed on it, and those of a window in which nothing has the focus. Alt+F10 goes to
 * the toolbar of the selection, as in other editors, because Tab walks over the nodes.
 */
export function followKeys(canvas: BoardCanvasCore, element: HTMLElement): () => void {
  const isMeant = ({ target, key }: KeyboardEvent) =>
    isOnBoardPage(element, target) && !(target instanceof Element && isForControl(target, key));
  /** The tool that Space has put aside. */
  let aside: string | null = null;

  const press = (event: KeyboardEvent) => {
    if (event.defaultPrevented || !isMeant(event)) return;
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
  const release = ({ key }: KeyboardEvent) => {
    if (key !== ' ' || aside === null) return;
    canvas.setTool(aside ?? SELECT_TOOL);
    aside = null;
  };
  // Shortcuts would light up the whole board; only who comes by Tab has to see where they are.
  const arrive = () => element.toggleAttribute('data-reached-by-key', element.matches(':focus-visible'));
  addEventListener('keydown', press);
  addEventListener('keyup', release);
  element.addEventListener('focus', arrive);
  return () => {
    element.removeEventListener('focus', arrive);
    removeEventListener('keydown', press);
    removeEventListener('keyup', release);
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

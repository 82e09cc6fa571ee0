import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { SELECT_TOOL } from '../canvas/canvas.ts';
import { handleBoardKey } from './boardKeys.ts';
import { isEditableTarget } from './isEditableTarget.ts';

/** The board takes the keys that are pressed on it, and those of a window in which nothing has the focus. */
export function followKeys(canvas: BoardCanvasCore, element: HTMLElement): () => void {
  const isMeant = (target: EventTarget | null) =>
    target === document.body || (target instanceof Node && element.contains(target) && !isControl(target));
  /** The tool that Space has put aside. */
  let aside: string | null = null;

  const press = (event: KeyboardEvent) => {
    if (event.defaultPrevented || !isMeant(event.target)) return;
    if (event.key === ' ' && !isEditableTarget(event.target)) {
      event.preventDefault();
      if (event.repeat || aside !== null) return;
      aside = canvas.state.getState().tool;
      canvas.setTool('hand');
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

/** Buttons and fields that float over the board keep the keys that work them. */
function isControl(target: Node): boolean {
  return target instanceof Element && target.closest('button, [role="menu"], [role="slider"]') !== null;
}

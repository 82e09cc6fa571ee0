import { followWorkArea } from '../../ui/workArea.ts';
import { type BoardCanvasCore, isTextOpen } from '../canvas/canvas.ts';
import { showBoardNotice } from '../canvas/notices.ts';
import { handleBoardKey } from './boardKeys.ts';
import { isBoardCovered, isEditingText, isInSidePanel, isLetter, isOnBoardPage } from './isEditableTarget.ts';
import { matchesShortcut } from './shortcuts.ts';

/**
 * Handles keys that are pressed on the board page, in the top bar, or while nothing has the focus. Tab is used to select
 * nodes, so Alt+F10 moves the focus to the selection toolbar, as in other editors.
 */
export function followKeys(canvas: BoardCanvasCore, element: HTMLElement): () => void {
  const isForBoard = (event: KeyboardEvent) =>
    !isBoardCovered(element) &&
    isOnBoardPage(element, event.target) &&
    !(event.target instanceof Element && isForControl(event.target, event));
  /** The tool that is restored when Space is released. */
  let previousTool: string | null = null;
  let isByTab = false;
  const openText = () =>
    element.querySelector<HTMLElement>('[contenteditable="true"], [data-cell] textarea, input[data-own-escape]');
  const resume = () => (openText() ?? element).focus({ preventScroll: true });

  const releaseEditing = canvas.state.subscribe(({ scene }, { scene: before, editing, cells }) => {
    const edited = editing ?? (cells?.selection.mode === 'editing' ? cells.nodeId : null);
    if (edited === null || scene === before || scene.byId.has(edited) || canvas.board.isOwnChange()) return;
    showBoardNotice('canvas:notices.editedTextDeleted', { type: 'warning' });
  });

  const press = (event: KeyboardEvent) => {
    isByTab = event.key === 'Tab';
    if (event.defaultPrevented || !isForBoard(event)) return;
    // Users can reach a button with the Tab key while a text is open. The next letters must not choose tools, and Backspace must
    // not delete the whole text.
    const isForText =
      (event.key !== ' ' && isLetter(event)) || (isErasing(event) && isTextOpen(canvas.state.getState()));
    if (isForText && !isEditingText(event.target) && openText()) {
      resume();
      return;
    }
    if (event.key === ' ' && !isEditingText(event.target)) {
      event.preventDefault();
      if (event.repeat || previousTool !== null) return;
      previousTool = canvas.state.getState().tool;
      canvas.setTool('hand');
    } else if (event.key === 'F10' && event.altKey) {
      event.preventDefault();
      element.querySelector<HTMLElement>('[role="toolbar"] button')?.focus();
    } else if (handleBoardKey(canvas, event)) event.preventDefault();
  };
  const restoreTool = () => {
    if (previousTool !== null) canvas.setTool(previousTool);
    previousTool = null;
  };
  const release = ({ key }: KeyboardEvent) => {
    if (key === ' ') restoreTool();
  };
  // Show the focus outline only after Tab. `:focus-visible` also matches after shortcuts, and the outline would flash
  // around the whole board.
  const arrive = () => element.toggleAttribute('data-reached-by-key', isByTab && element.matches(':focus-visible'));
  const leaveWorkArea = followWorkArea(element, resume);
  // Not on the window: an open tooltip stops Escape before it gets there.
  document.addEventListener('keydown', press);
  addEventListener('keyup', release);
  // If the window loses the focus, it gets no event when Space is released.
  addEventListener('blur', restoreTool);
  element.addEventListener('focus', arrive);
  return () => {
    releaseEditing();
    leaveWorkArea();
    element.removeEventListener('focus', arrive);
    document.removeEventListener('keydown', press);
    removeEventListener('keyup', release);
    removeEventListener('blur', restoreTool);
  };
}

const isErasing = ({ key }: KeyboardEvent) => key === 'Backspace' || key === 'Delete';

/** Returns whether a focused control needs this key for itself. All other keys go to the board. */
function isForControl(target: Element, event: KeyboardEvent): boolean {
  const { key } = event;
  // Users who have clicked an entry of a side panel want to delete or duplicate that entry, and not what is selected on the
  // board.
  if (isInSidePanel(target) && matchesShortcut(event, ['Delete', 'Backspace', 'Mod+D'])) return true;
  return (
    /^( |Enter|Tab|Arrow.*|Home|End)$/.test(key) && target.closest('button, [role="menu"], [role="slider"]') !== null
  );
}

/** A field that waits for the first letter of a chosen cell: until it comes, the keys are the board's. */
export const WAITING_FIELD = 'data-waiting';

/** Also the controls around the board on its page, and a window in which nothing has the focus. */
export function isOnBoardPage(board: HTMLElement, target: unknown): boolean {
  return target === document.body || (target instanceof Node && (board.closest('main') ?? board).contains(target));
}

/** Somebody writes there, so neither keys nor the clipboard are the board's. */
export function isWriting(target: unknown): boolean {
  return isEditableTarget(target) && !(target instanceof Element && target.hasAttribute(WAITING_FIELD));
}

/** True where keys are written and must not mean anything to the board. When in doubt, they are written. */
export function isEditableTarget(target: unknown): boolean {
  try {
    for (
      let node = target as Partial<HTMLElement> | null;
      node;
      node = node.parentNode as Partial<HTMLElement> | null
    ) {
      const name = node.nodeName?.toLowerCase() ?? '';
      if (['input', 'textarea', 'select'].includes(name) || node.isContentEditable) return true;
      const editable = node.getAttribute?.('contenteditable');
      if (typeof editable === 'string' && editable !== 'false') return true;
    }
    return false;
  } catch {
    // An element that cannot be asked belongs to somebody else.
    return true;
  }
}

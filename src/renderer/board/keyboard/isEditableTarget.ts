/** A field that waits for the first letter of a chosen cell: until it comes, the keys are the board's. */
export const WAITING_FIELD = 'data-waiting';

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

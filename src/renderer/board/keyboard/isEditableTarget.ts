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

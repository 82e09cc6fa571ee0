/**
 * Marks the text field of a selected cell or a new shape that is not being edited yet. Until the first letter is typed,
 * its keys go to the board.
 */
export const WAITING_FIELD = 'data-waiting';

/**
 * Fields that need the keys of text editing. Lists, sliders and checkboxes keep the focus after a click, but undo must still
 * work then. A list needs its keys only while it is open.
 */
export const TEXT_FIELD =
  'input:not([type="radio"], [type="checkbox"], [type="range"], [type="color"], [readonly]:not([aria-expanded="true"])), ' +
  'textarea, select, [contenteditable]:not([contenteditable="false"])';

/** Fields that keep the focus after a click, with the keys that they need. All other keys still go to the work area. */
const CHOICE_KEYS: readonly (readonly [string, RegExp])[] = [
  // Users who delete here want to empty the list, and not to remove what is selected in the work area.
  ['input[readonly]:not([aria-expanded="true"])', /^( |Enter|Arrow.*|Home|End|Delete|Backspace)$/],
  ['input:is([type="radio"], [type="range"]), [role="slider"]', /^( |Arrow.*|Home|End)$/],
  ['input:is([type="checkbox"], [type="color"])', /^ $/],
];

/** Returns whether the focused element of an editor's page needs the key, so that it must not act on the work area. */
export function needsKey(target: unknown, key: string): boolean {
  if (!(target instanceof Element)) return false;
  if (target.closest(`${TEXT_FIELD}, [role="dialog"], [role="menu"], [role="listbox"]`)) return true;
  return CHOICE_KEYS.some(([field, keys]) => target.matches(field) && keys.test(key));
}

/** Returns whether the key types text. Keys that an input method handles are reported as "Process". */
export function isLetter({
  key,
  isComposing,
  ctrlKey,
  metaKey,
  altKey,
}: Pick<KeyboardEvent, 'key' | 'isComposing' | 'ctrlKey' | 'metaKey' | 'altKey'>): boolean {
  return isComposing || key === 'Process' || ([...key].length === 1 && !ctrlKey && !metaKey && !altKey);
}

/**
 * Returns whether the target is in the window of the board, which includes the top bar, or whether nothing has the
 * focus. Dialogs and menus are rendered outside of it.
 */
export function isOnBoardPage(board: HTMLElement, target: unknown): boolean {
  const page = board.closest('[data-window]') ?? board.closest('main') ?? board;
  return target === document.body || (target instanceof Node && page.contains(target));
}

/**
 * Returns whether the view of a single image or document covers the board. After a click on the top bar, the focus is outside
 * of that view, but Delete must not remove what is selected behind it.
 */
export function isBoardCovered(board: HTMLElement): boolean {
  return board.querySelector('section[data-own-pointer]') !== null;
}

/** Returns whether the target is in a panel beside the board, such as the list of layers. */
export function isInSidePanel(target: unknown): boolean {
  return target instanceof Element && target.closest('aside') !== null;
}

/** Returns true while the user edits text there. Keys and clipboard events must then not go to the board. */
export function isEditingText(target: unknown): boolean {
  return isEditableTarget(target) && !(target instanceof Element && target.hasAttribute(WAITING_FIELD));
}

/** Returns true for text fields and other editable elements. */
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
    // Some elements, for example of browser extensions, throw when they are read. Assume that they are editable.
    return true;
  }
}

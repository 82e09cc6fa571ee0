/** What the usual keys do in every text field. */
export interface TextField {
  text: string;
  /** The selected characters are between these two. Shift and the arrow keys move `caret`. */
  anchor: number;
  caret: number;
}

/**
 * The type `TextKey` comes from this list, and `pressTextKey` has no default case. A key added
 * here needs a case there too.
 */
export const TEXT_KEYS = [
  'ArrowLeft',
  'ArrowRight',
  'Shift+ArrowLeft',
  'Shift+ArrowRight',
  'Home',
  'End',
  'Control+Home',
  'Control+End',
  'Control+a',
  'Backspace',
  'Delete',
] as const;
type TextKey = (typeof TEXT_KEYS)[number];

/** A field that was opened with its whole text selected. */
export const fieldWith = (text: string): TextField => ({ text, anchor: 0, caret: text.length });

/**
 * `includes` would accept only the listed literals as its argument, so each key is compared
 * instead.
 */
export const isTextKey = (key: string): key is TextKey => TEXT_KEYS.some((known) => known === key);

export const selectedText = ({ text, anchor, caret }: TextField): string =>
  text.slice(Math.min(anchor, caret), Math.max(anchor, caret));

/**
 * Replaces the selection, whichever end the caret is at, and puts the caret after the new text. In
 * `abcd` with anchor 3 and caret 1, adding `X` gives `aXd` with the caret at 2.
 */
export function insertText({ text, anchor, caret }: TextField, added: string): TextField {
  const [start, end] = [Math.min(anchor, caret), Math.max(anchor, caret)];
  return caretAt(text.slice(0, start) + added + text.slice(end), start + added.length);
}

export function pressTextKey(field: TextField, key: TextKey): TextField {
  const { text, anchor, caret } = field;
  const isCollapsed = anchor === caret;
  // Both neighbours stay within the text, so keys at its edges change nothing.
  const [left, right] = [Math.max(0, caret - 1), Math.min(text.length, caret + 1)];
  const end = text.indexOf('\n', caret);
  switch (key) {
    case 'ArrowLeft':
      // With a selection, the arrow only goes to its left edge and doesn't step further.
      return caretAt(text, isCollapsed ? left : Math.min(anchor, caret));
    case 'ArrowRight':
      return caretAt(text, isCollapsed ? right : Math.max(anchor, caret));
    case 'Shift+ArrowLeft':
      return { ...field, caret: left };
    case 'Shift+ArrowRight':
      return { ...field, caret: right };
    case 'Home':
      // `lastIndexOf` treats -1 like 0 and would find a line break at the very start, hence the
      // check for 0. In `ab\ncd` with the caret at 4, the break at 2 gives 3.
      return caretAt(text, caret === 0 ? 0 : text.lastIndexOf('\n', caret - 1) + 1);
    case 'End':
      return caretAt(text, end < 0 ? text.length : end);
    case 'Control+Home':
      return caretAt(text, 0);
    case 'Control+End':
      return caretAt(text, text.length);
    case 'Control+a':
      return fieldWith(text);
    case 'Backspace':
      // Without a selection, the letter before the caret is selected first and then replaced by
      // nothing. At the start of the text that selection is empty.
      return insertText(isCollapsed ? { text, anchor: left, caret } : field, '');
    case 'Delete':
      return insertText(isCollapsed ? { text, anchor: caret, caret: right } : field, '');
  }
}

function caretAt(text: string, caret: number): TextField {
  return { text, anchor: caret, caret };
}

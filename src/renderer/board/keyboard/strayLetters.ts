/**
 * If another user deletes the item in which this user is typing, its text field disappears. The next letters must not
 * act as shortcuts of the board.
 */
import { isEditingText, isLetter } from './isEditableTarget.ts';

/** After this time without a key press, the user has probably noticed that the field is gone. */
const TYPING_PAUSE_MS = 1_000;

let ignoredUntil = 0;
/** The field that got the last letter. Null after any other key or a click, which may have closed the field. */
let typedInto: Element | null = null;

export function ignoreNextLetters(): void {
  ignoredUntil = Date.now() + TYPING_PAUSE_MS;
}

/** Returns true if the key was meant for a field that no longer exists. */
export function isStrayLetter(event: KeyboardEvent): boolean {
  if (isEditingText(event.target)) return false;
  if (typedInto?.isConnected === false && event.target === document.body) ignoreNextLetters();
  typedInto = null;
  if (Date.now() >= ignoredUntil || event.ctrlKey || event.metaKey) return false;
  ignoreNextLetters();
  return true;
}

export function followTypedFields(): () => void {
  const remember = (event: KeyboardEvent) => {
    if (isEditingText(event.target)) typedInto = isLetter(event) ? (event.target as Element) : null;
  };
  const forget = () => {
    typedInto = null;
  };
  // On the window, because a panel that closes with Escape stops the key there.
  addEventListener('keydown', remember, { capture: true });
  addEventListener('pointerdown', forget, { capture: true });
  return () => {
    removeEventListener('keydown', remember, { capture: true });
    removeEventListener('pointerdown', forget, { capture: true });
  };
}

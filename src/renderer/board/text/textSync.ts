/** Synchronizes an open text editor with the board while other users edit the same text. */
import { mergeTexts } from '../../../shared/board/text/mergeTexts.ts';

export interface SyncedEditor {
  read(): string;
  /** Shows text that contains changes of other users. */
  show(text: string): void;
  save(text: string): void;
  /** Returns whether a change is saved only with the next one, or when the editor closes. */
  canWait?(before: string, after: string): boolean;
}

export type TextSync = ReturnType<typeof createTextSync>;

/**
 * Returns a function to call after every input and every change of the stored text, and when the editor closes. `stored` is
 * the text on the board.
 */
export function createTextSync({ read, show, save, canWait = () => false }: SyncedEditor, stored: string) {
  /** The text of the editor at the last synchronization. */
  let shown = read();
  let known = stored;
  /**
   * True while changes of others wait for the input method to finish. Replacing the text earlier would break up a
   * Hangul letter.
   */
  let isBehind = false;
  let hasWaitingChange = false;

  return (stored: string, isComposing: boolean, isClosing = false): void => {
    const mine = read();
    const isForeign = isBehind || stored !== known;
    if (mine === shown && !isForeign) {
      // The user has undone the waiting change, so the box has to fit the old text again.
      if (hasWaitingChange) save(stored);
      hasWaitingChange = false;
      return;
    }
    const isWaiting = !isClosing && canWait(shown, mine);
    hasWaitingChange = isWaiting;
    // The text stays the same, but its box has to fit the editor.
    if (isWaiting) save(stored);
    if (isWaiting && (isComposing || !isForeign)) return;
    const merged = isForeign ? mergeTexts(shown, mine, stored) : mine;
    if (merged !== stored && !isWaiting) save(merged);
    shown = mine;
    known = isWaiting ? stored : merged;
    isBehind = merged !== mine;
    if (!isBehind || isComposing) return;
    show(merged);
    shown = isWaiting ? stored : read();
    isBehind = false;
  };
}

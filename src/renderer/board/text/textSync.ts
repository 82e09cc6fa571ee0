/** Keeps an open editor and the board in step while others write in the same text. */
import { mergeTexts } from '../../../shared/board/text/mergeTexts.ts';

export interface SyncedEditor {
  read(): string;
  /** Takes in what others have written. */
  show(text: string): void;
  save(text: string): void;
}

export type TextSync = ReturnType<typeof createTextSync>;

/** Call the result after every input and every change of the stored text. `stored` is the text as the board has it. */
export function createTextSync({ read, show, save }: SyncedEditor, stored: string) {
  /** The editor's text when it was last compared with the board. */
  let shown = read();
  let known = stored;
  /** Others' words wait until the input method has finished: replacing its text would end a Hangul letter too early. */
  let isBehind = false;

  return (stored: string, isComposing: boolean): void => {
    const mine = read();
    const isForeign = isBehind || stored !== known;
    if (mine === shown && !isForeign) return;
    const merged = isForeign ? mergeTexts(shown, mine, stored) : mine;
    if (merged !== stored) save(merged);
    [shown, known, isBehind] = [mine, merged, merged !== mine];
    if (!isBehind || isComposing) return;
    show(merged);
    [shown, isBehind] = [read(), false];
  };
}

/** The board that the main window shows now. The window hears of items long before it has loaded its first board. */
import type { CarriedItem } from '../carriedItems.ts';

/** Why an item is not on the board; null when it is. */
export type Refusal = string | null;
type PutDown = (item: CarriedItem) => Promise<Refusal>;

let shown: PutDown | null = null;

/** Until the answered function is called. */
export function takeItems(putDown: PutDown): () => void {
  shown = putDown;
  return () => {
    if (shown === putDown) shown = null;
  };
}

export async function putOnShownBoard(item: CarriedItem): Promise<Refusal> {
  return shown ? shown(item) : 'no_open_board';
}

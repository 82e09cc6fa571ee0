/** The board that the main window shows now. The window hears of items long before it has loaded its first board. */
import type { Point } from '../../../shared/board/model.ts';
import type { CarriedItem } from '../carriedItems.ts';

/** Why an item is not on the board; null when it is. */
export type Refusal = string | null;

export interface ShownBoard {
  boardId: string;
  isEditable: () => boolean;
  /** An item of the library, or a file that is here already. Without a point, in a free place of what is seen. */
  putDown: (item: CarriedItem | File, at?: Point) => Promise<Refusal>;
}

let shown: ShownBoard | null = null;

/** Until the returned function is called. */
export function showBoard(board: ShownBoard): () => void {
  shown = board;
  return () => {
    if (shown === board) shown = null;
  };
}

export const shownBoard = (): ShownBoard | null => shown;

export async function putOnShownBoard(item: CarriedItem): Promise<Refusal> {
  return shown ? shown.putDown(item) : 'no_open_board';
}

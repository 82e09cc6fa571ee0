/** The board that the main window shows. Items can arrive long before the window has loaded its first board. */

import type { Point } from '../../../shared/board/model.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import type { DraggedItem } from '../draggedItems.ts';

/** The reason why an item was not added to the board, or null if it was added. */
export type Refusal = string | null;

export interface ShownBoard {
  boardId: ProjectId;
  isEditable: () => boolean;
  /** Keeps the board open until the work has finished, even if the user opens another board of the project. */
  keepOpen: <Result>(work: () => Promise<Result>) => Promise<Result>;
  /**
   * Adds a library item or a local file. Without a point, it is placed in a free part of the view. `merge` is the key of
   * the pending addition that it belongs to.
   */
  putDown: (item: DraggedItem | File, at?: Point, merge?: string) => Promise<Refusal>;
  /** Adds an item of the online library in a free part of the view, together with others that are requested with it. */
  copyOnlineItem: (itemId: string) => Promise<Refusal>;
}

let shown: ShownBoard | null = null;

/** Registers the board until the returned function is called. */
export function showBoard(board: ShownBoard): () => void {
  shown = board;
  return () => {
    if (shown === board) shown = null;
  };
}

export const shownBoard = (): ShownBoard | null => shown;

export async function putOnShownBoard(item: DraggedItem): Promise<Refusal> {
  return shown ? shown.putDown(item) : 'no_open_board';
}

/** Pages, sheets and slide documents that were deleted and can still come back. */
import type { Call } from './form.ts';

export type BoardItemKind = 'page' | 'sheet' | 'slides';

export interface TrashedItem {
  kind: BoardItemKind;
  id: string;
  boardId: string;
  title: string;
  deletedAt: string | null;
  restoreUntil: string | null;
  teamBoard: boolean;
}

type Failure = { success: false; error: string };

export interface ItemTrashCalls {
  /** Of up to 200 boards. */
  'item-trash:list': Call<{ boardIds: readonly string[] }, { success: true; items: readonly TrashedItem[] } | Failure>;
  'item-trash:restore': Call<{ kind: BoardItemKind; itemId: string }, { success: true } | Failure>;
}

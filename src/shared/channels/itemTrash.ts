/** Deleted documents that can still be restored. */
import type { ProjectId } from '../ids.ts';
import type { DrawingRequest } from './drawingDocument.ts';
import type { Call } from './form.ts';

export type BoardItemKind = 'page' | 'sheet' | 'slides';

export interface TrashedItem {
  kind: BoardItemKind;
  id: string;
  boardId: ProjectId;
  title: string;
  deletedAt: string | null;
  restoreUntil: string | null;
  teamBoard: boolean;
}

type Failure = { success: false; error: string };

export interface ItemTrashCalls {
  /** Accepts up to 200 boards. */
  'item-trash:list': Call<{ boardIds: readonly string[] }, { success: true; items: readonly TrashedItem[] } | Failure>;
  /** Slides also need their document space. */
  'item-trash:restore': Call<
    { kind: BoardItemKind; itemId: string } & Partial<DrawingRequest>,
    { success: true } | Failure
  >;
}

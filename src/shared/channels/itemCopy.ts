/** Copies of pages, sheets and slide documents. */
import type { DrawingRequest } from './drawingDocument.ts';
import type { Call } from './form.ts';
import type { BoardItemKind } from './itemTrash.ts';

export type { DrawingSpace as DocumentSpace } from '../drawing/drawingDocument.ts';

export interface ItemCopyRequest extends Partial<DrawingRequest> {
  kind: BoardItemKind;
  itemId: string;
  targetBoardId: string;
  /** Null keeps the name of the original. */
  title: string | null;
}

export interface CopiedItem {
  kind: BoardItemKind;
  id: string;
  boardId: string;
  title: string;
  teamBoard: boolean;
}

export type ItemCopyAnswer = { success: true; item: CopiedItem } | { success: false; error: string };

export interface ItemCopyCalls {
  /** Copies an item to its own board or to another board of the same owner. Slides also need their document space. */
  'item-copy:copy': Call<ItemCopyRequest, ItemCopyAnswer>;
}

/** Copies of pages, sheets and slide documents. */
import type { ProjectId } from '../ids.ts';
import type { DrawingRequest } from './drawingDocument.ts';
import type { Call } from './form.ts';
import type { BoardItemKind } from './itemTrash.ts';

export type { DrawingSpace as DocumentSpace } from '../drawing/drawingDocument.ts';

export interface ItemCopyRequest extends Partial<DrawingRequest> {
  kind: BoardItemKind;
  itemId: string;
  targetBoardId: ProjectId;
  /** Null keeps the name of the original. */
  title: string | null;
}

export interface CopiedItem {
  kind: BoardItemKind;
  id: string;
  boardId: ProjectId;
  title: string;
  teamBoard: boolean;
}

export type ItemCopyAnswer = { success: true; item: CopiedItem } | { success: false; error: string };

/** The documents of copied cards: pages, sheets, slides, office files and files of the library. */
export interface CardDocuments {
  expectedUserId: string;
  documentIds: readonly string[];
  sourceBoardId: ProjectId;
  targetBoardId: ProjectId;
}

export interface SharedFiles {
  expectedUserId: string;
  boardId: ProjectId;
  assetIds: readonly string[];
  imageDocumentIds: readonly string[];
}

type Failure = { success: false; error: string };
export type CardDocumentsAnswer = { success: true; newIds: Readonly<Record<string, string>> } | Failure;

export interface ItemCopyCalls {
  /** Copies an item to its own board or to another board of the same owner. Slides also need their document space. */
  'item-copy:copy': Call<ItemCopyRequest, ItemCopyAnswer>;
  /**
   * Copies the documents of pasted cards to another project. Documents that no longer exist, or that the account can't
   * read, are missing from `newIds`. Repeated requests with the same key make no second copy. Slides lose their review
   * comments. `newNodeIds` contains the new ids of pasted images by old id, if the
   * documents are slides that were drawn on them.
   */
  'item-copy:copy-documents': Call<
    CardDocuments & {
      key: string;
      newNodeIds?: Readonly<Record<string, string>>;
    },
    CardDocumentsAnswer
  >;
  /** Gives the account its own copies of what colleagues have added to a shared project. */
  'item-copy:keep-shared-files': Call<SharedFiles, { success: true } | Failure>;
}

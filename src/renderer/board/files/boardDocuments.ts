/** The one way in which documents reach a board: they are stored first, and then stand on it as nodes. */
import type { StoreApi } from 'zustand/vanilla';
import type { BoardDocumentKind } from '../../../shared/board/assets/boardDocuments.ts';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Point } from '../../../shared/board/model.ts';

/** "waiting" goes on by itself, "failed" when somebody asks for it. */
export type DocumentUploadState = 'uploading' | 'waiting' | 'failed';

export interface ArrivingDocument extends Rect {
  /** Of the node that it will be. */
  id: string;
  fileName: string;
  kind: BoardDocumentKind;
  sizeBytes: number;
  state: DocumentUploadState;
  /** Why it failed, where more is known than that. */
  failure: unknown;
}

export interface BoardDocuments {
  readonly arriving: StoreApi<readonly ArrivingDocument[]>;
  /**
   * Side by side about this point. Returns how many files have no place on this computer, and so cannot be sent. Only the
   * program's own files need `placeOf`.
   */
  bring(files: readonly File[], about: Point, placeOf?: (file: File) => string): number;
  retry(id: string): void;
  /** What was sent of it is taken back. */
  giveUp(id: string): void;
}

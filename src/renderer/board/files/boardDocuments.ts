/** The interface through which documents are added to a board. A document is uploaded first and then becomes a node. */
import type { StoreApi } from 'zustand/vanilla';
import type { BoardDocumentKind } from '../../../shared/board/assets/boardDocuments.ts';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Point } from '../../../shared/board/model.ts';

/** A "waiting" upload is retried automatically, a "failed" one only when the user asks for it. */
export type DocumentUploadState = 'uploading' | 'waiting' | 'failed';

export interface ArrivingDocument extends Rect {
  /** The id of the future node. */
  id: string;
  fileName: string;
  kind: BoardDocumentKind;
  sizeBytes: number;
  state: DocumentUploadState;
  /** The error, if it is known. */
  failure: unknown;
  /** The merge key of its undo step. */
  merge: string;
}

export interface BringOptions {
  /** Needed only for files that the program itself has created. */
  placeOf?: ((file: File) => string) | undefined;
  /** The merge key of the undo step. By default, each document gets its own step. */
  merge?: string | undefined;
}

export interface BoardDocuments {
  readonly arriving: StoreApi<readonly ArrivingDocument[]>;
  /**
   * Uploads files and places their cards at the given positions. Returns how many files can't be uploaded because they have
   * no path on this computer.
   */
  bring(files: readonly File[], positionOf: (file: File) => Point, options?: BringOptions): number;
  retry(id: string): void;
  /** Cancels the upload and deletes the data that was already sent. Returns the file if it was added in this window. */
  giveUp(id: string): File | undefined;
}

/** Counts the documents that are still on their way. Failed ones wait for the user. */
export function countUnfinished(arriving: readonly ArrivingDocument[]): number {
  return arriving.filter(({ state }) => state !== 'failed').length;
}

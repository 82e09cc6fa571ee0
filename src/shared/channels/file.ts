import type {
  BoardDocumentCompletion,
  BoardDocumentCompletionAnswer,
  BoardDocumentImportRequest,
  BoardDocumentUpload,
} from '../board/assets/boardDocuments.ts';
import type { Call } from './form.ts';

/** A file that the user chose. */
export type OpenedFileEntry = {
  name: string;
  /** Lower case, without the dot. */
  ext: string;
  /** The same for all files of one selection. */
  selectionTiming: { selectedAtEpochMs: number };
} & ({ bytes: Uint8Array } | { sourcePath: string });

/** What is asked of a stored presentation: these pages of it, for that node of the board. */
export interface PresentationExtractRequest {
  explicit: true;
  fromPage: number;
  kind: 'ppt' | 'pptx';
  operationKey: string;
  revision: number;
  sourceAssetId: string;
  sourceBoardId: string;
  sourceFileNodeId: string;
  state: string;
  toPage: number;
}

export interface PresentationPdf {
  buffer: ArrayBuffer | Uint8Array;
  /** Ends in ".pdf". */
  name: string;
  converter: 'powerpoint' | 'libreoffice';
  /** Why the first program did not do it. */
  fallbackReason: string | null;
}

/**
 * Paths are those of the program's own files, or of files that the user chose. The two openers answer an error text, empty
 * when it went well.
 */
export interface FileCalls {
  'read-local-file': Call<string, { success: true; buffer: Uint8Array } | { success: false; error: string }>;
  'open-containing-folder': Call<string, string>;
  'open-path': Call<string, string>;
  /** Documents are answered by their path and read where they are needed. */
  'open-files': Call<{ imagesOnly?: boolean } | undefined, OpenedFileEntry[]>;
  'open-ppt': Call<undefined, string | null>;
  /** The calls about documents and presentations answer plainly; what goes wrong rejects them, with its code. */
  'board-document:import-source': Call<BoardDocumentImportRequest, BoardDocumentUpload>;
  'board-document:complete-source': Call<BoardDocumentCompletion, BoardDocumentCompletionAnswer>;
  'board-document:convert-presentation': Call<
    { request: PresentationExtractRequest; sharedBoardId: string | null },
    { buffer: ArrayBuffer }
  >;
  /** Returns the path of the copy, which the later calls name. */
  'ppt:stage-local-file': Call<{ sourcePath: string; name?: string }, string>;
  'ppt:create-temp': Call<{ name?: string }, string>;
  'ppt:append-temp': Call<{ filePath: string; chunk: Uint8Array }, { ok: true; bytesWritten: number }>;
  'ppt:discard-temp': Call<{ filePath: string }, { ok: true }>;
  'ppt:convert-to-pdf': Call<{ filePath: string }, PresentationPdf>;
}

import type {
  BoardDocumentCompletion,
  BoardDocumentCompletionAnswer,
  BoardDocumentImportRequest,
  BoardDocumentUpload,
} from '../board/assets/boardDocuments.ts';
import type { ProjectId } from '../ids.ts';
import type { Call } from './form.ts';

/** A file that the user chose. */
export type OpenedFileEntry = {
  name: string;
  /** Lower case, without the dot. */
  ext: string;
  /** The same for all files that were selected together. */
  selectionTiming: { selectedAtEpochMs: number };
} & ({ bytes: Uint8Array } | { sourcePath: string });

/** Extracts these pages of a stored presentation for a node of the board. */
export interface PresentationExtractRequest {
  explicit: true;
  fromPage: number;
  kind: 'ppt' | 'pptx';
  operationKey: string;
  revision: number;
  sourceAssetId: string;
  sourceBoardId: ProjectId;
  sourceFileNodeId: string;
  state: string;
  toPage: number;
}

export interface PresentationPdf {
  buffer: ArrayBuffer | Uint8Array;
  /** Must end in ".pdf". */
  name: string;
  converter: 'powerpoint' | 'libreoffice';
  /** Why the preferred converter couldn't be used. */
  fallbackReason: string | null;
  /** True if the presentation has linked images or other content that is stored elsewhere. It isn't loaded. */
  hasMissingLinks: boolean;
}

/**
 * Paths must belong to the program or to files that the user has chosen. "open-containing-folder" and "open-path"
 * return an error message, or an empty string if they succeeded.
 */
export interface FileCalls {
  'read-local-file': Call<string, { success: true; buffer: Uint8Array } | { success: false; error: string }>;
  'open-containing-folder': Call<string, string>;
  'open-path': Call<string, string>;
  /** For documents, only the path is returned. They are read when they are needed. */
  'open-files': Call<{ imagesOnly?: boolean } | undefined, OpenedFileEntry[]>;
  'open-ppt': Call<undefined, string | null>;
  /** The calls for documents and presentations reject with an error code if they fail. */
  'board-document:import-source': Call<BoardDocumentImportRequest, BoardDocumentUpload>;
  'board-document:complete-source': Call<BoardDocumentCompletion, BoardDocumentCompletionAnswer>;
  /** Deletes the copy of a file that its upload no longer needs. */
  'board-document:forget-source': Call<{ operationKey: string }, void>;
  'board-document:convert-presentation': Call<
    { request: PresentationExtractRequest; sharedBoardId: string | null },
    { buffer: ArrayBuffer; hasMissingLinks: boolean }
  >;
  /** Copies the file and returns the path of the copy, which the following calls need. */
  'ppt:stage-local-file': Call<{ sourcePath: string; name?: string }, string>;
  'ppt:create-temp': Call<{ name?: string }, string>;
  'ppt:append-temp': Call<{ filePath: string; chunk: Uint8Array }, { ok: true; bytesWritten: number }>;
  'ppt:discard-temp': Call<{ filePath: string }, { ok: true }>;
  'ppt:convert-to-pdf': Call<{ filePath: string }, PresentationPdf>;
}

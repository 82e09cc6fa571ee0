/**
 * Word, Hangul, Excel and PowerPoint files of projects. They are edited in other programs, and the server stores every
 * version.
 */
import type { ProjectId } from '../ids.ts';
import type { OfficeFileKind } from '../office/officeFiles.ts';
import type { Call } from './form.ts';

/** The server's record of a file. */
export interface OfficeFileRecord {
  id: string;
  boardId: ProjectId;
  kind: OfficeFileKind;
  /** The name without its extension. */
  title: string;
  /** Increases by one with every saved version. */
  version: number;
  sizeBytes: number;
  sha256: string;
}

/** A file in the lists of a project. */
export interface OfficeFileRow {
  id: string;
  title: string;
  kind: OfficeFileKind;
  sizeBytes: number | null;
  hasPreview: boolean;
  updatedAt: string | null;
}

/** A file in the lists on the home screen. */
export interface OfficeHomeRow {
  id: string;
  boardId: ProjectId;
  title: string;
  hasPreview: boolean;
  updatedAt: string;
  /** Missing in the list of Excel files. */
  kind?: OfficeFileKind;
}

/** Edits that an office program has saved after the program had closed, or without a connection. */
export interface UnsyncedOfficeEdit {
  fileId: string;
  title: string;
  /** The local path of the edited copy. */
  path: string;
  savedAt: string;
}

/** A file that was created outside of the program and has no card on its board yet. */
export type PendingOfficeFile = Pick<OfficeFileRow, 'id' | 'title' | 'kind'>;

export type ConvertedSheet = 'csv' | 'xlsm' | 'xls' | 'ods';
export type OfficeEmbedCommand = 'save' | 'saveAs' | 'exportPdf' | 'print';

/** An area of the page in CSS pixels. */
export interface AreaRect {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** The state of a file that this window has opened. */
export type OfficeFileState = {
  fileId: string;
  version: number;
  /** True if another person is editing the file. Changes to this copy are never uploaded. */
  readOnly: boolean;
  /** The reason why changes are no longer uploaded although the editor is still open. */
  stopped: string | null;
} & (
  | { opened: true }
  | { saving: true }
  | { saved: true }
  | { error: string }
  /**
   * `keptCopy` is the path of a copy with changes that the server doesn't have. `otherFile` is a file that the user has
   * saved next to the copy. With `appQuit`, the editor is still open.
   */
  | { closed: true; keptCopy: string | null; otherFile?: string; appQuit?: true }
);

/**
 * How the user ends editing: by closing the editor, or with a button if the program can't detect when the editor
 * closes.
 */
export type OfficeEditing = 'editor' | 'button';

export type OfficeFailure = {
  success: false;
  error: string;
  /**
   * Why the file isn't supported: it has a password, contains macro sheets, is damaged, or its content doesn't match
   * its extension.
   */
  reason?: 'encrypted' | 'macros' | 'damaged' | 'type';
};
type Answer<Success = object> = ({ success: true } & Success) | OfficeFailure;
type OfFile = { fileId: string };
type OfBoard = { boardId: ProjectId };
/**
 * Creates an empty file, or one with the blocks of a page. `skipped` is the number of blocks that can't be converted.
 */
type NewDocument = OfBoard & {
  title: string;
  blocks?: unknown;
  /** The images of the blocks, by block id. */
  pictures?: readonly { id: string; bytes: Uint8Array }[];
};
type GivenFile = { name: string } & ({ bytes: Uint8Array } | { path: string });
type HomeList = {
  boardIds: readonly string[];
  /** The last row of the previous page. */
  before?: { id: string; updatedAt: string } | null;
  limit?: number;
};
type Embedded = { embedded: true; title: string; kind: OfficeFileKind };

/** True if the file has linked images or other content that is stored elsewhere. It isn't loaded. */
type WithLinks = { hasMissingLinks?: boolean };

export type OfficeImportAnswer = Answer<{ file: OfficeFileRecord; converted?: ConvertedSheet } & WithLinks>;
export type OfficeOpenAnswer = Answer<
  | (OfFile & { version: number; readOnly: boolean; editing: OfficeEditing } & WithLinks & Partial<Embedded>)
  | ({ alreadyOpen: true; readOnly: boolean; editing: OfficeEditing } & Partial<Embedded>)
>;

export interface OfficeFilesCalls {
  /** The user chooses a file in the system's dialog. */
  'office-files:import': Call<OfBoard & { accept?: 'document' | 'sheet' | 'slides' }, OfficeImportAnswer>;
  /**
   * Imports a dropped file by its path, or a file that the window has created. Older spreadsheets are converted to
   * xlsx.
   */
  'office-files:import-bytes': Call<OfBoard & GivenFile, OfficeImportAnswer>;
  /**
   * Returns the edits of all files, of one file, or of a project, that were saved when nothing could upload them. Those of a
   * project include open files whose last save could not be uploaded.
   */
  'office-files:unsynced-edits': Call<Partial<OfFile & OfBoard>, Answer<{ edits: readonly UnsyncedOfficeEdit[] }>>;
  /**
   * Uploads them as the next version. With `newTitle`, adds them as a separate file, for when the file has been changed
   * elsewhere or deleted. `boardId` is the project for it, if the user has lost access to that of the file.
   */
  'office-files:use-edits': Call<
    OfFile & { newTitle?: string; boardId?: ProjectId },
    Answer<{ file: OfficeFileRecord }>
  >;
  /** Keeps the edits on this computer, but returns them as unsynced only after another save. */
  'office-files:dismiss-edits': Call<OfFile, Answer>;
  'office-files:create-hwpx': Call<NewDocument, Answer<{ file: OfficeFileRecord; skipped?: number }>>;
  'office-files:create-docx': Call<NewDocument, Answer<{ file: OfficeFileRecord; skipped?: number }>>;
  'office-files:open': Call<OfFile & { embed?: boolean }, OfficeOpenAnswer>;
  /** For editors whose closing can't be detected. The last save is uploaded first. */
  'office-files:finish': Call<OfFile, Answer>;
  /** With `draw`, a new preview is drawn, because the server has none. That can take several seconds. */
  'office-files:preview': Call<
    OfFile & { draw?: boolean },
    Answer<{ file: OfficeFileRecord; previewDataUrl: string | null }>
  >;
  'office-files:pending-placements': Call<OfBoard, Answer<{ files: readonly PendingOfficeFile[] }>>;
  'office-files:mark-placed': Call<
    OfBoard & { fileIds: readonly string[]; cardRemoved?: boolean },
    Answer<{ placed: number }>
  >;
  /** Null hides the editor. */
  'office-files:embed-bounds': Call<OfFile & { rect: AreaRect | null }, Answer>;
  'office-files:embed-close': Call<OfFile, Answer<{ ok: boolean }>>;
  'office-files:embed-command': Call<OfFile & { name: OfficeEmbedCommand }, Answer<{ sent: boolean }>>;
  'office-files:list': Call<OfBoard, Answer<{ files: readonly OfficeFileRow[]; more: boolean }>>;
  'office-files:list-excel': Call<HomeList, Answer<{ files: readonly OfficeHomeRow[]; more: boolean }>>;
  'office-files:list-home-docs': Call<HomeList, Answer<{ files: readonly OfficeHomeRow[]; more: boolean }>>;
  'office-files:rename': Call<OfFile & { title: string }, Answer<{ file: OfficeFileRow }>>;
  /** Saves the current version where the user chooses. */
  'office-files:download': Call<OfFile, Answer>;
  /** Returns a presentation to convert it to slides, or a Word or Hangul file to convert it to a page. */
  'office-files:read': Call<
    OfFile & OfBoard & { target?: 'slides' | 'page' },
    Answer<{ name: string; kind: OfficeFileKind; bytes: Uint8Array<ArrayBuffer> }>
  >;
  /** Permanently deletes the file, because there is no trash for office files. */
  'office-files:delete': Call<OfFile, Answer>;
  'office-files:copy': Call<
    OfFile & { targetBoardId: ProjectId; title?: string | null },
    Answer<{ file: PendingOfficeFile & OfBoard }>
  >;
}

export interface OfficeFilesEvents {
  'office-files:state': OfficeFileState;
}

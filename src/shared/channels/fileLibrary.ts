import type { ProjectId } from '../ids.ts';
import type { Call } from './form.ts';

/** The account for which the window was opened. Calls from an earlier sign-in are rejected. */
export interface LibraryScope {
  userId: string | null;
  generation: number;
}

/** All calls in this group return this. They never reject. */
export type LibraryAnswer<Value> = { ok: true; value: Value } | { ok: false; code: string };

export type UploadState =
  | 'queued'
  | 'checking'
  | 'preparing'
  | 'uploading'
  | 'completing'
  | 'cancel_requested'
  | 'registered'
  | 'cancelled'
  | 'paused'
  | 'failed';

export interface UploadRow {
  id: string;
  boardId: ProjectId;
  /** Missing if the upload runs on another computer. */
  boardName?: string;
  fileName: string;
  sizeBytes: number;
  bytes: number;
  /** "remote_upload" means that another computer is uploading the file. */
  state: UploadState | 'remote_upload';
  errorCode: string | null;
  createdAt?: string;
  /** How much of the file has been read while its checksum is calculated. */
  checkedBytes?: number;
  canCancel: boolean;
  canPause: boolean;
  canResume: boolean;
  canDismiss: boolean;
}

export interface DownloadRow {
  id: string;
  fileName: string;
  boardId: ProjectId;
  boardName: string;
  state: 'queued' | 'checking' | 'downloading' | 'publishing' | 'registered' | 'failed' | 'cancelled';
  bytes: number;
  /** 0 until the server has returned the size. */
  sizeBytes: number;
  errorCode: string | null;
  canCancel: boolean;
  canDismiss: boolean;
  canShow: boolean;
}

export interface FileLibrarySnapshot {
  scope: LibraryScope;
  transfers: UploadRow[];
  downloads: DownloadRow[];
}

/** The numbers show how many of the chosen files were not added, and why. */
export interface UploadAnswer {
  ids: string[];
  unsupported?: number;
  skipped?: number;
  office?: number;
  slides?: number;
  images?: number;
  /** Files that did not fit into the list of transfers. */
  full?: number;
  /** The name of the first of them. Files are added in their order, so the user can continue from there. */
  firstLeftOut?: string;
  /** The names of all files that were not added. */
  leftOut?: string[];
}

export interface LibraryView {
  state: 'loading' | 'ready' | 'failed' | 'cancelled';
  bytes: number;
  sizeBytes: number;
  url: string | null;
  mime: string | null;
  errorCode: string | null;
}

/** "reselect" asks for the source file again. "restart" uploads its current version instead of the one before. */
export type LibraryFileAction = 'cancel' | 'pause' | 'resume' | 'restart' | 'dismiss' | 'reselect' | 'show';
export type LibraryImportKind = 'pdf' | 'ppt' | 'pptx' | 'xlsx' | 'xlsm';

interface Target {
  scope: LibraryScope;
  boardId: ProjectId;
  boardName?: string;
}
type UploadTarget = Target & { categoryId: string | null };
type Cancelled = { cancelled: true };
type LibraryCall<Argument, Value> = Call<Argument, LibraryAnswer<Value>>;

export interface FileLibraryCalls {
  'file-library:snapshot': LibraryCall<{ userId: string; watching?: boolean }, FileLibrarySnapshot>;
  'file-library:request': LibraryCall<{ scope: LibraryScope; action: string; body: object }, unknown>;
  'file-library:pick-upload': LibraryCall<UploadTarget, UploadAnswer>;
  'file-library:drop-upload': LibraryCall<
    /** `names` contains the names of files that get another name in the library, by their path. */
    UploadTarget & { paths: readonly string[]; names?: Readonly<Record<string, string>> },
    UploadAnswer
  >;
  'file-library:action': LibraryCall<
    { scope: LibraryScope; id: string; action: LibraryFileAction },
    { shown: true } | null
  >;
  'file-library:download': LibraryCall<
    Target & { id: string; fileName: string; open?: boolean; waitForCheck?: boolean },
    { accepted: true; opening?: true } | Cancelled
  >;
  'file-library:download-many': LibraryCall<
    Target & { items: readonly { id: string; fileName: string; boardId?: ProjectId; boardName?: string }[] },
    { ids: string[] } | Cancelled
  >;
  'file-library:read-for-markup': LibraryCall<
    Target & { id: string; kind?: LibraryImportKind },
    { bytes: Uint8Array; kind: LibraryImportKind }
  >;
  'file-library:view-open': LibraryCall<
    Target & { id: string; fileName: string; fillPreview?: boolean },
    { viewId: string; kind: string }
  >;
  'file-library:view-status': LibraryCall<{ scope: LibraryScope; viewId: string }, LibraryView>;
  'file-library:view-cancel': LibraryCall<{ scope: LibraryScope; viewId: string }, Cancelled>;
  'file-library:previews': LibraryCall<
    { userId: string; items: readonly { boardId: ProjectId; id: string }[]; cachedOnly?: boolean },
    { ready: { id: string; url: string }[] }
  >;
}

import type { BoardCanvasEntry, BoardRecord, ProjectRecord } from '../board/records.ts';
import type { Call } from './form.ts';
import type {
  OfAccount,
  OfKnownAccount,
  ProjectOperationResult,
  ProjectRefusal,
  ProjectSuccess,
  ProjectWarning,
} from './projectAnswers.ts';

export interface ReadProjectsOptions extends OfAccount {
  /** Ask the server or fail: never this computer's copy. */
  forceRemote?: boolean;
  /** Append the folder of boards that others shared with the account. */
  includeShared?: boolean;
  /** That folder alone. Needs `expectedUserId`, as `allowTeam` does. */
  sharedOnly?: boolean;
  allowTeam?: boolean;
}

export interface ReadBoardOptions extends OfAccount {
  boardId: string;
  /** The canvas to open; the first one unless given, or when it is gone. */
  canvasId?: string | null;
  forceRemote?: boolean;
  allowShared?: boolean;
  allowTeam?: boolean;
}

export interface ProjectCatalogReceipt {
  projectId: string;
  name: string;
  isDefault: boolean;
  ownerUserId: string;
  workspaceId: string;
  folderId: string;
  createdAt: string;
  updatedAt: string;
  /** The server held this folder before the call. */
  alreadyExisted: boolean;
}

export interface FolderStats {
  boardCount: number;
  nodeCount: number;
  updatedAt: string;
}

export interface BoardListSummary {
  boardId: string;
  calendar: number;
  gantt: number;
  /** Null: the user may not count them. */
  docs: number | null;
  sheets: number | null;
  slides: number | null;
  boards: number | null;
  officeDocs: number | null;
  next: { kind: 'event' | 'task'; title: string; start: string } | null;
}

/** "unavailable": the server is older than the figure. */
export type FiguresAnswer<Figure> = ProjectOperationResult<{ status: 'ok' | 'unavailable'; boards: Figure[] }>;

export type BoardCanvasListResult =
  | { success: true; boardId: string; revision: number; canvases: BoardCanvasEntry[]; canvasId?: string }
  | { success: false; error: string; code?: string; revision?: number; canvases?: BoardCanvasEntry[] };

/** What a copy left out, by kind. */
export type CopySkips = Record<'office' | 'document' | 'ghost' | 'invalid' | 'library', number>;
export type CopyCounts = Record<'pages' | 'sheets' | 'slides' | 'library' | 'canvases' | 'office', number>;

export interface CopyRefusal {
  success: false;
  error: string;
  code?: string;
  limit?: number;
}

export type ProjectCopyResult =
  | {
      success: true;
      boardId: string;
      title: string;
      canvases: BoardCanvasEntry[];
      /** The server had made this copy before. */
      replay: boolean;
      counts: CopyCounts;
      skipped: CopySkips;
    }
  | CopyRefusal;

export type BoardCopyResult =
  | {
      success: true;
      boardId: string;
      canvasId: string;
      revision: number;
      canvases: BoardCanvasEntry[];
      replay: boolean;
      skipped: CopySkips;
    }
  | CopyRefusal;

export interface DeletedProject {
  projectId: string;
  targetProjectId?: string;
  movedBoards?: number | null;
  boardCount?: number | null;
  nodeCount?: number | null;
  /** The folders must be read again from the server. */
  requiresRemoteReload?: boolean;
  deleteReceiptConfirmed?: boolean;
  localCacheComplete?: boolean;
  warnings?: ProjectWarning[];
}

export interface DeletedBoard {
  boardId: string;
  projectId?: string | null;
  boardCount?: number;
  nodeCount?: number;
  alreadyDeleted?: boolean;
  requiresRemoteReload?: boolean;
}

export interface BoardMetadataChange extends OfAccount {
  boardId: string;
  /** The revision that the page last saw. Metadata and bodies share it, so adopt the answered one. */
  expectedRevision: number;
  /** The folder that the row lies in. */
  projectId?: string;
  name?: string;
  starred?: boolean;
  unsaved?: boolean;
  thumbnailAssetId?: string | null;
  lastOpenedAt?: string | number | null;
  /** Both of these make the change a move. */
  fromProjectId?: string;
  toProjectId?: string;
}

export interface ChangedBoard {
  boardId: string;
  affectedProjectIds: string[];
  stats: (FolderStats & { projectId: string })[];
  operation?: 'metadata' | 'move';
  revision?: number | null;
  updatedAt?: string;
  currentProjectId?: string | null;
  currentBoardFolderId?: string | null;
  currentRealProjectId?: string | null;
  referencesSyncedRevision?: number | null;
  cacheSkippedAccountChanged?: boolean;
  warnings?: ProjectWarning[];
}

/** Where the server holds the row, told with a refusal for an older revision or another folder. */
export interface StaleBoardFacts {
  serverRevision?: number | null;
  serverUpdatedAt?: string | null;
  currentProjectId?: string | null;
  currentBoardFolderId?: string | null;
  currentRealProjectId?: string | null;
}

interface CanvasCopyRequest extends OfAccount {
  sourceBoardId: string;
  /** The canvas to copy. */
  canvasId: string;
  targetBoardId: string;
  name: string;
  /** Put behind the name where it is taken. */
  copySuffix?: string | null;
  /** Name it, and a repeated request never makes a second copy. */
  newCanvasId?: string | null;
  sourceSharingMode?: unknown;
  team?: boolean;
}

interface ProjectCopyRequest extends OfAccount {
  sourceBoardId: string;
  title: string;
  /** The key of a personal copy, as `requestId` is of a team's. */
  newBoardId?: string | null;
  requestId?: string | null;
  sourceSharingMode?: unknown;
  team?: boolean;
}

export interface ProjectCalls {
  'project:create-catalog': Call<
    OfKnownAccount & { projectId: string; name: string },
    ProjectOperationResult<{
      source: 'supabase';
      durable: true;
      catalog: ProjectCatalogReceipt;
      warnings: ProjectWarning[];
    }>
  >;
  /** Rows without bodies. The answer does not tell whether it came from the server. */
  'project:get-all': Call<ReadProjectsOptions | undefined, ProjectRecord[] | ProjectRefusal>;
  'project:get-by-id': Call<string, ProjectRecord | null>;
  /**
   * Without `forceRemote` the board may be this computer's copy, whose body can be older than its revision: show it, but
   * never save it. Rejected when the server cannot be read.
   */
  'project:get-board-detail': Call<ReadBoardOptions, BoardRecord | ProjectRefusal | null>;
  'project:create-board-canvas': Call<
    OfAccount & { boardId: string; name: string; canvasId?: string | null },
    BoardCanvasListResult | ProjectRefusal
  >;
  'project:rename-board-canvas': Call<
    OfAccount & { boardId: string; canvasId: string; name: string },
    BoardCanvasListResult | ProjectRefusal
  >;
  'project:reorder-board-canvases': Call<
    OfAccount & { boardId: string; canvasIds: string[] },
    BoardCanvasListResult | ProjectRefusal
  >;
  'project:trash-board-canvas': Call<
    OfAccount & { boardId: string; canvasId: string; expectedRevision: number },
    BoardCanvasListResult | ProjectRefusal
  >;
  'project:read-board-canvas-thumbnails': Call<
    OfAccount & { boardId: string },
    ProjectOperationResult<{ boardId: string; thumbnails: { canvasId: string; assetId: string }[] }>
  >;
  'project:copy-board-canvas': Call<CanvasCopyRequest, BoardCopyResult | ProjectRefusal>;
  'project:duplicate': Call<ProjectCopyRequest, ProjectCopyResult | ProjectRefusal>;
  /** A refusal leaves open whether a board is deleted; it never means that none is. */
  'project:list-deleted-board-ids': Call<
    OfKnownAccount & { boardIds: string[] },
    ProjectOperationResult<{ source: 'remote'; boardIds: string[]; hiddenBoardIds: string[] }>
  >;
  /** The folder's boards move to the target, or else to the default folder. */
  'project:delete': Call<
    OfAccount & { projectId: string; targetProjectId?: string | null },
    ProjectOperationResult<DeletedProject>
  >;
  'project:delete-board': Call<
    OfAccount & { boardId: string; mutationId?: string | null },
    ProjectOperationResult<DeletedBoard>
  >;
  'project:update-board-metadata': Call<
    BoardMetadataChange,
    (ProjectSuccess & ChangedBoard) | (ProjectRefusal & StaleBoardFacts)
  >;
  'project:update-project-metadata': Call<
    OfAccount & {
      projectId: string;
      name?: string;
      thumbnailAssetId?: string | null;
      lastOpenedAt?: string | number | null;
    },
    ProjectOperationResult<{ projectId: string; updatedAt: string }>
  >;
  'project:update-stats': Call<string, ProjectOperationResult<FolderStats>>;
  'project:migrate-from-localstorage': Call<
    OfKnownAccount & { projects?: readonly object[]; currentProjectId?: string | null; currentBoardId?: string | null },
    | (ProjectSuccess & { skipped: boolean; imported: number; boardsImported?: number })
    | (ProjectRefusal & { imported?: 0 })
  >;
  'project:list-summaries': Call<
    OfKnownAccount & { boardIds: string[]; from: string },
    FiguresAnswer<BoardListSummary>
  >;
}

export interface ProjectEvents {
  /** Asks for the projects that older versions kept in the page. */
  'project:request-migration-data': undefined;
  'project:board-reference-sync-replayed': { boardId: string; revision: number; accountUserId: string };
}

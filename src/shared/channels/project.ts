import type { BoardCanvasEntry, BoardRecord, ProjectRecord } from '../board/records.ts';
import type { BoardId, FolderId, ProjectId, WorkspaceId } from '../ids.ts';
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
  /** Never uses the copy on this computer; fails if the server can't be reached. */
  forceRemote?: boolean;
  /** Also returns the folder with boards that others have shared with the account. */
  includeShared?: boolean;
  /** Returns only that folder. Needs `expectedUserId`, just like `allowTeam`. */
  sharedOnly?: boolean;
  allowTeam?: boolean;
}

export interface ReadBoardOptions extends OfAccount {
  boardId: ProjectId;
  /** The canvas to open. Defaults to the first one, also if the given one no longer exists. */
  canvasId?: BoardId | null;
  forceRemote?: boolean;
  allowShared?: boolean;
  allowTeam?: boolean;
}

export interface ProjectCatalogReceipt {
  projectId: FolderId;
  name: string;
  isDefault: boolean;
  ownerUserId: string;
  workspaceId: WorkspaceId;
  folderId: FolderId;
  createdAt: string;
  updatedAt: string;
  /** True if the server already had this folder. */
  alreadyExisted: boolean;
}

export interface FolderStats {
  boardCount: number;
  nodeCount: number;
  updatedAt: string;
}

export interface BoardListSummary {
  boardId: ProjectId;
  calendar: number;
  gantt: number;
  /** Null if the user isn't allowed to see the number. */
  docs: number | null;
  sheets: number | null;
  slides: number | null;
  boards: number | null;
  officeDocs: number | null;
  next: { kind: 'event' | 'task'; title: string; start: string } | null;
}

/** "unavailable" means that the server is too old to return this data. */
export type FiguresAnswer<Figure> = ProjectOperationResult<{ status: 'ok' | 'unavailable'; boards: Figure[] }>;

export type BoardCanvasListResult =
  | { success: true; boardId: ProjectId; revision: number; canvases: BoardCanvasEntry[]; canvasId?: BoardId }
  | { success: false; error: string; code?: string; revision?: number; canvases?: BoardCanvasEntry[] };

/** The number of items that were not copied, by kind. */
export type SkippedItemCounts = Record<'office' | 'document' | 'ghost' | 'invalid' | 'library' | 'image', number>;
export type CopyCounts = Record<'pages' | 'sheets' | 'slides' | 'library' | 'canvases' | 'office', number>;

export interface CopyRefusal {
  success: false;
  error: string;
  code?: string;
  limit?: number;
}

/** `lacksFileEdits` is true if edits of office files exist only on this computer, so the server has copied older versions. */
export type ProjectCopyResult =
  | {
      success: true;
      boardId: ProjectId;
      title: string;
      canvases: BoardCanvasEntry[];
      /** True if the server had already created this copy. */
      replay: boolean;
      counts: CopyCounts;
      skipped: SkippedItemCounts;
      lacksFileEdits?: boolean;
    }
  | CopyRefusal;

export type BoardCopyResult =
  | {
      success: true;
      boardId: ProjectId;
      canvasId: BoardId;
      revision: number;
      canvases: BoardCanvasEntry[];
      replay: boolean;
      skipped: SkippedItemCounts;
      lacksFileEdits?: boolean;
    }
  | CopyRefusal;

export interface DeletedProject {
  projectId: FolderId;
  targetProjectId?: FolderId;
  movedBoards?: number | null;
  boardCount?: number | null;
  nodeCount?: number | null;
  /** True if the folders have to be loaded from the server again. */
  requiresRemoteReload?: boolean;
  deleteReceiptConfirmed?: boolean;
  localCacheComplete?: boolean;
  warnings?: ProjectWarning[];
}

export interface DeletedBoard {
  boardId: ProjectId;
  projectId?: FolderId | null;
  boardCount?: number;
  nodeCount?: number;
  alreadyDeleted?: boolean;
  requiresRemoteReload?: boolean;
}

export interface BoardMetadataChange extends OfAccount {
  boardId: ProjectId;
  /**
   * The revision that the page knows. Changes of metadata and content use the same revision, so adopt the returned one.
   */
  expectedRevision: number;
  /** The folder that contains the board. */
  projectId?: FolderId;
  name?: string;
  starred?: boolean;
  unsaved?: boolean;
  thumbnailAssetId?: string | null;
  lastOpenedAt?: string | number | null;
  /** The board is moved if both of these fields are set. */
  fromProjectId?: string;
  toProjectId?: string;
}

export interface ChangedBoard {
  boardId: ProjectId;
  affectedProjectIds: string[];
  stats: (FolderStats & { projectId: FolderId })[];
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

/** The current state of the row, returned if the request contained an outdated revision or folder. */
export interface StaleBoardFacts {
  serverRevision?: number | null;
  serverUpdatedAt?: string | null;
  currentProjectId?: string | null;
  currentBoardFolderId?: string | null;
  currentRealProjectId?: string | null;
}

export interface DeletedBoardCanvas {
  id: string;
  name: string;
  deletedAt: string;
  restoreUntil: string;
}

interface CanvasCopyRequest extends OfAccount {
  sourceBoardId: ProjectId;
  /** The canvas to copy. */
  canvasId: BoardId;
  targetBoardId: ProjectId;
  name: string;
  /** Appended to the name if it is already in use. */
  copySuffix?: string | null;
  /** The id of the copy. Set it, so that repeating the request doesn't create a second copy. */
  newCanvasId?: string | null;
  sourceSharingMode?: unknown;
  team?: boolean;
}

interface ProjectCopyRequest extends OfAccount {
  sourceBoardId: ProjectId;
  title: string;
  /** Identifies the request for a personal copy, like `requestId` for a team's. */
  newBoardId?: string | null;
  requestId?: string | null;
  sourceSharingMode?: unknown;
  team?: boolean;
}

export interface ProjectCalls {
  'project:create-catalog': Call<
    OfKnownAccount & { projectId: FolderId; name: string },
    ProjectOperationResult<{
      source: 'supabase';
      durable: true;
      catalog: ProjectCatalogReceipt;
      warnings: ProjectWarning[];
    }>
  >;
  /** Returns rows without content. The response doesn't show whether they came from the server. */
  'project:get-all': Call<ReadProjectsOptions | undefined, ProjectRecord[] | ProjectRefusal>;
  'project:get-by-id': Call<string, ProjectRecord | null>;
  /**
   * Without `forceRemote`, this may return the copy on this computer, whose content can be older than its revision.
   * Show it, but never save it. Rejects if the server can't be reached.
   */
  'project:get-board-detail': Call<ReadBoardOptions, BoardRecord | ProjectRefusal | null>;
  'project:create-board-canvas': Call<
    OfAccount & { boardId: ProjectId; name: string; canvasId?: BoardId | null },
    BoardCanvasListResult | ProjectRefusal
  >;
  'project:rename-board-canvas': Call<
    OfAccount & { boardId: ProjectId; canvasId: BoardId; name: string },
    BoardCanvasListResult | ProjectRefusal
  >;
  'project:reorder-board-canvases': Call<
    OfAccount & { boardId: ProjectId; canvasIds: string[] },
    BoardCanvasListResult | ProjectRefusal
  >;
  'project:trash-board-canvas': Call<
    OfAccount & { boardId: ProjectId; canvasId: BoardId; expectedRevision: number },
    BoardCanvasListResult | ProjectRefusal
  >;
  /** The deleted canvases that this account can restore, newest first. */
  'project:list-deleted-board-canvases': Call<
    OfAccount & { boardId: ProjectId },
    ProjectOperationResult<{ boardId: ProjectId; canvases: DeletedBoardCanvas[] }>
  >;
  'project:restore-board-canvas': Call<
    OfAccount & { boardId: ProjectId; canvasId: BoardId },
    BoardCanvasListResult | ProjectRefusal
  >;
  'project:read-board-canvas-thumbnails': Call<
    OfAccount & { boardId: ProjectId },
    ProjectOperationResult<{ boardId: ProjectId; thumbnails: { canvasId: BoardId; assetId: string }[] }>
  >;
  'project:copy-board-canvas': Call<CanvasCopyRequest, BoardCopyResult | ProjectRefusal>;
  'project:duplicate': Call<ProjectCopyRequest, ProjectCopyResult | ProjectRefusal>;
  /** If the request fails, it is unknown which boards are deleted. Don't treat an error as an empty list. */
  'project:list-deleted-board-ids': Call<
    OfKnownAccount & { boardIds: string[] },
    ProjectOperationResult<{ source: 'remote'; boardIds: string[]; hiddenBoardIds: string[] }>
  >;
  /** The folder's boards are moved to the target folder or, without one, to the default folder. */
  'project:delete': Call<
    OfAccount & { projectId: FolderId; targetProjectId?: FolderId | null },
    ProjectOperationResult<DeletedProject>
  >;
  'project:delete-board': Call<
    OfAccount & { boardId: ProjectId; mutationId?: string | null },
    ProjectOperationResult<DeletedBoard>
  >;
  'project:update-board-metadata': Call<
    BoardMetadataChange,
    (ProjectSuccess & ChangedBoard) | (ProjectRefusal & StaleBoardFacts)
  >;
  'project:update-project-metadata': Call<
    OfAccount & {
      projectId: FolderId;
      name?: string;
      thumbnailAssetId?: string | null;
      lastOpenedAt?: string | number | null;
    },
    ProjectOperationResult<{ projectId: FolderId; updatedAt: string }>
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
  /** Requests the projects that older versions stored in the page. */
  'project:request-migration-data': undefined;
  'project:board-reference-sync-replayed': { boardId: ProjectId; revision: number; accountUserId: string };
}

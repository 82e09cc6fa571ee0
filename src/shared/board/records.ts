/** Board and folder records as used in the program. Functions that read untrusted input take `LooseRecord` instead. */

import type { BoardId, FolderId, ProjectId, WorkspaceId } from '../ids.ts';
import type { BoardShareMetadata } from './access/boardShareMetadata.ts';
import type { BoardSharingMode } from './access/boardSharingMode.ts';
import type { BoardContent } from './model.ts';

/** A canvas of a board row. In the user interface, it is called a board. */
export interface BoardCanvasEntry {
  id: BoardId;
  name: string;
  position: number;
  /** The id of the original canvas if this one is a backup copy. */
  backupOfCanvasId: BoardId | null;
}

/** The stored content of one canvas, not validated yet. */
interface BoardBody extends Record<keyof BoardContent, unknown> {
  schemaVersion: number | null;
}

/**
 * A board row. In the user interface, it is called a project. If it contains content, that belongs to exactly one
 * canvas.
 */
export interface BoardRecord extends Partial<BoardBody> {
  id: ProjectId;
  name: string;
  projectId?: FolderId;
  boardFolderId?: FolderId | null;
  realProjectId?: WorkspaceId | null;
  starred?: boolean;
  unsaved?: boolean;
  thumbnailAssetId?: string | null;
  /** Has the same value as `thumbnailAssetId`. */
  thumbnail?: string | null;
  /** Only used in lists and never saved. */
  catalogThumbnailAssetId?: string | null;
  nodeCount?: number;
  createdAt?: string | number | null;
  updatedAt?: string | number | null;
  /** When one of the project's documents was edited last. Only used in lists and never saved. */
  documentsEditedAt?: string;
  lastOpenedAt?: string | number | null;
  deletedAt?: string | null;
  deletedBy?: string | null;
  revision?: number | null;
  lifecycleVersion?: number | null;
  lastMutationId?: string | null;
  referencesSyncedRevision?: number | null;
  /** False if the record contains only metadata and no content. */
  bodyLoaded?: boolean;
  canvasId?: BoardId;
  canvases?: readonly BoardCanvasEntry[];
  collaborationSharingMetadataStatus?: BoardShareMetadata['status'];
  collaborationSharingMode?: BoardSharingMode | null;
  collaborationSharingStateVersion?: number | null;
  accessMode?: string;
  scopeType?: string;
  authorityKind?: string;
  accessRole?: string | null;
  orgRole?: string | null;
  organizationId?: string | null;
  shareRole?: string | null;
  projectShareRole?: string | null;
  readOnly?: boolean;
  [field: string]: unknown;
}

/** A folder of boards. The code and the channels call it a project. */
export interface ProjectRecord {
  id: FolderId;
  name: string;
  isDefault?: boolean;
  boardCount?: number;
  nodeCount?: number;
  thumbnailAssetId?: string | null;
  createdAt?: string | number | null;
  updatedAt?: string | number | null;
  lastOpenedAt?: string | number | null;
  /** Set for folders that belong to a team. */
  organizationId?: string | null;
  organizationName?: string | null;
  /** The workspace of the team. Commands for its folders need this id. */
  realProjectId?: WorkspaceId | null;
  boards: readonly BoardRecord[];
  [field: string]: unknown;
}

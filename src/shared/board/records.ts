/** Board and folder records as the program holds them. Readers of foreign input take `LooseRecord` instead. */

import type { BoardShareMetadata } from './access/boardShareMetadata.ts';
import type { BoardSharingMode } from './access/boardSharingMode.ts';
import type { BoardContent } from './model.ts';

/** A canvas of a board row; users see it as one board of the project. */
export interface BoardCanvasEntry {
  id: string;
  name: string;
  position: number;
  /** The canvas that this one is a backup copy of. */
  backupOfCanvasId: string | null;
}

/** What one canvas holds, as it was stored and not yet read. */
interface BoardBody extends Record<keyof BoardContent, unknown> {
  schemaVersion: number | null;
}

/** A board row; users see it as a project. With a body it carries that of exactly one canvas. */
export interface BoardRecord extends Partial<BoardBody> {
  id: string;
  name: string;
  projectId?: string;
  boardFolderId?: string | null;
  realProjectId?: string | null;
  starred?: boolean;
  unsaved?: boolean;
  thumbnailAssetId?: string | null;
  /** The same value as `thumbnailAssetId`. */
  thumbnail?: string | null;
  /** For lists only, never written back. */
  catalogThumbnailAssetId?: string | null;
  nodeCount?: number;
  createdAt?: string | number | null;
  updatedAt?: string | number | null;
  lastOpenedAt?: string | number | null;
  deletedAt?: string | null;
  deletedBy?: string | null;
  revision?: number | null;
  lifecycleVersion?: number | null;
  lastMutationId?: string | null;
  referencesSyncedRevision?: number | null;
  /** Exactly false: the record is metadata only. */
  bodyLoaded?: boolean;
  canvasId?: string;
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

/** A folder of board rows; the code and the channels call it a project. */
export interface ProjectRecord {
  id: string;
  name: string;
  isDefault?: boolean;
  boardCount?: number;
  nodeCount?: number;
  thumbnailAssetId?: string | null;
  createdAt?: string | number | null;
  updatedAt?: string | number | null;
  lastOpenedAt?: string | number | null;
  /** Of folders that belong to a team. */
  organizationId?: string | null;
  organizationName?: string | null;
  /** The team's workspace, which commands on its folders name. */
  realProjectId?: string | null;
  boards: readonly BoardRecord[];
  [field: string]: unknown;
}

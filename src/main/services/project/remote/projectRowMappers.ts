/** Converts rows to records, and folder records to rows for both the local database and the server. */

import { normalizeBoardSchemaVersion } from '../../../../shared/board/content/boardSnapshotSchema.ts';
import type { BoardCanvasEntry, BoardRecord, ProjectRecord } from '../../../../shared/board/records.ts';
import { hasBoardBodyFields, isBoardBodyLoaded } from '../../../../shared/board/rows/boardBodyLoadState.ts';
import { idOrNull, personalProjectId } from '../../../../shared/board/rows/boardScopeIds.ts';
import { isoOrFallback } from '../../../../shared/board/rows/serverTime.ts';
import { firstPresent, isRecord, type LooseRecord } from '../../../../shared/records/looseValues.ts';
import { UNTITLED } from '../../../../shared/records/untitled.ts';

/**
 * Reading turns folder and board rows into records, with or without a body. Writing builds up in
 * layers: the common folder columns first, then the account, then the workspace. Loose input is
 * normalized on the way, so unusable counts become 0 and unusable times a fallback. Node and board
 * counts prefer the actual content to stored numbers. The name below is reserved: it marks a
 * folder as the default one if the record has no flag.
 */
export const DEFAULT_PROJECT_NAME = '__default__';

export type FolderRow = ReturnType<typeof projectToFolderRow>;

/**
 * `boards` starts empty and is filled by the caller. The counts are those stored in the row, so
 * they may differ from that list.
 */
export function supabaseRowToProject(row: LooseRecord): ProjectRecord & { boards: BoardRecord[] } {
  return {
    id: String(row.id),
    name: String(row.name ?? ''),
    isDefault: Boolean(row.is_default),
    boardCount: numberOf(row.board_count),
    nodeCount: numberOf(row.node_count),
    thumbnailAssetId: idOrNull(row.thumbnail_asset_id),
    createdAt: isoOrFallback(row.created_at, null),
    updatedAt: isoOrFallback(row.updated_at, null),
    lastOpenedAt: isoOrFallback(row.last_opened_at, null),
    boards: [],
  };
}

/** Returns a record with a body only if the row was read together with its canvas. */
export function supabaseRowToBoard(row: LooseRecord): BoardRecord {
  const metadata = boardMetadataOf(row);
  // `bodyLoaded: false` tells a board whose content was not read from one that is really empty.
  if (!hasBoardBodyFields(row)) {
    return { ...metadata, catalogThumbnailAssetId: idOrNull(row.catalog_thumbnail_asset_id), bodyLoaded: false };
  }
  // `canvasId` and `canvases` are left out completely if the row has no usable value, while
  // missing body parts become empty lists or objects.
  return {
    ...metadata,
    schemaVersion: normalizeBoardSchemaVersion(row.schema_version),
    ...(typeof row.canvas_id === 'string' && row.canvas_id !== '' && { canvasId: row.canvas_id }),
    ...(isCanvasList(row.canvases) && { canvases: row.canvases }),
    nodes: row.nodes_json || [],
    edges: row.edges_json || [],
    drawStrokesMap: row.draw_strokes_map_json || {},
    flowStrokes: row.flow_strokes_json || [],
    globalReferences: row.global_references_json || [],
    objectAnalysis: row.object_analysis_json || {},
    planning: row.planning_json || {},
    bodyLoaded: true,
  };
}

/**
 * Needs no body columns. Rows of older servers lack `board_folder_id`, so the project id takes its
 * place.
 */
export function boardMetadataOf(row: LooseRecord): BoardRecord {
  const thumbnailAssetId = idOrNull(row.thumbnail_asset_id);
  // Stays null for an unmarked board, since 0 would read as a revision.
  const referencesSyncedRevision = numberOrNull(row.references_synced_revision);
  return {
    id: String(row.id),
    projectId: String(row.project_id ?? ''),
    boardFolderId: idOrNull(firstPresent(row.board_folder_id, row.project_id)),
    realProjectId: idOrNull(row.real_project_id),
    name: String(row.name ?? ''),
    starred: Boolean(row.starred),
    unsaved: Boolean(row.unsaved),
    thumbnailAssetId,
    thumbnail: thumbnailAssetId,
    nodeCount: numberOf(row.node_count),
    createdAt: isoOrFallback(row.created_at, null),
    updatedAt: isoOrFallback(row.updated_at, null),
    lastOpenedAt: isoOrFallback(row.last_opened_at, null),
    deletedAt: idOrNull(row.deleted_at),
    deletedBy: idOrNull(row.deleted_by),
    revision: numberOf(row.revision),
    lifecycleVersion: numberOrNull(row.lifecycle_version),
    lastMutationId: idOrNull(row.last_mutation_id),
    referencesSyncedRevision,
    references_synced_revision: referencesSyncedRevision,
  };
}

/** The columns that every table of folders has. Accepts records of all versions. */
export function projectToFolderRow(project: LooseRecord, now: string = new Date().toISOString()) {
  // The spelling of rows is tried before that of records. For the default flag, an explicit false
  // is kept, and the name decides only if both flags are missing: `{ name: '__default__' }` gives
  // true. An empty name becomes the untitled text.
  return {
    id: String(project.id),
    name: String(project.name || UNTITLED),
    is_default: Boolean(project.is_default ?? project.isDefault ?? project.name === DEFAULT_PROJECT_NAME),
    board_count: projectBoardCount(project),
    node_count: projectNodeCount(project),
    thumbnail_asset_id: idOrNull(firstPresent(project.thumbnail_asset_id, project.thumbnailAssetId)),
    created_at: isoOrFallback(project.created_at ?? project.createdAt, now),
    updated_at: isoOrFallback(project.updated_at ?? project.updatedAt, now),
    last_opened_at: isoOrFallback(project.last_opened_at ?? project.lastOpenedAt, null),
  };
}

export function projectToSupabaseRow(project: LooseRecord, userId: string, now?: string) {
  return { ...projectToFolderRow(project, now), user_id: userId };
}

/**
 * Here `project_id` is the account's personal workspace, not the folder, whose own id stays in
 * `id`.
 */
export function projectToBoardFolderSupabaseRow(project: LooseRecord, userId: string, now?: string) {
  return { ...projectToSupabaseRow(project, userId, now), project_id: personalProjectId(userId) };
}

/**
 * The id is derived from the account, so building this row again gives the same id and not a
 * second workspace.
 */
export function personalProjectToSupabaseRow(userId: string, now: string = new Date().toISOString()) {
  return {
    id: personalProjectId(userId),
    user_id: userId,
    org_id: null,
    scope_type: 'personal',
    visibility: 'private',
    name: 'Personal Workspace',
    created_by: userId,
    created_at: now,
    updated_at: now,
  };
}

/**
 * A `boards` list wins over the stored number, even if it is empty. With 3 boards, one of them
 * deleted, and a stored count of 7, the result is 2.
 */
export function projectBoardCount(project: LooseRecord): number {
  return activeBoardsOf(project)?.length ?? numberOf(firstPresent(project.board_count, project.boardCount));
}

export function projectNodeCount(project: LooseRecord): number {
  const boards = activeBoardsOf(project);
  // Without a list there is nothing to add up, so the stored number is the only source.
  if (!boards) return numberOf(firstPresent(project.node_count, project.nodeCount));
  return boards.reduce((sum, board) => sum + boardNodeCount(board), 0);
}

/**
 * A loaded board with 4 nodes and a stored count of 9 gives 4. If its body is not loaded, the same
 * board gives 9, because its nodes cannot be relied on.
 */
export function boardNodeCount(board: LooseRecord): number {
  if (isBoardBodyLoaded(board) && Array.isArray(board.nodes)) return board.nodes.length;
  return numberOf(board.node_count ?? board.nodeCount);
}

/**
 * Checks both spellings, because rows and records pass through here.
 */
export function isActiveBoard(board: LooseRecord): boolean {
  return !board.deleted_at && !board.deletedAt;
}

/** Returns 0 if the value is not a number. */
export function numberOf(value: unknown): number {
  // "12" gives 12 and null gives 0, while "abc" and Infinity fail the check below and also give 0.
  const number = Number(value);
  return Number.isFinite(number) ? number : 0;
}

/**
 * Keeps a missing value apart from a real 0, which `numberOf` does not.
 */
function numberOrNull(value: unknown): number | null {
  return value === null || value === undefined ? null : Number(value);
}

/**
 * Null means that there is no list at all, and callers then use stored counts. Entries that are
 * not records are removed first, because the next filter reads their fields.
 */
function activeBoardsOf({ boards }: LooseRecord): LooseRecord[] | null {
  return Array.isArray(boards) ? boards.filter(isRecord).filter(isActiveBoard) : null;
}

function isCanvasList(value: unknown): value is BoardCanvasEntry[] {
  return Array.isArray(value);
}

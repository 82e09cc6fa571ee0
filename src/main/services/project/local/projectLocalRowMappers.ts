/** The columns of folders and board rows in the local database, and the conversion between records and rows. */

import {
  BOARD_SNAPSHOT_LEGACY_VERSION,
  normalizeBoardSchemaVersion,
} from '../../../../shared/board/content/boardSnapshotSchema.ts';
import type { BoardRecord } from '../../../../shared/board/records.ts';
import {
  assertBoardBodyLoadedForWrite,
  BOARD_BODY_JSON_COLUMNS,
} from '../../../../shared/board/rows/boardBodyLoadState.ts';
import { primaryBoardCanvasId } from '../../../../shared/board/rows/boardCanvasIds.ts';
import { boardFolderIdFor, idOrNull, realProjectIdFor } from '../../../../shared/board/rows/boardScopeIds.ts';
import { isoOrFallback } from '../../../../shared/board/rows/serverTime.ts';
import type { FolderId } from '../../../../shared/ids.ts';
import { firstPresent, type LooseRecord, parsedJson } from '../../../../shared/records/looseValues.ts';
import { UNTITLED } from '../../../../shared/records/untitled.ts';
import type { SqlRow, SqlValue } from '../../../db/index.ts';
import { BOARD_ROW_COLUMNS } from '../remote/projectRemoteBoardColumns.ts';
import {
  boardMetadataOf,
  boardNodeCount,
  type FolderRow,
  numberOf,
  projectToFolderRow,
  supabaseRowToBoard,
} from '../remote/projectRowMappers.ts';

/**
 * Inserted into SQL text, the array becomes a comma-separated list. A refresh compares cached rows
 * column by column, so a column that `boardMetadataToRow` fills but this list lacks would be read
 * as undefined, and every board would look changed.
 */
export const BOARD_METADATA_COLS = [
  ...BOARD_ROW_COLUMNS,
  'board_folder_id',
  'real_project_id',
  'deleted_at',
  'deleted_by',
] as const;

/**
 * An SQL condition that gives 1 or 0. One body column that is not NULL is enough, which matches
 * the test in `rowToBoard`.
 */
export const HAS_BODY = `(${BOARD_BODY_JSON_COLUMNS.map((column) => `${column} IS NOT NULL`).join(' OR ')})`;

export type ProjectLocalRow = Record<keyof FolderRow, SqlValue>;
export type BoardMetadataRow = Record<(typeof BOARD_METADATA_COLS)[number], SqlValue>;

/**
 * SQLite has no boolean type, so `is_default` becomes 1 or 0. The refresh compares strictly, and
 * `true` would never equal the stored 1.
 */
export function projectToRow(project: LooseRecord, now?: string): ProjectLocalRow {
  const row = projectToFolderRow(project, now);
  return { ...row, is_default: Number(row.is_default) };
}

/** Returns a row without the body columns, so that an upsert does not change an existing body. */
export function boardMetadataToRow(
  board: LooseRecord,
  folderId: FolderId,
  now = new Date().toISOString(),
): BoardMetadataRow {
  // Both spellings are accepted, because records use camel case and server rows use underscores.
  // This time also replaces a missing creation time.
  const updatedAt = isoOrFallback(board.updatedAt ?? board.updated_at, now);
  // If counting the nodes gives 0, as for a list row without a body, the count sent with the row
  // is used. A missing `deleted_at` must become null and not the current time, because any other
  // value puts the board in the trash.
  return {
    id: String(board.id),
    project_id: folderId,
    board_folder_id: boardFolderIdFor(board, folderId),
    real_project_id: realProjectIdFor(board),
    name: String(board.name || UNTITLED),
    starred: Number(Boolean(board.starred)),
    unsaved: Number(Boolean(board.unsaved)),
    thumbnail_asset_id: idOrNull(firstPresent(board.thumbnail_asset_id, board.thumbnailAssetId, board.thumbnail)),
    node_count: boardNodeCount(board) || numberOf(board.node_count ?? board.nodeCount),
    created_at: isoOrFallback(board.createdAt ?? board.created_at, updatedAt),
    updated_at: updatedAt,
    last_opened_at: isoOrFallback(board.last_opened_at ?? board.lastOpenedAt, null),
    deleted_at: isoOrFallback(board.deleted_at ?? board.deletedAt, null),
    deleted_by: idOrNull(firstPresent(board.deleted_by, board.deletedBy)),
    revision: numberOf(board.revision),
    lifecycle_version: wholeOrNull(board.lifecycleVersion ?? board.lifecycle_version),
    last_mutation_id: idOrNull(firstPresent(board.last_mutation_id, board.lastMutationId)),
    references_synced_revision: wholeOrNull(board.references_synced_revision ?? board.referencesSyncedRevision),
  };
}

/**
 * The check has to stay first: the defaults below would turn a body that was never loaded into
 * empty content and overwrite the cached one.
 */
export function boardToRow(board: LooseRecord, folderId: FolderId, now?: string): SqlRow {
  assertBoardBodyLoadedForWrite(board, 'boardToRow');
  const canvasId = board.canvasId ?? board.canvas_id;
  // Missing parts are stored as `[]` or `{}` and not as NULL, so a board that is really empty
  // still counts as having a body. An unusable canvas id becomes null, which readers replace with
  // the id of the primary canvas.
  return {
    ...boardMetadataToRow(board, folderId, now),
    nodes_json: JSON.stringify(board.nodes || []),
    edges_json: JSON.stringify(board.edges || []),
    draw_strokes_map_json: JSON.stringify(board.drawStrokesMap || {}),
    flow_strokes_json: JSON.stringify(board.flowStrokes || []),
    global_references_json: JSON.stringify(board.globalReferences || []),
    object_analysis_json: JSON.stringify(board.objectAnalysis || {}),
    planning_json: JSON.stringify(board.planning || {}),
    schema_version:
      normalizeBoardSchemaVersion(board.schemaVersion ?? board.schema_version) ?? BOARD_SNAPSHOT_LEGACY_VERSION,
    canvas_id: typeof canvasId === 'string' && canvasId !== '' ? canvasId : null,
    canvases_json: Array.isArray(board.canvases) ? JSON.stringify(board.canvases) : null,
  };
}

/** Includes the body if its columns were read and contain one. Damaged parts of it are treated as empty. */
export function rowToBoard(row: SqlRow): BoardRecord {
  // A column that was not selected is undefined and an empty one is null. Both mean that there is
  // no body, so `bodyLoaded: false` keeps the board from passing as an empty one.
  if (BOARD_BODY_JSON_COLUMNS.every((column) => (row[column] ?? null) === null)) {
    return { ...boardMetadataOf(row), bodyLoaded: false };
  }
  // A column that is NULL beside filled ones becomes the text `null`, which is valid JSON.
  const body = BOARD_BODY_JSON_COLUMNS.map((column) => [column, parsedJson(String(row[column]))]);
  // The parsed values come after the row's own, so they replace the JSON text under the same
  // column names.
  return supabaseRowToBoard({
    ...row,
    ...Object.fromEntries(body),
    canvas_id: row.canvas_id || primaryBoardCanvasId(String(row.id)),
    canvases: parsedJson(String(row.canvases_json)),
  });
}

/**
 * Numbers in text form are not converted: 2 and 0 are kept, while `'2'`, 2.5 and undefined become
 * null.
 */
function wholeOrNull(value: unknown): number | null {
  return Number.isInteger(value) ? Number(value) : null;
}

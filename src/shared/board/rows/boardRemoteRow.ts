/** Creates the database row that saves the content of a board on the server. */

import type { FolderId } from '../../ids.ts';
import { firstPresent, type LooseRecord } from '../../records/looseValues.ts';
import { UNTITLED } from '../../records/untitled.ts';
import { BOARD_SNAPSHOT_LEGACY_VERSION, normalizeBoardSchemaVersion } from '../content/boardSnapshotSchema.ts';
import { assertBoardBodyLoadedForWrite } from './boardBodyLoadState.ts';
import { openBoardCanvasId } from './boardCanvasIds.ts';
import { boardFolderIdFor, idOrNull, realProjectIdFor } from './boardScopeIds.ts';
import { isoOrFallback } from './serverTime.ts';

/**
 * `id` and `last_mutation_id` are `unknown` because they are copied from the loose record without
 * a check. The type of `references_synced_revision` allows only null, so a row created here can't
 * claim that its references are synced.
 */
export interface BoardRemoteRow {
  id: unknown;
  user_id: string;
  project_id: string;
  board_folder_id: string | null;
  real_project_id: string | null;
  name: string;
  starred: boolean;
  unsaved: boolean;
  thumbnail_asset_id: string | null;
  node_count: number;
  nodes_json: unknown;
  edges_json: unknown;
  draw_strokes_map_json: unknown;
  flow_strokes_json: unknown;
  global_references_json: unknown;
  object_analysis_json: unknown;
  planning_json: unknown;
  schema_version: number;
  references_synced_revision: null;
  created_at: string;
  updated_at: string;
  last_opened_at: string | null;
  last_mutation_id: unknown;
  canvas_id: string;
}

/**
 * Reads most values under both their record and column names, but the content only under the
 * record names, such as `nodes`. `folderId` always becomes `project_id`, whereas `board_folder_id`
 * uses it only if the board names no folder itself.
 */
export function boardToSupabaseRow(
  board: LooseRecord,
  folderId: FolderId,
  userId: string,
  now: string = new Date().toISOString(),
): BoardRemoteRow {
  // This has to come first. Missing content is replaced by empty lists and objects below, so a
  // record from a list would otherwise overwrite the stored board with an empty one.
  assertBoardBodyLoadedForWrite(board, 'boardToSupabaseRow');
  // Calculated before the row because `created_at` falls back to it. Milliseconds become ISO text,
  // so 0 gives 1970-01-01T00:00:00.000Z, while text is kept as it is.
  const updatedAt = isoOrFallback(board.updatedAt ?? board.updated_at, now);
  return {
    id: board.id,
    user_id: userId,
    project_id: folderId,
    board_folder_id: boardFolderIdFor(board, folderId),
    real_project_id: realProjectIdFor(board, userId),
    name: String(board.name || UNTITLED),
    starred: Boolean(board.starred),
    unsaved: Boolean(board.unsaved),
    thumbnail_asset_id: idOrNull(firstPresent(board.thumbnail_asset_id, board.thumbnailAssetId, board.thumbnail)),
    node_count: nodeCountOf(board),
    nodes_json: board.nodes ?? [],
    edges_json: board.edges ?? [],
    draw_strokes_map_json: board.drawStrokesMap ?? {},
    flow_strokes_json: board.flowStrokes ?? [],
    global_references_json: board.globalReferences ?? [],
    object_analysis_json: board.objectAnalysis ?? {},
    planning_json: board.planning ?? {},
    schema_version:
      normalizeBoardSchemaVersion(board.schemaVersion ?? board.schema_version) ?? BOARD_SNAPSHOT_LEGACY_VERSION,
    // The references to the board's assets have to be synced again after every change of the content.
    references_synced_revision: null,
    created_at: isoOrFallback(board.createdAt ?? board.created_at, updatedAt),
    updated_at: updatedAt,
    last_opened_at: isoOrFallback(board.last_opened_at ?? board.lastOpenedAt, null),
    last_mutation_id: firstPresent(board.lastMutationId, board.last_mutation_id) ?? null,
    canvas_id: openBoardCanvasId(board),
  };
}

/** Uses the stored count if the list is empty, so callers have to update it before saving. */
function nodeCountOf(board: LooseRecord): number {
  // The list takes precedence over a stored count: with 3 nodes and a `node_count` of 5, the
  // result is 3.
  const listed = Array.isArray(board.nodes) ? board.nodes.length : 0;
  const count = Number(firstPresent(listed, board.node_count, board.nodeCount) ?? 0);
  // A stored count can be text. "12" becomes 12, but "abc" becomes NaN, which is replaced by 0.
  return Number.isFinite(count) ? count : 0;
}

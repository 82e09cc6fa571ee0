/**
 * Lists contain boards without their content. These functions make sure that such a record is never saved as an empty
 * board.
 */

import { type CodedError, codedError } from '../../errors/codedError.ts';
import { isRecord, type LooseRecord, recordOf } from '../../records/looseValues.ts';

export const BOARD_BODY_FIELDS = Object.freeze([
  'nodes',
  'edges',
  'drawStrokesMap',
  'flowStrokes',
  'globalReferences',
  'objectAnalysis',
  'planning',
] as const);

/** The database columns of these fields, in the same order. */
export const BOARD_BODY_JSON_COLUMNS = Object.freeze([
  'nodes_json',
  'edges_json',
  'draw_strokes_map_json',
  'flow_strokes_json',
  'global_references_json',
  'object_analysis_json',
  'planning_json',
] as const);

/** Fields that describe the content but are not content themselves. */
export const BOARD_BODY_COMPANION_FIELDS = Object.freeze([
  'schemaVersion',
  'schema_version',
  'canvasId',
  'canvas_id',
  'canvases',
] as const);

export const BOARD_BODY_NOT_LOADED_CODE = 'board_body_not_loaded';

const BODY_KEYS: readonly string[] = [...BOARD_BODY_FIELDS, ...BOARD_BODY_JSON_COLUMNS];
const BODY_AND_COMPANION_KEYS = new Set<string>([...BODY_KEYS, ...BOARD_BODY_COMPANION_FIELDS]);

type Board = LooseRecord | null | undefined;

export function isBoardBodyLoaded(board: Board): boolean {
  return board?.bodyLoaded !== false;
}

export function normalizeBoardBodyLoadedFlag(board: Board): boolean {
  return isBoardBodyLoaded(board);
}

export function hasBoardBodyFields(board: Board): boolean {
  return isRecord(board) && BODY_KEYS.some((key) => Object.hasOwn(board, key));
}

/**
 * Removes the content fields from a record. Do this before merging metadata into a cached board, which would otherwise
 * get the version and canvas id of different content.
 */
export function stripBoardBodyFields<Value>(board: Value): Value {
  if (!isRecord(board)) return board;
  return Object.fromEntries(Object.entries(board).filter(([key]) => !BODY_AND_COMPANION_KEYS.has(key))) as Value;
}

export function createBoardBodyNotLoadedError(board: Board, operation = 'board body write'): CodedError {
  const { id, boardId } = recordOf(board);
  const identity = id || boardId || null;
  return codedError(BOARD_BODY_NOT_LOADED_CODE, {
    message: `${operation}: board body is not loaded (${identity ?? '<unknown>'})`,
    boardId: identity,
    operation,
  });
}

export function assertBoardBodyLoadedForWrite(board: Board, operation: string): void {
  if (!isBoardBodyLoaded(board) || !hasBoardBodyFields(board)) throw createBoardBodyNotLoadedError(board, operation);
}

export interface UnloadedBoard {
  projectId: unknown;
  boardId: unknown;
  board: LooseRecord;
}

export function findFirstUnloadedBoard(projects: unknown): UnloadedBoard | null {
  for (const project of listOf(projects)) {
    const board = listOf(project.boards).find((candidate) => !isBoardBodyLoaded(candidate));
    if (board) {
      return { projectId: project.id || project.projectId || null, boardId: board.id || board.boardId || null, board };
    }
  }
  return null;
}

function listOf(value: unknown): LooseRecord[] {
  return Array.isArray(value) ? value.filter(isRecord) : [];
}

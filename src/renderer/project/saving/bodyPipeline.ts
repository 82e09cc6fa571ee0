/** Copies the content of the open canvas into the project list, unless the board is read-only or not loaded. */

import { isBoardReadOnly } from '../../../shared/board/access/boardAccessMode.ts';
import {
  BOARD_SNAPSHOT_SCHEMA_VERSION,
  isBoardSchemaFromFuture,
} from '../../../shared/board/content/boardSnapshotSchema.ts';
import type { BoardContent } from '../../../shared/board/model.ts';
import type { BoardRecord, ProjectRecord } from '../../../shared/board/records.ts';
import { isBoardBodyLoaded } from '../../../shared/board/rows/boardBodyLoadState.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { isRecord } from '../../../shared/records/looseValues.ts';
import { findBoard } from '../state/projectsState.ts';

type Projects = readonly ProjectRecord[];
export type BoardBodyFields = Partial<BoardContent>;

export type SaveRefusal =
  | 'missing-board-id'
  | 'board-not-found'
  | 'board_read_only'
  | 'board-body-not-loaded'
  | 'board-schema-from-future'
  | 'board-runtime-not-available';

/** The content of the open canvas. */
export interface BoardRuntimeSnapshot extends BoardBodyFields {
  boardId: ProjectId | null;
  runtimeAvailable: boolean;
}

export type SaveCheck = { ok: true; boardId: ProjectId; targetBoard: BoardRecord } | { ok: false; reason: SaveRefusal };

export type SaveBoardToProjects = (
  projects: Projects,
  nodes: BoardContent['nodes'],
  edges: BoardContent['edges'],
  drawStrokesMap: BoardContent['drawStrokesMap'] | undefined,
  boardId: ProjectId,
  flowStrokes: BoardContent['flowStrokes'] | undefined,
  globalReferences: BoardContent['globalReferences'] | undefined,
  objectAnalysis: BoardContent['objectAnalysis'] | undefined,
) => Projects;

export function checkBoardSaveTarget(
  projects: Projects,
  boardId: ProjectId | null | undefined,
  runtime: BoardRuntimeSnapshot,
): SaveCheck {
  const targetBoard = findBoard(projects, boardId)?.board;
  const reason = !boardId ? 'missing-board-id' : targetBoard ? refusalOf(targetBoard) : 'board-not-found';
  if (reason) return { ok: false, reason };
  if (!boardId || !targetBoard || runtime.boardId !== boardId || runtime.runtimeAvailable !== true) {
    return { ok: false, reason: 'board-runtime-not-available' };
  }
  return { ok: true, boardId, targetBoard };
}

export function saveBoardGuarded(
  projects: Projects,
  boardId: ProjectId | null | undefined,
  runtime: BoardRuntimeSnapshot,
  { saveBoardToProjects }: { saveBoardToProjects?: SaveBoardToProjects } = {},
):
  | { ok: true; boardId: ProjectId; nextProjects: Projects }
  | { ok: false; reason: SaveRefusal | 'missing-save-adapter' } {
  const check = checkBoardSaveTarget(projects, boardId, runtime);
  if (!check.ok) return check;
  if (typeof saveBoardToProjects !== 'function') return { ok: false, reason: 'missing-save-adapter' };
  return {
    ok: true,
    boardId: check.boardId,
    nextProjects: write(saveBoardToProjects, projects, check.boardId, runtime),
  };
}

export function mergeBoardBodyIntoProjects(
  projects: Projects,
  boardId: ProjectId | null | undefined,
  body: BoardBodyFields,
): Projects {
  if (!boardId) return projects;
  const merge = (board: BoardRecord): BoardRecord => {
    if (board.id !== boardId) return board;
    const refusal = refusalOf(board);
    if (refusal === 'board-schema-from-future') warnOfFutureBody(board);
    return refusal ? board : { ...board, ...body, bodyLoaded: true, updatedAt: Date.now() };
  };
  return projects.map((project) => ({ ...project, boards: project.boards.map(merge) }));
}

/** The adapter for `saveBoardGuarded`. */
export const saveBoardToProjects: SaveBoardToProjects = (
  projects,
  nodes,
  edges,
  drawStrokesMap,
  boardId,
  flowStrokes,
  globalReferences,
  objectAnalysis,
) =>
  mergeBoardBodyIntoProjects(projects, boardId, {
    nodes,
    edges,
    drawStrokesMap: drawStrokesMap ?? {},
    flowStrokes: flowStrokes ?? [],
    globalReferences: globalReferences ?? [],
    objectAnalysis: objectAnalysis ?? {},
  });

/** The message after deleting the local copy of a board; null if none is needed. */
export function removeLocalCopyNotice(answer: { removed?: boolean; reason?: string }) {
  if (answer.removed === true) return { type: 'success', key: 'board.saveConflict.removeLocalCopyDone' } as const;
  if (answer.reason === 'board_live_on_server') return null;
  return answer.reason === 'board_already_absent'
    ? ({ type: 'info', key: 'board.saveConflict.removeLocalCopyAlreadyGone' } as const)
    : ({ type: 'warning', key: 'board.saveConflict.removeLocalCopyFailed' } as const);
}

function refusalOf(board: BoardRecord): SaveRefusal | null {
  if (isBoardReadOnly(board)) return 'board_read_only';
  if (!isBoardBodyLoaded(board)) return 'board-body-not-loaded';
  return isBoardSchemaFromFuture(board) ? 'board-schema-from-future' : null;
}

function write(save: SaveBoardToProjects, projects: Projects, boardId: ProjectId, runtime: BoardRuntimeSnapshot) {
  const { nodes, edges, drawStrokesMap, flowStrokes, globalReferences, objectAnalysis } = runtime;
  return save(
    projects,
    Array.isArray(nodes) ? nodes : [],
    Array.isArray(edges) ? edges : [],
    isRecord(drawStrokesMap) ? drawStrokesMap : {},
    boardId,
    flowStrokes,
    globalReferences,
    objectAnalysis,
  );
}

function warnOfFutureBody(board: BoardRecord): void {
  console.warn(
    `[boardPersistence] skip save: board ${board.id} body schema v${board.schemaVersion} is newer than this app supports (v${BOARD_SNAPSHOT_SCHEMA_VERSION}). Update the app to edit this board.`,
  );
}

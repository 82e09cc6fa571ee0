/**
 * Handles local copies of boards that the server no longer lists. Copies are removed only if the server confirms the
 * deletion. All others stay in the list, but are not saved until the row is back or the user decides.
 */

import type { BoardRecord, ProjectRecord } from '../../../shared/board/records.ts';
import type { FolderId, ProjectId } from '../../../shared/ids.ts';
import type { BoardRows } from '../saving/boardRows.ts';
import type { LocalBodyInfo } from '../saving/localBodies.ts';
import { appendProjectIfAbsent } from '../state/projectChanges.ts';
import { findBoard } from '../state/projectsState.ts';

export const MISSING_BOARD = 'board_missing_on_server';

type Projects = readonly ProjectRecord[];

export interface BootRecoveryPlan {
  decisions: { boardId: ProjectId; action: 'follow-server' | 'remove' | 'keep' }[];
  conflicts: { boardId: ProjectId }[];
}

/** Confirms deletions of rows that the server does not list; null if it could not be reached. */
export interface Tombstones {
  boardIds: readonly string[];
  hiddenBoardIds: readonly string[];
}

export function unlistedBoardIds(listed: Projects, copies: readonly LocalBodyInfo[]): string[] {
  return [...new Set(copies.map(({ boardId }) => boardId))].filter((boardId) => !findBoard(listed, boardId));
}

export function buildBootRecoveryPlan({
  listed,
  copies,
  tombstones,
}: {
  listed: Projects;
  copies: readonly LocalBodyInfo[];
  tombstones: Tombstones | null;
}): BootRecoveryPlan {
  const unlisted = unlistedBoardIds(listed, copies);
  const isProvedGone = (boardId: ProjectId) =>
    tombstones !== null && (tombstones.boardIds.includes(boardId) || tombstones.hiddenBoardIds.includes(boardId));
  const decisions = [...new Set(copies.map(({ boardId }) => boardId))].map((boardId) => {
    if (!unlisted.includes(boardId)) return { boardId, action: 'follow-server' as const };
    return { boardId, action: isProvedGone(boardId) ? ('remove' as const) : ('keep' as const) };
  });
  const conflicts = decisions.filter(({ action }) => action === 'keep').map(({ boardId }) => ({ boardId }));
  return { decisions, conflicts };
}

/** Adds boards that exist only on this computer to their folder, or to the first one. */
export function applyBootRecoveryAdoptions(
  listed: Projects,
  plan: BootRecoveryPlan,
  copies: readonly LocalBodyInfo[],
): Projects {
  let projects = listed;
  for (const { boardId } of plan.conflicts) {
    const copy = copies.find((one) => one.boardId === boardId);
    if (!copy) continue;
    const folder = projects.find(({ id }) => id === copy.projectId) ?? projects[0];
    if (folder) {
      const boards = [...folder.boards, keptBoard(copy, folder.id)];
      projects = projects.map((project) => (project === folder ? { ...project, boards } : project));
    } else {
      const id = copy.projectId || MISSING_BOARD;
      const alone = { id, name: '', isOnlyHere: true, boards: [keptBoard(copy, id)] };
      projects = appendProjectIfAbsent(projects, alone) ?? projects;
    }
  }
  return projects;
}

export function applyBootRecoveryConflicts(plan: BootRecoveryPlan, rows: BoardRows): void {
  for (const { boardId } of plan.conflicts) rows.latch(boardId, { code: MISSING_BOARD, serverRevision: null });
}

/** Allows editing rows that are listed again. Other conflicts remain. */
export function releaseReturnedBoardLatches(plan: BootRecoveryPlan, projects: Projects, rows: BoardRows): string[] {
  const open = new Set(plan.conflicts.map(({ boardId }) => boardId));
  const returned = plan.decisions
    .map(({ boardId }) => boardId)
    .filter((boardId) => !open.has(boardId) && findBoard(projects, boardId))
    .filter((boardId) => rows.latchOf(boardId)?.code === MISSING_BOARD);
  for (const boardId of returned) rows.unlatch(boardId);
  return returned;
}

function keptBoard({ boardId, name, keptAt, lifecycleVersion }: LocalBodyInfo, folderId: FolderId): BoardRecord {
  return {
    id: boardId,
    name,
    projectId: folderId,
    lifecycleVersion,
    updatedAt: keptAt,
    unsaved: true,
    bodyLoaded: false,
    isOnlyHere: true,
  };
}

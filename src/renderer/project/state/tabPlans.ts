/** Plans how the tabs change when a board is closed, deleted, moved or created. The caller commits the plan. */

import { isBoardReadOnly, isTeamProjectAccess } from '../../../shared/board/access/boardAccessMode.ts';
import type { BoardRecord, ProjectRecord } from '../../../shared/board/records.ts';
import type { FolderId, ProjectId } from '../../../shared/ids.ts';
import { findBoard, type PlacedBoard } from './projectsState.ts';
import { normalizeOpenTabs, type OpenTab } from './tabSession.ts';

interface Front {
  currentProjectId: string | null;
  currentBoardId: string | null;
  openTabs: readonly OpenTab[];
}

type Projects = readonly ProjectRecord[];

export function planTabClose({ boardId, currentProjectId, currentBoardId, openTabs }: Front & { boardId: ProjectId }) {
  const wasActive = boardId === currentBoardId;
  const openTabsAtClose = normalizeOpenTabs(openTabs);
  const nextOpenTabs = openTabsAtClose.filter((tab) => tab.boardId !== boardId);
  const fallbackTab = wasActive ? neighborOf(openTabsAtClose, boardId) : null;
  return {
    wasActive,
    openTabsAtClose,
    nextOpenTabs,
    fallbackTab,
    nextProjectId: wasActive ? (fallbackTab?.projId ?? null) : currentProjectId,
    nextBoardId: wasActive ? (fallbackTab?.boardId ?? null) : currentBoardId,
    closedProjId: openTabsAtClose.find((tab) => tab.boardId === boardId)?.projId ?? currentProjectId,
    /** The canvas always shows the current board, whichever tab is closed. */
    saveTargetBoardId: wasActive ? boardId : currentBoardId,
  };
}

export function planBoardDeleteTabs({
  projects,
  projId,
  boardId,
  currentProjectId,
  currentBoardId,
  openTabs,
}: Front & { projects: Projects; projId: string; boardId: ProjectId }) {
  const isActiveDelete = boardId === currentBoardId;
  const tabs = normalizeOpenTabs(openTabs);
  const remaining = tabs.filter((tab) => tab.boardId !== boardId);
  const neighbor = neighborOf(tabs, boardId);
  const isUsable = findBoard(projects, neighbor?.boardId) !== null;
  const fallbackTab = isUsable ? neighbor : null;
  const plan = { isActiveDelete, fallbackTab, closedProjId: projId };
  if (!isActiveDelete) {
    return { ...plan, nextTabs: remaining, nextProjectId: currentProjectId, nextBoardId: currentBoardId };
  }
  return {
    ...plan,
    nextTabs: neighbor && !isUsable ? [] : remaining,
    nextProjectId: fallbackTab?.projId ?? null,
    nextBoardId: fallbackTab?.boardId ?? null,
  };
}

/** A moved board keeps its tab, which now belongs to the new folder. */
export function planBoardMoveTabs({
  projects,
  boardId,
  fromProjId,
  toProjId,
  currentProjectId,
  currentBoardId,
  openTabs,
}: Front & { projects: Projects; boardId: ProjectId; fromProjId: string; toProjId: string }) {
  const source = projects.find(({ id }) => id === fromProjId);
  if (!source?.boards.some(({ id }) => id === boardId)) return { ok: false } as const;
  const movedActiveBoard = boardId === currentBoardId;
  return {
    ok: true,
    movedActiveBoard,
    nextOpenTabs: openTabs.map((tab) => (tab.boardId === boardId ? { ...tab, projId: toProjId } : tab)),
    nextCurrentProjectId: movedActiveBoard ? toProjId : currentProjectId,
    nextCurrentBoardId: currentBoardId,
  } as const;
}

type Rebased =
  | { ok: true; nextProjects: Projects }
  | { ok: false; reason: 'invalid_board_creation_rebase' | 'target_project_missing'; nextProjects: Projects };

/** Adds the board to the current list, which may have changed while the server created the board. */
export function rebaseCreatedBoard({
  projects,
  targetProjectId,
  board,
}: {
  projects: Projects;
  targetProjectId: FolderId;
  board: BoardRecord;
}): Rebased {
  if (!targetProjectId || !board?.id) {
    return { ok: false, reason: 'invalid_board_creation_rebase', nextProjects: projects };
  }
  const target = projects.find(({ id }) => id === targetProjectId);
  if (!target) return { ok: false, reason: 'target_project_missing', nextProjects: projects };
  if (target.boards.some(({ id }) => id === board.id)) return { ok: true, nextProjects: projects };
  const grown = { ...target, boards: [...target.boards, board] };
  return { ok: true, nextProjects: projects.map((project) => (project === target ? grown : project)) };
}

/** Opens the new board only if the user has not switched to another one meanwhile. */
export function planCreatedBoardActivation({
  sourceBoardId,
  currentBoardId,
  currentProjectId,
  openTabs,
  activationRequested = true,
  ...creation
}: Front &
  Parameters<typeof rebaseCreatedBoard>[0] & { sourceBoardId: ProjectId | null; activationRequested?: boolean }) {
  const rebased = rebaseCreatedBoard(creation);
  if (!rebased.ok) return rebased;
  const { board, targetProjectId } = creation;
  const shouldOpenBoard = activationRequested && currentBoardId === sourceBoardId;
  return {
    ok: true,
    nextProjects: rebased.nextProjects,
    createdBoard: board,
    shouldOpenBoard,
    nextTabs: shouldOpenBoard ? withTab(openTabs, { boardId: board.id, projId: targetProjectId }) : openTabs,
    nextProjectId: shouldOpenBoard ? targetProjectId : currentProjectId,
    nextBoardId: shouldOpenBoard ? board.id : currentBoardId,
  } as const;
}

/** Adds a new tab at the end. An existing tab keeps its position. */
export function withTab(openTabs: readonly OpenTab[], tab: OpenTab): readonly OpenTab[] {
  return openTabs.some(({ boardId }) => boardId === tab.boardId) ? openTabs : [...openTabs, tab];
}

/**
 * Returns open boards of teams and other people that the new list no longer contains: they were deleted, or the account has
 * lost access.
 */
export function lostBoards(
  before: Pick<Front, 'openTabs'> & { projects: Projects },
  now: Pick<Front, 'openTabs'> & { projects: Projects },
): PlacedBoard[] {
  return now.openTabs.flatMap(({ boardId }) => {
    const place = findBoard(before.projects, boardId);
    const isForeign = place && (isTeamProjectAccess(place.project) || isBoardReadOnly(place.board));
    return isForeign && !findBoard(now.projects, boardId) ? [place] : [];
  });
}

/** Returns the tab that replaces a closed one: the next tab, or the previous one if the last tab was closed. */
function neighborOf(tabs: readonly OpenTab[], boardId: ProjectId): OpenTab | null {
  const remaining = tabs.filter((tab) => tab.boardId !== boardId);
  const position = Math.max(
    0,
    tabs.findIndex((tab) => tab.boardId === boardId),
  );
  return remaining[position] ?? remaining.at(-1) ?? null;
}

/** What happens to the tabs when a board is closed, deleted, moved or created. Plans only: one commit applies them. */
import { isTeamProjectAccess } from '../../../shared/board/access/boardAccessMode.ts';
import type { BoardRecord, ProjectRecord } from '../../../shared/board/records.ts';
import { findBoard } from './projectsState.ts';
import { normalizeOpenTabs, type OpenTab } from './tabSession.ts';

interface Front {
  currentProjectId: string | null;
  currentBoardId: string | null;
  openTabs: readonly OpenTab[];
}

type Projects = readonly ProjectRecord[];

export function planTabClose({ boardId, currentProjectId, currentBoardId, openTabs }: Front & { boardId: string }) {
  const wasActive = boardId === currentBoardId;
  const openTabsAtClose = normalizeOpenTabs(openTabs);
  const nextOpenTabs = openTabsAtClose.filter((tab) => tab.boardId !== boardId);
  const fallbackTab = wasActive ? neighbourOf(openTabsAtClose, boardId) : null;
  return {
    wasActive,
    openTabsAtClose,
    nextOpenTabs,
    fallbackTab,
    nextProjectId: wasActive ? (fallbackTab?.projId ?? null) : currentProjectId,
    nextBoardId: wasActive ? (fallbackTab?.boardId ?? null) : currentBoardId,
    closedProjId: openTabsAtClose.find((tab) => tab.boardId === boardId)?.projId ?? currentProjectId,
    /** The content on the canvas is that of the current board, whichever tab closes. */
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
}: Front & { projects: Projects; projId: string; boardId: string }) {
  const isActiveDelete = boardId === currentBoardId;
  const tabs = normalizeOpenTabs(openTabs);
  const remaining = tabs.filter((tab) => tab.boardId !== boardId);
  const neighbour = neighbourOf(tabs, boardId);
  const isUsable = findBoard(projects, neighbour?.boardId) !== null;
  const fallbackTab = isUsable ? neighbour : null;
  const plan = { isActiveDelete, fallbackTab, closedProjId: projId };
  if (!isActiveDelete) {
    return { ...plan, nextTabs: remaining, nextProjectId: currentProjectId, nextBoardId: currentBoardId };
  }
  return {
    ...plan,
    nextTabs: neighbour && !isUsable ? [] : remaining,
    nextProjectId: fallbackTab?.projId ?? null,
    nextBoardId: fallbackTab?.boardId ?? null,
  };
}

/** A moved board keeps its tab, under the folder that it lies in now. */
export function planBoardMoveTabs({
  projects,
  boardId,
  fromProjId,
  toProjId,
  currentProjectId,
  currentBoardId,
  openTabs,
}: Front & { projects: Projects; boardId: string; fromProjId: string; toProjId: string }) {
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

/** Into the list as it is now: it may have changed while the server created the board. */
export function rebaseCreatedBoard({
  projects,
  targetProjectId,
  board,
}: {
  projects: Projects;
  targetProjectId: string;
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

/** The new board opens only in front of somebody who still waits for it. */
export function planCreatedBoardActivation({
  sourceBoardId,
  currentBoardId,
  currentProjectId,
  openTabs,
  activationRequested = true,
  ...creation
}: Front & Parameters<typeof rebaseCreatedBoard>[0] & { sourceBoardId: string | null; activationRequested?: boolean }) {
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

/** A new tab goes to the end; one that is open stays where it is. */
export function withTab(openTabs: readonly OpenTab[], tab: OpenTab): readonly OpenTab[] {
  return openTabs.some(({ boardId }) => boardId === tab.boardId) ? openTabs : [...openTabs, tab];
}

/** Open boards of teams that a new list no longer names: they were deleted, or the account may not see them any more. */
export function lostTeamBoards(
  before: Pick<Front, 'openTabs'> & { projects: Projects },
  now: Pick<Front, 'openTabs'> & { projects: Projects },
): BoardRecord[] {
  return now.openTabs.flatMap(({ boardId }) => {
    const place = findBoard(before.projects, boardId);
    const isLost = place && isTeamProjectAccess(place.project) && !findBoard(now.projects, boardId);
    return isLost ? [place.board] : [];
  });
}

/** Whoever takes the place of a tab that goes: the one behind it, or the one before when it was the last. */
function neighbourOf(tabs: readonly OpenTab[], boardId: string): OpenTab | null {
  const remaining = tabs.filter((tab) => tab.boardId !== boardId);
  const position = Math.max(
    0,
    tabs.findIndex((tab) => tab.boardId === boardId),
  );
  return remaining[position] ?? remaining.at(-1) ?? null;
}

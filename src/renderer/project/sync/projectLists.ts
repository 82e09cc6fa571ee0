/** Lists of folders as the server sends them, joined with what this window holds. */

import { isTeamProjectAccess } from '../../../shared/board/access/boardAccessMode.ts';
import { isSameValue } from '../../../shared/board/content/plainValues.ts';
import type { BoardRecord, ProjectRecord } from '../../../shared/board/records.ts';
import { hasBoardBodyFields, isBoardBodyLoaded } from '../../../shared/board/rows/boardBodyLoadState.ts';
import { isRecord } from '../../../shared/records/looseValues.ts';
import { restoreCachedBoardBody } from '../records/boardRecord.ts';
import { normalizeProjects } from '../state/projectsState.ts';
import type { OpenTab } from '../state/tabSession.ts';

type Projects = readonly ProjectRecord[];

/** Bodies that are loaded stay with their rows, and what did not change stays the same object, so that lists keep still. */
export function adoptListedProjects(held: Projects, listed: Projects): ProjectRecord[] {
  const heldBoards = new Map(held.flatMap(({ boards }) => boards.map((board) => [board.id, board] as const)));
  const bodies = new Map([...heldBoards].filter(([, board]) => isBoardBodyLoaded(board) && hasBoardBodyFields(board)));
  return listed.map((project) => {
    const boards = project.boards.map((record) => {
      const board = restoreCachedBoardBody(record, bodies);
      const before = heldBoards.get(board.id);
      return before && isSameValue(before, board) ? before : board;
    });
    return { ...project, boards };
  });
}

/** Null when the list contradicts itself: then the one on the screen stays. */
export function collectTeamProjects(value: unknown): ProjectRecord[] | null {
  if (!Array.isArray(value)) return null;
  const named = value.filter((project) => isRecord(project) && isTeamProjectAccess(project));
  const projects = normalizeProjects(named);
  const projectIds = new Set(projects.map(({ id }) => id));
  const boardIds = projects.flatMap(({ boards }) => boards.map(({ id }) => id));
  const isSound = projectIds.size === named.length && new Set(boardIds).size === boardIds.length;
  return isSound ? projects : null;
}

/** A team board that is open keeps what this window knows of it beyond the list. */
export function mergeTeamProjectsPreservingOpenBoards({
  currentProjects,
  openTabs,
  teamProjects,
}: {
  currentProjects: Projects;
  openTabs: readonly OpenTab[];
  teamProjects: Projects | null;
}): { remoteProjects: Projects | null; preservedBoards: BoardRecord[] } {
  const preservedBoards: BoardRecord[] = [];
  if (!Array.isArray(teamProjects)) return { remoteProjects: teamProjects, preservedBoards };
  const preserve = (project: ProjectRecord, board: BoardRecord): BoardRecord => {
    const isOpen = openTabs.some(({ projId, boardId }) => projId === project.id && boardId === board.id);
    const held = currentProjects.find(({ id }) => id === project.id)?.boards.find(({ id }) => id === board.id);
    if (!isOpen || !held || !isBoardBodyLoaded(held)) return board;
    const merged = { ...held, ...board, bodyLoaded: true };
    preservedBoards.push(merged);
    return merged;
  };
  const remoteProjects = (teamProjects as Projects).map((project) => ({
    ...project,
    boards: project.boards.map((board) => preserve(project, board)),
  }));
  return { remoteProjects, preservedBoards };
}

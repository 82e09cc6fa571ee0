/** Merges project lists from the server with the data in this window. */

import { isTeamProjectAccess } from '../../../shared/board/access/boardAccessMode.ts';
import { isSameValue } from '../../../shared/board/content/plainValues.ts';
import type { BoardRecord, ProjectRecord } from '../../../shared/board/records.ts';
import { hasBoardBodyFields, isBoardBodyLoaded } from '../../../shared/board/rows/boardBodyLoadState.ts';
import { isRecord } from '../../../shared/records/looseValues.ts';
import { restoreCachedBoardBody } from '../records/boardRecord.ts';
import { normalizeProjects } from '../state/projectsState.ts';
import type { OpenTab } from '../state/tabSession.ts';

type Projects = readonly ProjectRecord[];

/** Keeps loaded contents, and reuses unchanged objects so that lists don't render again. */
export function adoptListedProjects(held: Projects, listed: Projects): ProjectRecord[] {
  // Holds every board, for the comparison below, while the second map holds only those whose
  // content can be restored.
  const heldBoards = new Map(held.flatMap(({ boards }) => boards.map((board) => [board.id, board] as const)));
  const bodies = new Map([...heldBoards].filter(([, board]) => isBoardBodyLoaded(board) && hasBoardBodyFields(board)));
  return listed.map((project) => {
    const boards = project.boards.map((record) => {
      // Restore before comparing. A listed row without content would otherwise differ from the
      // loaded board, and its object would be replaced each time.
      const board = restoreCachedBoardBody(record, bodies);
      const before = heldBoards.get(board.id);
      return before && isSameValue(before, board) ? before : board;
    });
    // The project object is new on every call, even if all of its boards are reused.
    return { ...project, boards };
  });
}

/** The server doesn't store when the account opened projects of others, so the window keeps the times that it knows. */
export function keepLastOpenings(held: Projects, listed: Projects): ProjectRecord[] {
  // Times are looked up by board id alone, so they survive a move to another project. A listed
  // time takes precedence, and a board without either gets null.
  const openings = new Map(held.flatMap(({ boards }) => boards.map(({ id, lastOpenedAt }) => [id, lastOpenedAt])));
  return listed.map((project) => ({
    ...project,
    boards: project.boards.map((board) => ({
      ...board,
      lastOpenedAt: board.lastOpenedAt ?? openings.get(board.id) ?? null,
    })),
  }));
}

/** Returns null if the list is inconsistent. The caller then keeps the current one. */
export function collectTeamProjects(value: unknown): ProjectRecord[] | null {
  // A failed read arrives here as an error string and gives null, while an empty array is a valid
  // list and gives [].
  if (!Array.isArray(value)) return null;
  // Entries that are not team projects are left out without making the list inconsistent.
  const named = value.filter((project) => isRecord(project) && isTeamProjectAccess(project));
  const projects = normalizeProjects(named);
  const projectIds = new Set(projects.map(({ id }) => id));
  const boardIds = projects.flatMap(({ boards }) => boards.map(({ id }) => id));
  // Three named entries that yield only two distinct projects are rejected, whether one was
  // dropped or two share an id. So is a list in which a board id occurs twice.
  const isSound = projectIds.size === named.length && new Set(boardIds).size === boardIds.length;
  return isSound ? projects : null;
}

/** Keeps the loaded content of open team boards. */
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
  // Passes null on, which tells the caller to leave its current projects alone.
  if (!Array.isArray(teamProjects)) return { remoteProjects: teamProjects, preservedBoards };
  const preserve = (project: ProjectRecord, board: BoardRecord): BoardRecord => {
    // Both ids must match, so a tab that names another project does not count.
    const isOpen = openTabs.some(({ projId, boardId }) => projId === project.id && boardId === board.id);
    const held = currentProjects.find(({ id }) => id === project.id)?.boards.find(({ id }) => id === board.id);
    if (!isOpen || !held || !isBoardBodyLoaded(held)) return board;
    // Listed fields win, and held ones fill in what the row lacks, such as the content. The flag
    // comes last because the listed row may carry false.
    const merged = { ...held, ...board, bodyLoaded: true };
    preservedBoards.push(merged);
    return merged;
  };
  // This pass also fills preservedBoards, in the order of the list.
  const remoteProjects = (teamProjects as Projects).map((project) => ({
    ...project,
    boards: project.boards.map((board) => preserve(project, board)),
  }));
  return { remoteProjects, preservedBoards };
}

/** Small pure functions that change the project list. */
import type { BoardRecord, ProjectRecord } from '../../../shared/board/records.ts';
import type { ProjectsState } from './projectsState.ts';

type Projects = readonly ProjectRecord[];

/**
 * Stamps one time on the current folder and on the current board's row. The row is matched by its
 * id in every folder, so a current board listed outside the current folder is stamped too, while
 * that other folder keeps its own time. Without a current board, the same array comes back.
 */
export function stampLastOpened(
  projects: Projects,
  { currentProjectId, currentBoardId }: Pick<ProjectsState, 'currentProjectId' | 'currentBoardId'>,
  time: string = new Date().toISOString(),
): Projects {
  if (!currentBoardId) return projects;
  return projects.map((project) => {
    const isCurrent = project.id === currentProjectId;
    // Untouched folders keep their object identity.
    if (!isCurrent && !project.boards.some(({ id }) => id === currentBoardId)) return project;
    const boards = project.boards.map((board) =>
      board.id === currentBoardId ? { ...board, lastOpenedAt: time } : board,
    );
    return { ...project, ...(isCurrent && { lastOpenedAt: time }), boards };
  });
}

/** Adds a folder without rows that another folder already lists. Returns null if the folder exists. */
export function appendProjectIfAbsent(projects: Projects, project: Partial<ProjectRecord> | null): Projects | null {
  if (!project?.id || projects.some(({ id }) => id === project.id)) return null;
  // Collects board ids across all folders, so a board already placed elsewhere is not listed a
  // second time.
  const listed = new Set(projects.flatMap(({ boards }) => boards.map(({ id }) => id)));
  const boards = (project.boards ?? []).filter(({ id }: BoardRecord) => id && !listed.has(id));
  return [...projects, { ...project, boards } as ProjectRecord];
}

/** Exported files carry the name of their project, because users collect files of several projects in one folder. */
import { withProjectName } from '../../shared/files/fileNames.ts';
import type { ProjectId } from '../../shared/ids.ts';
import { openBoards, projects } from './index.ts';
import { findBoard } from './state/projectsState.ts';

/** Returns a name such as "House Kim - Estimate", without an extension. */
export function exportNameOf(boardId: ProjectId, title: string): string {
  return withProjectName(projectNameOf(boardId), title);
}

/** A project of another account can be open without being in the list. */
export function projectNameOf(boardId: ProjectId): string {
  const listed = findBoard(projects.store.getState().projects, boardId)?.board;
  return listed?.name ?? openBoards.get(boardId)?.projectName() ?? '';
}

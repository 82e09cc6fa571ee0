import type { ProjectId } from '../../../shared/ids.ts';
import { ownTitle } from '../../../shared/records/untitled.ts';
import { i18n } from '../../locales/index.ts';
import { projectActions, projects } from '../../project/index.ts';
import { createBoardId } from '../../project/records/boardRecord.ts';
import { findBoard } from '../../project/state/projectsState.ts';

/** The new projects by document. Without them, each failed attempt to save a document would leave an empty project. */
const newProjects = new Map<string, ProjectId>();

/** Creates a project for a copy of a document that can't be saved in its own project. */
export async function createProjectForCopy({ id: documentId, title }: { id: string; title: string }) {
  let id = newProjects.get(documentId);
  if (!id || !findBoard(projects.store.getState().projects, id)) {
    id = createBoardId();
    await projectActions.createProject({ id, name: ownTitle(title) || i18n.t('common:boardList.newName') });
    newProjects.set(documentId, id);
  }
  return id;
}

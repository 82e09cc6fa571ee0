import type { ProjectId } from '../../../shared/ids.ts';
import { ownTitle } from '../../../shared/records/untitled.ts';
import { i18n } from '../../locales/index.ts';
import { projectActions, projects } from '../../project/index.ts';
import { createBoardId } from '../../project/records/boardRecord.ts';
import { findBoard } from '../../project/state/projectsState.ts';

interface NewProject {
  id: ProjectId;
  isCreated: boolean;
}

/** The new projects by document. Without them, each failed attempt to save a document would leave an empty project. */
const newProjects = new Map<string, NewProject>();

/** Creates a project for a copy of a document that can't be saved in its own project. */
export async function createProjectForCopy({ id: documentId, title }: { id: string; title: string }) {
  const earlier = newProjects.get(documentId);
  if (earlier?.isCreated && findBoard(projects.store.getState().projects, earlier.id)) return earlier.id;
  // If the answer to an earlier attempt was lost, the same id prevents a second project.
  const project = earlier && !earlier.isCreated ? earlier : { id: createBoardId(), isCreated: false };
  newProjects.set(documentId, project);
  const { id } = project;
  await projectActions.createProject({ id, name: ownTitle(title) || i18n.t('common:boardList.newName') });
  project.isCreated = true;
  return id;
}

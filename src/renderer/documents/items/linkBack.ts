import type { ProjectId } from '../../../shared/ids.ts';
import { pageLink } from '../../platform/pages/navigation.ts';
import { isHomeProject } from '../../project/access/homeProject.ts';

/** Returns the key of the label for `linkBack` in the "pages" texts. */
export function labelBack(boardId: ProjectId, canvas: string | null | undefined) {
  if (canvas) return 'backToBoard';
  return isHomeProject(boardId) ? 'backToDocuments' : 'backToProject';
}

/**
 * Returns the link from an open document to the board that the user came from, or else to the list that contains the
 * document.
 */
export function linkBack(boardId: ProjectId, canvas: string | null | undefined): string {
  if (canvas) return pageLink('board', { id: boardId, canvas });
  return isHomeProject(boardId) ? pageLink('files', { view: 'documents' }) : pageLink('project', { id: boardId });
}

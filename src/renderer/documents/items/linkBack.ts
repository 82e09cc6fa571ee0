import { pageLink } from '../../platform/pages/navigation.ts';
import { isHomeProject } from '../../project/access/homeProject.ts';

/** From an open document to the board that somebody came from, or to the list that has it. */
export function linkBack(boardId: string, canvas: string | null | undefined): string {
  if (canvas) return pageLink('board', { id: boardId, canvas });
  return isHomeProject(boardId) ? pageLink('files', { view: 'documents' }) : pageLink('project', { id: boardId });
}

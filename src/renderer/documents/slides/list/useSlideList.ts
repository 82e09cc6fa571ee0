import type { DrawingDocumentSummaryRow } from '../../../../shared/drawing/drawingDocument.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { useLoaded } from '../../../platform/useLoaded.ts';
import { useReturnToWindow } from '../../../platform/useReturnToWindow.ts';
import { findHomeProjectAmong, isHomeProject } from '../../../project/access/homeProject.ts';
import { projects } from '../../../project/index.ts';
import { byLastUse, recentItems } from '../../items/recentItems.ts';
import { waitForClosingSlides } from '../session/closingSlides.ts';
import { callDrawings, drawingSpaceOf } from '../session/drawingCalls.ts';

/** "all" includes the account's slides in other projects, and those that are in no project. */
export function useSlideList(boardId: ProjectId, view: 'current' | 'all') {
  const [loaded, reload] = useLoaded(async () => {
    await waitForClosingSlides();
    const documentSpace = drawingSpaceOf(boardId);
    const answer = await callDrawings('drawing-document:list-summaries', { documentSpace, boardId });
    if (view === 'all') {
      // A computer that does not know the home project yet would leave out its slides.
      const boardIds = answer.documents.flatMap(({ boardId: id }) => (id && projects.isDeleted(id) ? id : []));
      await findHomeProjectAmong(boardIds);
    }
    const onlyBoardId = documentSpace.kind === 'personal' && view === 'current' ? boardId : null;
    const rows = documentListRows(answer.documents, onlyBoardId, recentItems());
    // Otherwise, a project would seem to have no slides if they are not on this computer.
    if (rows.length === 0 && !answer.isComplete) throw codedError('markup_server_unavailable');
    return rows;
  });
  useReturnToWindow(reload);
  return [loaded, reload] as const;
}

/**
 * Returns the slides of one project or of all, sorted by the last opening or change, with the latest first. The account
 * must not see slides of projects that it has lost or that are in the trash, even if they are still on this computer.
 */
export function documentListRows(
  documents: readonly DrawingDocumentSummaryRow[],
  onlyBoardId: string | null,
  opened: Readonly<Record<string, number>>,
): DrawingDocumentSummaryRow[] {
  const isListed = ({ boardId }: DrawingDocumentSummaryRow) =>
    onlyBoardId === null
      ? boardId === null || isHomeProject(boardId) || !projects.isDeleted(boardId)
      : boardId === onlyBoardId;
  return documents.filter(isListed).sort(byLastUse(opened));
}

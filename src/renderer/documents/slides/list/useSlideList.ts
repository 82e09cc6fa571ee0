import type { DrawingDocumentSummaryRow } from '../../../../shared/drawing/drawingDocument.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { useFreshList } from '../../../platform/useChecksWhileVisible.ts';
import { useLoaded } from '../../../platform/useLoaded.ts';
import { byLastUse, recentItems } from '../../items/recentItems.ts';
import { waitForClosingSlides } from '../session/closingSlides.ts';
import { callDrawings, drawingSpaceOf } from '../session/drawingCalls.ts';

/** "all" includes the account's slides in other projects, and those that are in no project. */
export function useSlideList(boardId: ProjectId, view: 'current' | 'all') {
  const list = useLoaded(async () => {
    await waitForClosingSlides();
    const documentSpace = drawingSpaceOf(boardId);
    const { documents } = await callDrawings('drawing-document:list-summaries', { documentSpace, boardId });
    return documentListRows(
      documents,
      documentSpace.kind === 'personal' && view === 'current' ? boardId : null,
      recentItems(),
    );
  });
  useFreshList(...list, `${boardId} ${view}`);
  return list;
}

/** Sorts by the last opening or change, with the latest first. */
export function documentListRows(
  documents: readonly DrawingDocumentSummaryRow[],
  onlyBoardId: string | null,
  opened: Readonly<Record<string, number>>,
): DrawingDocumentSummaryRow[] {
  return documents.filter(({ boardId }) => onlyBoardId === null || boardId === onlyBoardId).sort(byLastUse(opened));
}

import type { DrawingDocumentSummaryRow } from '../../../../shared/drawing/drawingDocument.ts';
import { useLoaded } from '../../../platform/useLoaded.ts';
import { askDrawings, drawingSpaceOf } from '../session/drawingCalls.ts';

/** "all": also the account's slides of other projects, and those that belong to none. */
export function useSlideList(boardId: string, view: 'current' | 'all') {
  return useLoaded(async () => {
    const documentSpace = drawingSpaceOf(boardId);
    const { documents } = await askDrawings('drawing-document:list-summaries', { documentSpace, boardId });
    return documentListRows(documents, documentSpace.kind === 'personal' && view === 'current' ? boardId : null);
  });
}

/** The newest first. */
export function documentListRows(
  documents: readonly DrawingDocumentSummaryRow[],
  onlyBoardId: string | null,
): DrawingDocumentSummaryRow[] {
  const time = ({ updatedAt }: DrawingDocumentSummaryRow) => Date.parse(updatedAt ?? '') || 0;
  return documents
    .filter(({ boardId }) => onlyBoardId === null || boardId === onlyBoardId)
    .sort((a, b) => time(b) - time(a));
}

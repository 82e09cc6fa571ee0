/** The slides that cards on boards stand for, as the lists of their projects know them. */
import { createStore } from 'zustand/vanilla';
import type { DrawingDocumentSummaryRow } from '../../../../shared/drawing/drawingDocument.ts';
import { onAccountCleanup } from '../../../platform/session/accountCleanup.ts';
import { askDrawings, drawingSpaceOf } from '../session/drawingCalls.ts';

/** All cards of a board ask at the same moment. */
const FRESH_MS = 1_000;

interface SlideRows {
  /** A project is missing until its list was read. */
  rowsByBoard: Readonly<Record<string, readonly DrawingDocumentSummaryRow[]>>;
}

export const slideRows = createStore<SlideRows>(() => ({ rowsByBoard: {} }));

const readAt = new Map<string, number>();

onAccountCleanup(() => {
  readAt.clear();
  slideRows.setState({ rowsByBoard: {} });
});

export function refreshSlideRows(boardId: string): void {
  if (Date.now() - (readAt.get(boardId) ?? 0) < FRESH_MS) return;
  readAt.set(boardId, Date.now());
  void loadSlideRows(boardId).catch((error: unknown) => {
    // The cards keep the titles that are stored with them.
    console.warn('[slides] the slides of a board could not be listed:', error);
  });
}

export async function loadSlideRows(boardId: string): Promise<void> {
  const request = { documentSpace: drawingSpaceOf(boardId), boardId };
  const { documents } = await askDrawings('drawing-document:list-summaries', request);
  slideRows.setState(({ rowsByBoard }) => ({ rowsByBoard: { ...rowsByBoard, [boardId]: documents } }));
}

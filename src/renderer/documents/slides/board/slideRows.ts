/** The slides that cards on boards stand for, as the lists of their projects know them. */
import { createStore } from 'zustand/vanilla';
import { pause } from '../../../../shared/async/pause.ts';
import type { DrawingDocumentSummaryRow } from '../../../../shared/drawing/drawingDocument.ts';
import { onAccountCleanup } from '../../../platform/session/accountCleanup.ts';
import { listDeletedSlides } from '../list/slideCommands.ts';
import { askDrawings, drawingSpaceOf } from '../session/drawingCalls.ts';

/** All cards of a board ask at the same moment. */
const FRESH_MS = 1_000;
/** New slides are sent to the server after their card, and later if their author's connection is slow. */
const ARRIVAL_CHECKS_MS = [1_000, 3_000, 5_000, 10_000, 20_000, 40_000];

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

/**
 * Returns whether slides that are missing from the lists were deleted. Somebody else's new slides are missing too at
 * first, so the lists are read again until the slides arrive or the trash names them.
 */
export async function areSlidesDeleted(
  documentId: string,
  boardIds: readonly string[],
  signal: AbortSignal,
): Promise<boolean> {
  const isListed = () =>
    boardIds.some((id) => slideRows.getState().rowsByBoard[id]?.some((row) => row.id === documentId));
  for (const delayMs of ARRIVAL_CHECKS_MS) {
    const deleted = await Promise.all(boardIds.map((id) => listDeletedSlides(id).catch(() => [])));
    if (deleted.flat().some(({ id }) => id === documentId)) return !signal.aborted;
    await pause(delayMs);
    if (signal.aborted) return false;
    for (const id of boardIds) refreshSlideRows(id);
    if (isListed()) return false;
  }
  return !isListed();
}

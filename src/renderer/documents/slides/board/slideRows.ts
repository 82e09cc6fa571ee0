/** Caches the lists of slides, by project, for the cards on boards. */

import { createStore } from 'zustand/vanilla';
import { pause } from '../../../../shared/async/pause.ts';
import { createSingleFlight } from '../../../../shared/async/singleFlight.ts';
import type { DrawingDocumentSummaryRow } from '../../../../shared/drawing/drawingDocument.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import { onAccountCleanup } from '../../../platform/session/accountCleanup.ts';
import { listDeletedSlides } from '../list/slideCommands.ts';
import { waitForClosingSlides } from '../session/closingSlides.ts';
import { callDrawings, drawingSpaceOf } from '../session/drawingCalls.ts';

/**
 * All cards of a board request the list at the same moment. A list that was requested this recently is not requested
 * again.
 */
const FRESH_MS = 1_000;
/**
 * The card of new slides can arrive before the slides themselves, for example if their author has a slow connection.
 */
const ARRIVAL_CHECKS_MS = [1_000, 3_000, 5_000, 10_000, 20_000, 40_000];

interface SlideRows {
  /** Projects whose list is not loaded yet are missing. */
  rowsByBoard: Readonly<Record<string, readonly DrawingDocumentSummaryRow[]>>;
}

export const slideRows = createStore<SlideRows>(() => ({ rowsByBoard: {} }));

const readAt = new Map<string, number>();
/** Projects whose last list has all slides. The others may lack some, because the server didn't answer. */
const complete = new Set<string>();

onAccountCleanup(() => {
  readAt.clear();
  complete.clear();
  slideRows.setState({ rowsByBoard: {} });
});

export function refreshSlideRows(boardId: ProjectId): void {
  if (Math.abs(Date.now() - (readAt.get(boardId) ?? 0)) < FRESH_MS) return;
  readAt.set(boardId, Date.now());
  void loadSlideRows(boardId).catch((error: unknown) => {
    // The cards then show the titles that are stored in them.
    console.warn('[slides] the slides of a board could not be listed:', error);
  });
}

export async function loadSlideRows(boardId: ProjectId): Promise<void> {
  await waitForClosingSlides();
  const request = { documentSpace: drawingSpaceOf(boardId), boardId };
  const { documents, isComplete } = await callDrawings('drawing-document:list-summaries', request);
  if (isComplete) complete.add(boardId);
  else complete.delete(boardId);
  // Otherwise, every card would be rendered again.
  if (JSON.stringify(documents) === JSON.stringify(memberOf(slideRows.getState().rowsByBoard, boardId))) return;
  slideRows.setState(({ rowsByBoard }) => ({ rowsByBoard: { ...rowsByBoard, [boardId]: documents } }));
}

const loading = createSingleFlight<void>();

/** Calls at the same moment cause only one request. */
export function loadSlideRowsOnce(boardId: ProjectId): Promise<void> {
  return loading.run(boardId, () => loadSlideRows(boardId));
}

/**
 * Returns whether slides that are missing from the lists were deleted. New slides of other users are also missing at
 * first, so the lists are read repeatedly until the slides arrive or are found in the trash.
 */
export async function areSlidesDeleted(
  documentId: string,
  boardIds: readonly string[],
  signal: AbortSignal,
): Promise<boolean> {
  const isListed = () =>
    boardIds.some((id) => memberOf(slideRows.getState().rowsByBoard, id)?.some((row) => row.id === documentId));
  for (const delayMs of ARRIVAL_CHECKS_MS) {
    const deleted = await Promise.all(boardIds.map((id) => listDeletedSlides(id).catch(() => [])));
    if (deleted.flat().some(({ id }) => id === documentId)) return !signal.aborted;
    await pause(delayMs);
    if (signal.aborted) return false;
    for (const id of boardIds) refreshSlideRows(id);
    if (isListed()) return false;
  }
  return !isListed() && boardIds.every((id) => complete.has(id));
}

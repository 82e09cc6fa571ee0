/** Pictures for slides that have none stored: those that come from another computer, and new copies. */
import { type RefObject, useEffect, useState } from 'react';
import { createPermits } from '../../../../shared/async/permits.ts';
import type { DrawingDocumentSummaryRow } from '../../../../shared/drawing/drawingDocument.ts';
import { createPromiseCache } from '../../../bridge/index.ts';
import { onAccountCleanup } from '../../../platform/session/accountCleanup.ts';
import { askDrawings, drawingSpaceOf } from '../session/drawingCalls.ts';

const WIDTH = 480;

const drawn = createPromiseCache<string>({ maxEntries: 200 });
/** Slides from another computer are fetched first. */
const permits = createPermits(1);

onAccountCleanup(drawn.clear);

/** Nothing is fetched before `place` comes into view, or is drawn for an export. Undefined until it is known. */
export function useSlidePreview(
  row: DrawingDocumentSummaryRow | null | undefined,
  boardId: string,
  place: RefObject<Element | null>,
): string | null | undefined {
  const [picture, setPicture] = useState<string | null>();
  const stored = row?.thumbnailUrl ?? null;
  const { id, updatedAt } = row ?? {};
  useEffect(() => {
    const { current } = place;
    if (stored || !id || !current) return;
    let isShown = true;
    const show = () =>
      drawn
        .resolve(`${id} ${updatedAt}`, () => permits.run(() => draw(id, boardId)))
        .catch((error: unknown) => {
          console.warn('[slides] a preview could not be drawn:', error);
          return null;
        })
        .then((next) => isShown && setPicture(next));
    const watcher = new IntersectionObserver((entries) => {
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
      watcher.disconnect();
      void show();
    });
    // An export draws its frame where nothing ever comes into view.
    if (current.closest('[data-export-stage]')) void show();
    else watcher.observe(current);
    return () => {
      isShown = false;
      watcher.disconnect();
    };
  }, [stored, id, updatedAt, boardId, place]);
  return stored ?? picture;
}

async function draw(id: string, boardId: string): Promise<string> {
  const documentSpace = drawingSpaceOf(boardId);
  const { document } = await askDrawings('drawing-document:load', { documentSpace, id });
  const { drawDocumentPreview } = await import('../canvas/documentPreview.ts');
  return drawDocumentPreview(document, documentSpace, WIDTH);
}

/** Draws previews for slides that have none stored, such as new copies and slides from another computer. */

import { type RefObject, useEffect, useState } from 'react';
import { createPermits } from '../../../../shared/async/permits.ts';
import type { DrawingDocumentSummaryRow } from '../../../../shared/drawing/drawingDocument.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { createPromiseCache } from '../../../bridge/index.ts';
import { onAccountCleanup } from '../../../platform/session/accountCleanup.ts';
import { callDrawings, drawingSpaceOf } from '../session/drawingCalls.ts';

const WIDTH = 480;

const drawn = createPromiseCache<string>({ maxEntries: 200 });
/** Slides from another computer have to be downloaded first, so previews are drawn one at a time. */
const permits = createPermits(1);

onAccountCleanup(drawn.clear);

/**
 * Returns the preview, or undefined while it is unknown. It is only loaded when `place` is visible, or when it is drawn
 * for an export.
 */
export function useSlidePreview(
  row: DrawingDocumentSummaryRow | null | undefined,
  boardId: ProjectId,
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
    // An export renders its frame outside of the visible area, where the observer would never fire.
    if (current.closest('[data-export-stage]')) void show();
    else watcher.observe(current);
    return () => {
      isShown = false;
      watcher.disconnect();
    };
  }, [stored, id, updatedAt, boardId, place]);
  return stored ?? picture;
}

async function draw(id: string, boardId: ProjectId): Promise<string> {
  const documentSpace = drawingSpaceOf(boardId);
  const { document } = await callDrawings('drawing-document:load', { documentSpace, id });
  const { drawDocumentPreview } = await import('../canvas/documentPreview.ts');
  return drawDocumentPreview(document, documentSpace, WIDTH);
}

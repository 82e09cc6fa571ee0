/** Draws previews for slides that have none stored, such as new copies and slides from another computer. */

import { type RefObject, useEffect, useLayoutEffect, useState } from 'react';
import { createPermits } from '../../../../shared/async/permits.ts';
import type { DrawingDocumentSummaryRow } from '../../../../shared/drawing/drawingDocument.ts';
import { isReviewObject } from '../../../../shared/drawing/reviewSummary.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { createPromiseCache } from '../../../bridge/index.ts';
import { onAccountCleanup } from '../../../platform/session/accountCleanup.ts';
import { callDrawings, drawingSpaceOf } from '../session/drawingCalls.ts';

const WIDTH = 480;

const drawn = createPromiseCache<string>({ maxEntries: 200 });
/** Slides from another computer have to be downloaded first, so previews are drawn one at a time. */
const permits = createPermits(1);
/** An export doesn't wait for the previews of other cards. */
const exportPermits = createPermits(1);

onAccountCleanup(drawn.clear);

/**
 * Returns the preview, or undefined while it is unknown. It is only loaded when `place` is visible, or when it is drawn
 * for an export. Exports are sent to clients, so they never show the stored preview: it may contain a hidden page or
 * review comments.
 */
export function useSlidePreview(
  row: DrawingDocumentSummaryRow | null | undefined,
  boardId: ProjectId,
  place: RefObject<Element | null>,
): string | null | undefined {
  const [picture, setPicture] = useState<string | null>();
  const [isExport, setIsExport] = useState(false);
  // Must run before the export checks whether the card is still loading.
  useLayoutEffect(() => setIsExport(Boolean(place.current?.closest('[data-export-stage]'))), [place]);
  const stored = isExport ? null : (row?.thumbnailUrl ?? null);
  const { id, updatedAt = null } = row ?? {};
  useEffect(() => {
    const { current } = place;
    if (stored || !id || !current) return;
    let isShown = true;
    // The export counts these elements, and warns the user before the file is sent to a client.
    const markMissing = () => current.setAttribute('data-missing-picture', '');
    const show = () =>
      (isExport
        ? exportPermits.run(() => drawForExport(id, boardId, markMissing))
        : drawSlidePreview({ id, updatedAt }, boardId)
      )
        .catch((error: unknown) => {
          console.warn('[slides] a preview could not be drawn:', error);
          if (isExport) markMissing();
          return null;
        })
        .then((next) => isShown && setPicture(next));
    const watcher = new IntersectionObserver((entries) => {
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
      watcher.disconnect();
      void show();
    });
    // An export renders its frame outside of the visible area, where the observer would never fire.
    if (isExport) void show();
    else watcher.observe(current);
    return () => {
      isShown = false;
      watcher.disconnect();
    };
  }, [isExport, stored, id, updatedAt, boardId, place]);
  return stored ?? picture;
}

/** A preview without some of its images isn't cached, so that the next time the card appears, it is drawn again. */
export function drawSlidePreview(
  { id, updatedAt }: Pick<DrawingDocumentSummaryRow, 'id' | 'updatedAt'>,
  boardId: ProjectId,
): Promise<string | null> {
  const key = `${id} ${updatedAt}`;
  return drawn.resolve(key, () => permits.run(() => draw(id, boardId, () => drawn.delete(key))));
}

async function draw(id: string, boardId: ProjectId, onMissingImages: () => void): Promise<string> {
  const documentSpace = drawingSpaceOf(boardId);
  const { document } = await callDrawings('drawing-document:load', { documentSpace, id });
  const { drawDocumentPreview } = await import('../canvas/documentPreview.ts');
  return drawDocumentPreview(document, documentSpace, WIDTH, { onMissingImages });
}

/** Draws the first page that isn't hidden, without reviews. Returns null if all pages are hidden. */
async function drawForExport(id: string, boardId: ProjectId, onMissingImages: () => void): Promise<string | null> {
  const documentSpace = drawingSpaceOf(boardId);
  const load = async (pageId?: string) =>
    (await callDrawings('drawing-document:load', { documentSpace, id, pageId })).document;
  const document = await load();
  const first = document.pages.find(({ hidden }) => !hidden);
  if (!first) return null;
  const { drawDocumentPreview } = await import('../canvas/documentPreview.ts');
  const shown = document.page.id === first.id ? document : await load(first.id);
  const isShown = (object: LooseRecord) => !isReviewObject(object);
  return drawDocumentPreview(shown, documentSpace, WIDTH, { isShown, onMissingImages });
}

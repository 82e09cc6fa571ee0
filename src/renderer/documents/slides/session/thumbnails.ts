/**
 * Draws thumbnails for pages that have none stored. Thumbnails are not synced, and a change of the page size deletes
 * them.
 */
import { createStore } from 'zustand';
import { createPermits } from '../../../../shared/async/permits.ts';
import type { DrawingSpace, PublicDrawingPageSummary } from '../../../../shared/drawing/drawingDocument.ts';
import { createPageObjects, drawPicture } from '../canvas/pageObjects.ts';
import { callDrawings } from './drawingCalls.ts';
import type { createDocumentMedia } from './media.ts';

const WIDTH = 300;

export function createThumbnails(
  place: { documentSpace: DrawingSpace; id: string },
  media: Pick<ReturnType<typeof createDocumentMedia>, 'address' | 'missing'>,
) {
  const store = createStore<Readonly<Record<string, string>>>(() => ({}));
  const requested = new Set<string>();
  /** The ids of pages that were drawn without some of their images, by thumbnail key. */
  const incomplete = new Map<string, string>();
  const permits = createPermits(1);

  async function draw(pageId: string, key: string): Promise<void> {
    const { documentSpace, id } = place;
    const { document } = await callDrawings('drawing-document:load', { documentSpace, id, pageId });
    await window.document.fonts.load('16px Pretendard');
    const objects = await createPageObjects(document, media.address);
    if (objects.some(({ sornKept }) => sornKept)) incomplete.set(key, pageId);
    store.setState({ [key]: drawPicture(objects, document.pageSetup, WIDTH) });
  }

  function drawSoon(pageId: string, key: string): void {
    permits
      .run(() => draw(pageId, key))
      .catch((error: unknown) => {
        console.warn('[slides] a preview could not be drawn:', error);
        requested.delete(key);
      });
  }

  return {
    store,
    request(page: PublicDrawingPageSummary, look: string): void {
      const key = thumbnailKey(page, look);
      if (requested.has(key)) return;
      requested.add(key);
      drawSoon(page.id, key);
    },
    /** Call it after missing images have arrived. */
    drawIncomplete(): void {
      const pages = [...incomplete];
      incomplete.clear();
      for (const [key, pageId] of pages) drawSoon(pageId, key);
    },
  };
}

/** `look` describes what all pages share, such as their size. A changed page or look gets a new thumbnail. */
export function thumbnailKey({ id, revision }: PublicDrawingPageSummary, look: string): string {
  return `${id} ${revision} ${look}`;
}

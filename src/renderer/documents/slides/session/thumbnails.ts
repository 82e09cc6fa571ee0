/** Draws the pages that have no stored picture: another paper takes them all away, and they don't come from the server. */
import { createStore } from 'zustand';
import { createPermits } from '../../../../shared/async/permits.ts';
import type { DrawingSpace, PublicDrawingPageSummary } from '../../../../shared/drawing/drawingDocument.ts';
import { createPageObjects, drawPicture } from '../canvas/pageObjects.ts';
import type { MediaAddress } from '../canvas/storedObjects.ts';
import { askDrawings } from './drawingCalls.ts';

const WIDTH = 300;

export function createThumbnails(place: { documentSpace: DrawingSpace; id: string }, mediaAddress: MediaAddress) {
  const store = createStore<Readonly<Record<string, string>>>(() => ({}));
  const requested = new Set<string>();
  const permits = createPermits(1);

  async function draw(pageId: string, key: string): Promise<void> {
    const { documentSpace, id } = place;
    const { document } = await askDrawings('drawing-document:load', { documentSpace, id, pageId });
    await window.document.fonts.load('16px Pretendard');
    const objects = await createPageObjects(document, mediaAddress);
    store.setState({ [key]: drawPicture(objects, document.pageSetup, WIDTH) });
  }

  return {
    store,
    request(page: PublicDrawingPageSummary, paper: string): void {
      const key = thumbnailKey(page, paper);
      if (requested.has(key)) return;
      requested.add(key);
      permits
        .run(() => draw(page.id, key))
        .catch((error: unknown) => {
          console.warn('[slides] a preview could not be drawn:', error);
          requested.delete(key);
        });
    },
  };
}

/** A page that was changed gets another picture. */
export function thumbnailKey({ id, revision }: PublicDrawingPageSummary, paper: string): string {
  return `${id} ${revision} ${paper}`;
}

/** Creates slides for an import. They stay hidden until they are complete, and are deleted if the import fails. */

import type { CreateDrawingDocument, DrawingChange } from '../../../../shared/channels/drawingDocument.ts';
import type { PublicDrawingDocument } from '../../../../shared/drawing/drawingDocument.ts';
import type { DrawingOverlayMediaEntry } from '../../../../shared/drawing/overlayMedia.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { callDrawings, drawingSpaceOf } from '../session/drawingCalls.ts';

/**
 * The condition applies Omit to each kind of change separately. Omit on the whole union would keep
 * only the fields that all kinds have in common.
 */
type WithoutRevision<Change> = Change extends unknown ? Omit<Change, 'expectedRevision'> : never;

/**
 * What `fill` can do with the hidden slides. Each call must be awaited before the next one,
 * because it sends the revision that the previous answer returned.
 */
export interface GrowingSlides {
  document: () => PublicDrawingDocument;
  change: (change: WithoutRevision<DrawingChange> & { previewDataUrl?: string | null }) => Promise<void>;
  addPicture: (buffer: Uint8Array) => Promise<DrawingOverlayMediaEntry>;
  openPage: (pageId: string) => Promise<void>;
}

/** Returns the id of the slides. */
export async function createFilledSlides(
  request: Omit<CreateDrawingDocument, 'documentSpace'> & { boardId: ProjectId },
  fill: (slides: GrowingSlides) => Promise<{ previewDataUrl: string } | undefined>,
): Promise<string> {
  const documentSpace = drawingSpaceOf(request.boardId);
  const hidden = { unsaved: true, fileImportPending: true };
  // Replaced by the answer of each later call, so that `document()` and the next change see the
  // latest revision and pages.
  let { document } = await callDrawings('drawing-document:create', { ...request, ...hidden, documentSpace });
  const place = { documentSpace, id: document.id };

  const slides: GrowingSlides = {
    document: () => document,
    async change(change) {
      const current = { ...place, expectedRevision: document.revision };
      ({ document } = await callDrawings('drawing-document:save', { ...current, ...change } as never));
    },
    async addPicture(buffer) {
      const { revision: expectedRevision, activePageId: pageId } = document;
      const picture = { ...place, expectedRevision, pageId, buffer };
      const answer = await callDrawings('drawing-document:import-overlay-media', picture);
      // An answer without media counts as a failure and ends the import, unless `fill` catches it.
      if (!('media' in answer)) throw codedError('drawing_document_media_import_failed');
      document = answer.document;
      return answer.media;
    },
    async openPage(pageId) {
      ({ document } = await callDrawings('drawing-document:load', { ...place, pageId }));
    },
  };

  try {
    const preview = await fill(slides);
    // `unsaved` is cleared only after `fill` has finished. This change is inside the `try` as
    // well, so the slides are also deleted if it fails. A preview returned by `fill` is saved
    // along with it.
    const last = { operation: 'update-document', pageId: document.activePageId, unsaved: false } as const;
    await slides.change({ ...last, ...preview });
    return document.id;
  } catch (error) {
    // A failed deletion is only logged, so that the caller receives the error that ended the
    // import.
    await callDrawings('drawing-document:delete', place).catch((failure: unknown) => {
      // The slides stay hidden, and are removed the next time the program starts.
      console.warn('[slides] an unfinished import is left:', codeOf(failure) ?? messageOf(failure));
    });
    throw error;
  }
}

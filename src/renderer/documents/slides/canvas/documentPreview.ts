import type { DrawingSpace, PublicDrawingDocument } from '../../../../shared/drawing/drawingDocument.ts';
import { createDocumentMedia } from '../session/media.ts';
import { loadSlideFonts } from './fonts.ts';
import { createPageObjects, drawPicture } from './pageObjects.ts';

/** Draws the page that is included in the document. */
export async function drawDocumentPreview(
  document: PublicDrawingDocument,
  documentSpace: DrawingSpace,
  width: number,
): Promise<string> {
  const media = createDocumentMedia({ documentSpace, id: document.id });
  try {
    await loadSlideFonts();
    return drawPicture(await createPageObjects(document, media.address), document.pageSetup, width);
  } finally {
    await media.dispose();
  }
}

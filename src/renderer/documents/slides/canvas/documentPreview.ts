import type { DrawingSpace, PublicDrawingDocument } from '../../../../shared/drawing/drawingDocument.ts';
import { createDocumentMedia } from '../session/media.ts';
import { drawPage } from './pageObjects.ts';

/** Draws the page that is included in the document. */
export async function drawDocumentPreview(
  document: PublicDrawingDocument,
  documentSpace: DrawingSpace,
  width: number,
): Promise<string> {
  const media = createDocumentMedia({ documentSpace, id: document.id });
  try {
    return await drawPage(document, width, media.address);
  } finally {
    await media.dispose();
  }
}

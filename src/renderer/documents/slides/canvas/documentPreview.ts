import type { DrawingSpace, PublicDrawingDocument } from '../../../../shared/drawing/drawingDocument.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { createDocumentMedia } from '../session/media.ts';
import { drawPage } from './pageObjects.ts';

/** Draws the page that is included in the document. */
export async function drawDocumentPreview(
  document: PublicDrawingDocument,
  documentSpace: DrawingSpace,
  width: number,
  isShown?: (object: LooseRecord) => boolean,
): Promise<string> {
  const media = createDocumentMedia({ documentSpace, id: document.id });
  try {
    return await drawPage(document, width, media.address, isShown);
  } finally {
    await media.dispose();
  }
}

import type { DrawingSpace, PublicDrawingDocument } from '../../../../shared/drawing/drawingDocument.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { createDocumentMedia } from '../session/media.ts';
import { drawPage } from './pageObjects.ts';

interface PreviewOptions {
  isShown?: (object: LooseRecord) => boolean;
  /** Called if images were missing, for example because they are still being downloaded. Outlines take their place. */
  onMissingImages?: () => void;
}

/** Draws the page that is included in the document. */
export async function drawDocumentPreview(
  document: PublicDrawingDocument,
  documentSpace: DrawingSpace,
  width: number,
  { isShown, onMissingImages }: PreviewOptions = {},
): Promise<string> {
  const media = createDocumentMedia({ documentSpace, id: document.id });
  try {
    const picture = await drawPage(document, width, media.address, isShown);
    if (media.missing.size > 0) onMissingImages?.();
    return picture;
  } finally {
    await media.dispose();
  }
}

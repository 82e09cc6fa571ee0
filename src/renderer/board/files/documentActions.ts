/** Actions for a document on a board. */

import type { BoardNode } from '../../../shared/board/model.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { saveDownload } from '../../platform/downloads/downloadActivity.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { showBoardNotice } from '../canvas/notices.ts';
import { addPicturesBeside } from '../clipboard/addPicturesBeside.ts';
import { type DocumentFacts, documentOf } from './documentNode.ts';
import type { PdfPages } from './pdfRenderer.ts';

/** Enough to read the dimensions on a floor plan. Larger images would exceed the limit of the image store. */
const PAGE_PICTURE_SIDE = 3_000;

export async function readDocument(canvas: BoardCanvasCore, { assetId, fileName }: DocumentFacts): Promise<File> {
  const content = await canvas.assets.readFile?.(assetId);
  if (!content) throw codedError('board_document_source_load_failed');
  return new File([content], fileName);
}

export async function downloadDocument(canvas: BoardCanvasCore, node: BoardNode): Promise<void> {
  const document = documentOf(node);
  if (!document) return;
  try {
    const file = await readDocument(canvas, document);
    const source = { buffer: await file.arrayBuffer() };
    const saved = await saveDownload({ source, defaultName: document.fileName });
    if (!saved.success && !('canceled' in saved)) throw codedError(saved.error);
  } catch (error) {
    console.warn('[board] a document could not be saved:', codeOf(error) ?? messageOf(error));
    showBoardNotice('canvas:boardDocument.notDownloaded', { type: 'error' });
  }
}

/** Renders a page as an image file. Returns null if that fails, after showing a notice. */
export async function drawPage(node: BoardNode, pages: PdfPages, number: number): Promise<File | null> {
  try {
    const { pictureOf, renderPage } = await import('./pdfRenderer.ts');
    const picture = await pictureOf(await renderPage(pages, number, PAGE_PICTURE_SIDE), 'image/png');
    const name = `${documentOf(node)?.fileName.replace(/\.[^.]*$/, '')} ${number}.png`;
    return new File([picture], name, { type: 'image/png' });
  } catch (error) {
    console.warn('[board] a page could not be drawn:', codeOf(error) ?? messageOf(error));
    showBoardNotice('canvas:notices.pictureFailed', { type: 'error' }, { count: 1 });
    return null;
  }
}

/** Adds a page as an image next to its document. */
export async function putPageOnBoard(
  canvas: BoardCanvasCore,
  node: BoardNode,
  pages: PdfPages,
  number: number,
): Promise<void> {
  const picture = await drawPage(node, pages, number);
  if (picture) await addPicturesBeside(canvas, node.id, [picture]);
}

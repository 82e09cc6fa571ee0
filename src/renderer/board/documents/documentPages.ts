/** The pages of stored documents, as pictures. */
import type { BoardDocumentKind } from '../../../shared/board/boardDocuments.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { openPdf, type PdfPages, pictureOf, renderPage } from './pdfRenderer.ts';
import { processPPT } from './presentationImport.ts';

const PREVIEW_SIDE = 1_024;

export interface FirstPage {
  picture: Blob;
  pageCount: number;
  /** Height by width. */
  ratio: number;
}

export function hasPages(kind: BoardDocumentKind): boolean {
  return kind !== 'dwg';
}

export async function openPages(file: File, kind: BoardDocumentKind): Promise<PdfPages> {
  if (!hasPages(kind)) throw codedError('board_document_extract_unsupported');
  if (kind !== 'pdf') return (await processPPT(file)).pdf;
  return openPdf(new Uint8Array(await file.arrayBuffer()));
}

export async function firstPageOf(pages: PdfPages): Promise<FirstPage> {
  const page = await renderPage(pages, 1, PREVIEW_SIDE);
  const ratio = page.height / page.width;
  return { picture: await pictureOf(page, 'image/webp'), pageCount: pages.numPages, ratio };
}

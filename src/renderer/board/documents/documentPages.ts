/** The pages of stored documents, as pictures. */
import type { BoardDocumentKind } from '../../../shared/board/boardDocuments.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { DocumentFacts } from './documentNode.ts';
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

/** A presentation takes seconds to become a PDF: the last ones are kept as such. */
const converted = new Map<string, Blob>();
const MOST_CONVERTED = 4;

export async function openPages(
  file: File,
  { kind, assetId }: Pick<DocumentFacts, 'kind' | 'assetId'>,
): Promise<PdfPages> {
  if (!hasPages(kind)) throw codedError('board_document_extract_unsupported');
  const pdf = kind === 'pdf' ? file : converted.get(assetId);
  if (pdf) return openPdf(new Uint8Array(await pdf.arrayBuffer()));
  const { pdf: pages } = await processPPT(file);
  converted.set(assetId, new Blob([Uint8Array.from(await pages.getData())]));
  for (const oldest of [...converted.keys()].slice(0, -MOST_CONVERTED)) converted.delete(oldest);
  return pages;
}

export async function firstPageOf(pages: PdfPages): Promise<FirstPage> {
  const page = await renderPage(pages, 1, PREVIEW_SIDE);
  const ratio = page.height / page.width;
  return { picture: await pictureOf(page, 'image/webp'), pageCount: pages.numPages, ratio };
}

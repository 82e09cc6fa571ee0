/** Renders the pages of stored documents as images. */
import type { BoardNode } from '../../../shared/board/model.ts';
import type { PresentationExtractRequest } from '../../../shared/channels/file.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import { createPromiseCache } from '../../bridge/index.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { readDocument } from './documentActions.ts';
import { type DocumentFacts, documentOf, hasPages, presentationRequestOf } from './documentNode.ts';
import { showMissingLinks } from './missingLinks.ts';
import { openPdfFile, type PdfPages, pictureOf, renderPage } from './pdfRenderer.ts';
import { processPPT } from './presentationImport.ts';

const PREVIEW_SIDE = 1_024;

export interface FirstPage {
  picture: Blob;
  pageCount: number;
  /** Height divided by width. */
  ratio: number;
}

/**
 * Converting a presentation takes seconds. Parallel requests share one conversion, and the most recent results are
 * cached.
 */
const converted = createPromiseCache<Blob>({ maxEntries: 4 });

export async function openPages(
  file: File,
  { kind, assetId }: Pick<DocumentFacts, 'kind' | 'assetId'>,
): Promise<PdfPages> {
  if (!hasPages(kind)) throw codedError('board_document_extract_unsupported');
  return openConverted(kind === 'pdf' ? file : await converted.resolve(assetId, () => convert(file)));
}

export async function openStoredPages(canvas: BoardCanvasCore, node: BoardNode): Promise<PdfPages> {
  const document = documentOf(node);
  if (!document) throw codedError('board_document_source_load_failed');
  const request = presentationRequestOf(node);
  if (!request) return openPages(await readDocument(canvas, document), document);
  const pdf = await converted.resolve(document.assetId, async () => {
    const stored = await convertStored(canvas, request, document.fileName);
    return stored ?? convert(await readDocument(canvas, document));
  });
  return openConverted(pdf);
}

/** PowerPoint is missing, or the computer doesn't allow scripts. LibreOffice can still convert a copy of the file. */
const NO_POWERPOINT = ['board_document_powerpoint_pipeline_unavailable', 'board_document_powerpoint_process_failed'];

/**
 * If PowerPoint is available, the main process converts the stored file directly. Returns null if it needs a copy of
 * the file instead.
 */
async function convertStored(
  canvas: BoardCanvasCore,
  request: PresentationExtractRequest,
  fileName: string,
): Promise<Blob | null> {
  try {
    const pdf = await canvas.assets.convertPresentation?.(request);
    if (pdf?.hasMissingLinks) void showMissingLinks(fileName);
    return pdf ? new Blob([pdf.buffer]) : null;
  } catch (error) {
    if (NO_POWERPOINT.includes(messageOf(error))) return null;
    throw error;
  }
}

async function openConverted(pdf: Blob | null): Promise<PdfPages> {
  if (!pdf) throw codedError('drawing_ppt_conversion_failed');
  return openPdfFile(pdf);
}

async function convert(file: File): Promise<Blob> {
  const { pdf } = await processPPT(file);
  try {
    return new Blob([Uint8Array.from(await pdf.getData())]);
  } finally {
    void pdf.loadingTask.destroy();
  }
}

/** What still reads an open document, such as pages that are being put on the board. */
const readers = new WeakMap<PdfPages, Promise<unknown>>();

export function keepOpenDuring(pages: PdfPages, reading: Promise<void>): Promise<void> {
  readers.set(pages, Promise.allSettled([readers.get(pages), reading]));
  return reading;
}

/** Users close the viewer to look at the pages that they have put on the board, so wait until all are there. */
export async function closePages(pages: PdfPages): Promise<void> {
  await readers.get(pages);
  await pages.loadingTask.destroy();
}

export async function firstPageOf(pages: PdfPages): Promise<FirstPage> {
  const page = await renderPage(pages, 1, PREVIEW_SIDE);
  const ratio = page.height / page.width;
  return { picture: await pictureOf(page, 'image/webp'), pageCount: pages.numPages, ratio };
}

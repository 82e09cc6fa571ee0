/** Renders PDF pages. The library is loaded when the first PDF is opened. */
import type { PDFDocumentProxy } from 'pdfjs-dist';
import { codedError } from '../../../shared/errors/codedError.ts';

type PdfLibrary = typeof import('pdfjs-dist');

export type PdfPages = PDFDocumentProxy;

let pending: Promise<PdfLibrary> | null = null;

export function loadPdfRenderer(): Promise<PdfLibrary> {
  pending ??= load().catch((error: unknown) => {
    pending = null;
    throw error;
  });
  return pending;
}

async function load(): Promise<PdfLibrary> {
  const [library, { default: workerSrc }] = await Promise.all([
    import('pdfjs-dist'),
    import('pdfjs-dist/build/pdf.worker.min.mjs?url'),
  ]);
  library.GlobalWorkerOptions.workerSrc = workerSrc;
  return library;
}

/** Opens a PDF. The library takes ownership of the bytes, so the caller can't use them afterwards. */
export async function openPdf(data: Uint8Array): Promise<PdfPages> {
  const [{ getDocument }, { PdfResources }] = await Promise.all([loadPdfRenderer(), import('./pdfResources.ts')]);
  return getDocument({ data, BinaryDataFactory: PdfResources, useWorkerFetch: false }).promise;
}

/**
 * Opens a PDF and reads only the parts that the shown pages need, so that a large file is never completely in memory.
 */
export async function openPdfFile(file: Blob): Promise<PdfPages> {
  const [{ getDocument, PDFDataRangeTransport }, { PdfResources }] = await Promise.all([
    loadPdfRenderer(),
    import('./pdfResources.ts'),
  ]);
  const range = new PDFDataRangeTransport(file.size, null);
  const task = getDocument({ range, BinaryDataFactory: PdfResources, useWorkerFetch: false, disableAutoFetch: true });
  range.requestDataRange = (begin, end) => {
    readPdfRange(file, begin, end).then(
      (bytes) => range.onDataRange(begin, bytes),
      // Cancel the task if reading fails. Otherwise the page would wait forever.
      () => void task.destroy(),
    );
  };
  return task.promise;
}

async function readPdfRange(file: Blob, begin: number, end: number): Promise<Uint8Array> {
  const bytes = new Uint8Array(await file.slice(begin, end).arrayBuffer());
  if (bytes.length !== Math.min(end, file.size) - begin) throw codedError('board_document_pdf_range_invalid');
  return bytes;
}

/** Like `openPdfFile`, for a file that is served at a URL. */
export async function openPdfAt(url: string): Promise<PdfPages> {
  const [{ getDocument }, { PdfResources }] = await Promise.all([loadPdfRenderer(), import('./pdfResources.ts')]);
  const reading = { disableAutoFetch: true, disableStream: true, rangeChunkSize: 512 * 1024 };
  return getDocument({ url, BinaryDataFactory: PdfResources, useWorkerFetch: false, ...reading }).promise;
}

/** Renders a page so that its longer side has the given number of pixels. */
export async function renderPage(pages: PdfPages, number: number, longestSide: number): Promise<HTMLCanvasElement> {
  const page = await pages.getPage(number);
  const { width, height } = page.getViewport({ scale: 1 });
  const viewport = page.getViewport({ scale: longestSide / Math.max(width, height) });
  const canvas = document.createElement('canvas');
  canvas.width = Math.max(1, Math.round(viewport.width));
  canvas.height = Math.max(1, Math.round(viewport.height));
  await page.render({ canvas, viewport, background: '#ffffff' }).promise;
  page.cleanup();
  return canvas;
}

export async function pictureOf(canvas: HTMLCanvasElement, type: 'image/png' | 'image/webp'): Promise<Blob> {
  const picture = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, type, 0.85));
  // Free the canvas memory now instead of at the next garbage collection.
  canvas.width = 1;
  canvas.height = 1;
  if (!picture) throw new Error('board_document_page_not_drawn');
  return picture;
}

/** Exports slides as a PDF with their page size. Lines and texts stay vectors, so they are sharp at any zoom. */

import { type FabricImage, StaticCanvas, util } from 'fabric';
import { escapeHtml } from '../../../../shared/board/text/html.ts';
import type { DrawingSpace, PublicDrawingDocument } from '../../../../shared/drawing/drawingDocument.ts';
import { type DrawingPageSetup, paperMmPerPx } from '../../../../shared/drawing/pageSetup.ts';
import {
  type DrawingReviewItem,
  isReviewComment,
  reviewMarksOfPage,
} from '../../../../shared/drawing/reviewSummary.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { dataUrlOf } from '../../../board/assets/dataUrlOf.ts';
import { typefaceStyles } from '../../../board/frames/pageStyles.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { holdWindowDuring } from '../../../platform/closing/holdWindowDuring.ts';
import { saveDownload } from '../../../platform/downloads/downloadActivity.ts';
import { createWorkerClient } from '../../../platform/workers/workerClient.ts';
import { exportNameOf } from '../../../project/exportNames.ts';
import tokenCss from '../../../ui/tokens.css?inline';
import { loadSlideFonts } from '../canvas/fonts.ts';
import { pagesInPdf } from '../canvas/overlay.ts';
import { createPageObjects, pageRecords } from '../canvas/pageObjects.ts';
import { imagesIn } from '../canvas/plans.ts';
import type { MediaAddress } from '../canvas/storedObjects.ts';
import { callDrawings } from '../session/drawingCalls.ts';
import { noteImageScales } from './imageScales.ts';
import { createMediaReader, MAX_PDF_PAGES, withPageReadTimeout } from './pageReads.ts';
import { imageDefinition, type PrintedImage } from './printedImages.ts';
import type { PrintedImageTasks } from './printedImageWorker.ts';
import { withPrintedTexts } from './printedTexts.ts';
import { referToImages } from './sharedImages.ts';

/** "notes" includes the review marks and a list of their comments. "clean" leaves them out. */
export type PdfVariant = 'notes' | 'clean';

export interface PdfTexts {
  notes: string;
  page: (number: number) => string;
  status: (status: DrawingReviewItem['status']) => string;
}

export interface PdfRun {
  place: { documentSpace: DrawingSpace; id: string };
  /** The project of the slides. */
  boardId: ProjectId;
  variant: PdfVariant;
  target: 'file' | 'paper';
  words: PdfTexts;
  signal: AbortSignal;
  onProgress: (done: number, total: number) => void;
}

/** Millimeters per pixel for pages without a paper size. The long side of an A4 page usually has 1684 pixels. */
const USUAL_MM = 297 / 1684;
/** Images get this many pixels per inch of paper, or fewer if their files have fewer. */
const PRINTED_DPI = 300;
const DPI_OF_PAGE = 25.4 / USUAL_MM;
/** The number of pages that are read, and of images that are converted, at the same time. */
const PARALLEL = 4;

/** Returns the number of images that could not be loaded, or null if the user cancels the save or print dialog. */
export async function downloadSlidesPdf(run: PdfRun): Promise<number | null> {
  const media = printedMedia(run.place, run.signal);
  try {
    return await holdWindowDuring(savePdf(run, media));
  } finally {
    media.release();
  }
}

async function savePdf(
  { place, boardId, variant, target, words, signal, onProgress }: PdfRun,
  media: PrintedMedia,
): Promise<number | null> {
  const read = (pageId: string | null) =>
    withPageReadTimeout(callDrawings('drawing-document:load', { ...place, pageId }), signal);
  await loadSlideFonts();
  const { document: first } = await read(null);
  const { pageSetup, title, revision } = first;
  const pages = pagesInPdf(first.pages);
  if (pages.length > MAX_PDF_PAGES) throw codedError('drawing_pdf_export_too_many_pages');
  const documents = await inBatches(pages, async ({ id }) => {
    const { document } = id === first.activePageId ? { document: first } : await read(id);
    if (document.revision !== revision) throw codedError('drawing_pdf_export_snapshot_changed');
    // Before any image is converted, because it may be larger on a later page.
    noteImageScales(pageRecords(document), media.scales);
    return document;
  });
  let done = 0;
  const printedPages = await inBatches(documents, async (document, index) => {
    const content = media.share(await pageHtml(document, variant, media));
    signal.throwIfAborted();
    done += 1;
    onProgress(done, pages.length);
    return {
      // The canvas ignores the language when it chooses fonts, so the pages must do the same to look equal.
      section: `<section lang="">${content}</section>`,
      notes: variant === 'notes' ? noteRows(document.page.overlayJson, index + 1, words) : [],
    };
  });
  const sections = printedPages.map(({ section }) => section);
  const notes = printedPages.flatMap((page) => page.notes);
  const html = await documentOf([...(await media.definitions()), ...sections], notes, { pageSetup, title, words });
  signal.throwIfAborted();
  if (target === 'paper') {
    const answer = await invokeMain('export:page-print', {
      html: await html.text(),
      landscape: pageSetup.width > pageSetup.height,
    });
    if (answer.success) return media.missing.size;
    if ('canceled' in answer) return null;
    throw codedError('drawing_pdf_export_failed', { cause: answer.error });
  }
  const printed = await invokeMain('export:page-print-to-pdf', {
    html: new Uint8Array(await html.arrayBuffer()),
    toFile: true,
  });
  signal.throwIfAborted();
  if (!printed.success) throw codedError('drawing_pdf_export_failed', { cause: printed.error });
  const saved = await saveDownload({
    source: { localPath: printed.localPath },
    defaultName: `${exportNameOf(boardId, title)}.pdf`,
    mimeType: 'application/pdf',
  });
  if (saved.success) return media.missing.size;
  if ('canceled' in saved) return null;
  throw codedError('drawing_pdf_export_failed', { cause: saved.error });
}

async function inBatches<Item, Result>(
  items: readonly Item[],
  task: (item: Item, index: number) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  for (let start = 0; start < items.length; start += PARALLEL) {
    const batch = items.slice(start, start + PARALLEL).map((item, offset) => task(item, start + offset));
    results.push(...(await Promise.all(batch)));
  }
  return results;
}

async function pageHtml(document: PublicDrawingDocument, variant: PdfVariant, media: PrintedMedia): Promise<string> {
  const { width, height } = document.pageSetup;
  const objects = await createPageObjects(
    document,
    media.address,
    (object) => variant === 'notes' || !isReviewComment(object),
  );
  for (const image of imagesIn(objects)) if (image.hasCrop()) await media.crop(image);
  const canvas = new StaticCanvas(undefined, { width, height, renderOnAddRemove: false });
  try {
    canvas.add(...objects);
    const viewBox = { x: 0, y: 0, width, height };
    return withPrintedTexts(
      canvas.toSVG({ suppressPreamble: true, width: `${width}px`, height: `${height}px`, viewBox }),
    );
  } finally {
    void canvas.dispose();
  }
}

const startImageWorker = () =>
  createWorkerClient<PrintedImageTasks>(
    () => new Worker(new URL('./printedImageWorker.ts', import.meta.url), { type: 'module' }),
  );

interface PrintedMedia {
  address: MediaAddress;
  /** Removes the invisible part of an image. A clip path would only hide it, and the PDF would still contain it. */
  crop: (image: FabricImage) => Promise<void>;
  /** The largest scale of each image on any page. Fill it before asking for addresses. */
  scales: Map<string, number>;
  /** The images that could not be loaded. */
  missing: Set<string>;
  /** Replaces the images of a page with references to `definitions`. */
  share: (svg: string) => string;
  definitions: () => Promise<string[]>;
  release: () => void;
}

/**
 * The print window cannot load other files, so images are embedded. Each image is embedded once: a background that is on
 * every page would make the document many times larger, and the PDF take much longer.
 */
function printedMedia(place: PdfRun['place'], signal: AbortSignal): PrintedMedia {
  const known = new Map<string, Promise<string | null>>();
  /** The addresses of visible parts, by the address of the whole image and the area. */
  const parts = new Map<string, Promise<string>>();
  const missing = new Set<string>();
  const scales = new Map<string, number>();
  const pictures = new Map<string, { id: string; image: PrintedImage; size: string }>();
  const workers = Array.from({ length: PARALLEL }, startImageWorker);
  const readMedia = createMediaReader(
    (mediaId) => callDrawings('drawing-document:read-overlay-media', { ...place, mediaId }),
    signal,
  );
  async function add(mediaId: string, original: Blob, originalWidth: number): Promise<string> {
    // Each image goes to the next worker.
    const worker = workers.shift() ?? startImageWorker();
    workers.push(worker);
    const scale = Math.min(1, ((scales.get(mediaId) ?? 1) * PRINTED_DPI) / DPI_OF_PAGE);
    const width = Math.max(1, Math.ceil(originalWidth * scale));
    const image = await worker.run('convert', { image: original, width });
    // The canvas library needs the size of the original.
    const address = URL.createObjectURL(original);
    pictures.set(address, { id: `picture${pictures.size}`, image, size: '' });
    return address;
  }
  async function read(mediaId: string): Promise<string | null> {
    try {
      const { buffer, media } = await readMedia(mediaId);
      return await add(mediaId, new Blob([new Uint8Array(buffer)], { type: media.mimeType }), media.width);
    } catch (error) {
      console.warn('[slides] a picture is missing in a PDF:', error);
      missing.add(mediaId);
      return null;
    }
  }
  return {
    missing,
    scales,
    address(mediaId) {
      const address = known.get(mediaId) ?? read(mediaId);
      known.set(mediaId, address);
      return address;
    },
    async crop(image) {
      const { cropX, cropY, width, height, sornDrawingMediaId = '' } = image;
      const file = image.getOriginalSize();
      // Whole pixels, because the edges would become transparent otherwise.
      const [x, y] = [Math.max(0, Math.floor(cropX)), Math.max(0, Math.floor(cropY))];
      const right = Math.min(file.width, Math.ceil(cropX + width));
      const bottom = Math.min(file.height, Math.ceil(cropY + height));
      const area = [x, y, Math.max(1, right - x), Math.max(1, bottom - y)] as const;
      const key = `${image.getSrc()} ${area}`;
      const part =
        parts.get(key) ??
        cutOut(image.getElement(), area).then((original) => add(sornDrawingMediaId, original, area[2]));
      parts.set(key, part);
      image.setElement(await util.loadImage(await part), { width, height });
      image.set({ cropX: cropX - x, cropY: cropY - y });
    },
    share: (svg) =>
      referToImages(svg, (address, size) => {
        const picture = pictures.get(address);
        if (!picture) return null;
        picture.size = size;
        return picture.id;
      }),
    async definitions() {
      // Images of which only parts are visible have no size.
      const shown = [...pictures.values()].filter(({ size }) => size);
      const images = shown.map(async ({ id, image: { file, mask }, size }) =>
        imageDefinition(id, size, { file: await dataUrlOf(file), ...(mask && { mask: await dataUrlOf(mask) }) }),
      );
      return [
        '<svg width="0" height="0" style="position:absolute"><defs>',
        ...(await Promise.all(images)),
        '</defs></svg>',
      ];
    },
    release() {
      for (const worker of workers) worker.stop();
      for (const address of pictures.keys()) URL.revokeObjectURL(address);
    },
  };
}

function cutOut(
  image: CanvasImageSource,
  [x, y, width, height]: readonly [number, number, number, number],
): Promise<Blob> {
  const surface = new OffscreenCanvas(width, height);
  const pen = surface.getContext('2d');
  if (!pen) throw new Error('The browser has no memory for an image.');
  pen.drawImage(image, x, y, width, height, 0, 0, width, height);
  return surface.convertToBlob();
}

function noteRows(overlay: unknown, page: number, words: PdfTexts): string[] {
  return reviewMarksOfPage(overlay).map(({ number, status, memo, author }) => {
    const cells = [words.page(page), String(number), words.status(status), memo, author];
    return `<tr>${cells.map((cell) => `<td>${escapeHtml(cell)}</td>`).join('')}</tr>`;
  });
}

/** Returns a blob, because the images would make a single string very large. */
async function documentOf(
  sections: readonly string[],
  notes: readonly string[],
  { pageSetup, title, words }: { pageSetup: DrawingPageSetup; title: string; words: PdfTexts },
): Promise<Blob> {
  // Otherwise, a plan in the scale 1:50 would be printed in another one.
  const mmPerPx = paperMmPerPx(pageSetup) ?? USUAL_MM;
  const [width, height] = [pageSetup.width, pageSetup.height].map((side) => (side * mmPerPx).toFixed(2));
  const styles = `
    @page { size: ${width}mm ${height}mm; margin: 0; }
    html, body { height: auto !important; margin: 0; overflow: visible !important; background: #fff !important; }
    section { position: relative; width: ${width}mm; height: ${height}mm; overflow: hidden; break-after: page; }
    section:last-child { break-after: auto; }
    /* Scaled from outside: strokes of one width for all sizes would not become smaller with the drawing. */
    section > svg { display: block; transform: scale(${(mmPerPx * 96) / 25.4}); transform-origin: 0 0; }
    .notes { height: auto; padding: 14mm; box-sizing: border-box; overflow: visible; font: 11pt/1.5 var(--sorn-font); color: #2c2a27; }
    .notes h1 { margin: 0 0 6mm; font-size: 16pt; }
    .notes table { width: 100%; border-collapse: collapse; }
    .notes td { padding: 2mm 3mm 2mm 0; border-top: 0.2mm solid #ccc8c0; vertical-align: top; overflow-wrap: anywhere; }
    .notes td:not(:nth-child(4)) { white-space: nowrap; }
    tr { break-inside: avoid; }
  `;
  const list = notes.length
    ? `<section class="notes"><h1>${escapeHtml(words.notes)}</h1><table>${notes.join('')}</table></section>`
    : '';
  const { lang } = window.document.documentElement;
  const start = `<!doctype html><html lang="${lang}" data-theme="light"><head><meta charset="utf-8"><title>${escapeHtml(title)}</title><style>${tokenCss}${await typefaceStyles()}${styles}</style></head><body>`;
  return new Blob([start, ...sections, list, '</body></html>']);
}

/** Reads PDFs and images for the import. Each page becomes one image. */

import type { DragEvent } from 'react';
import { inferPagePreset, type NamedPagePreset } from '../../../../shared/drawing/pageSetup.ts';
import { ALLOWED_SOURCE_MIMES } from '../../../../shared/drawing/sourcePictures.ts';
import type { DrawingTextLayer, DrawingTextRun } from '../../../../shared/drawing/textLayer.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { MAX_SLIDES_PDF_BYTES } from '../../../../shared/limits.ts';
import { nameWithoutExtension } from '../../../../shared/records/texts.ts';
import { openPdf, type PdfPages, pictureOf, renderPage } from '../../../board/files/pdfRenderer.ts';
import { processPPT } from '../../../board/files/presentationImport.ts';
import { withStableAppearance } from '../../../project/pictures/prepareImage.ts';
import { isDeck } from '../deck/isDeck.ts';

export interface SourcePage {
  key: string;
  title: string;
  /** In points for a PDF, in pixels for an image. */
  width: number;
  height: number;
  thumbnail: () => Promise<string>;
  /** Returns the image of the page in a resolution for print. */
  read: () => Promise<{ bytes: Uint8Array; textLayer: DrawingTextLayer | null }>;
}

type PageSize = Pick<SourcePage, 'width' | 'height'>;

export interface OpenedSources {
  pages: SourcePage[];
  /** The files that can't be read, for example because of a password. */
  refused: readonly { name: string; failure: unknown }[];
  close: () => void;
}

/** The resolution at which the fine lines of a plan stay readable when zoomed in. */
const PAGE_SIDE = 4200;
const THUMBNAIL_SIDE = 260;
/** The resolution of an A4 page in slides. */
const PIXELS_PER_POINT = 2;
/** SVG files are converted, because slides can't store them. */
const IMPORTABLE_TYPES: readonly string[] = ['application/pdf', 'image/svg+xml', ...ALLOWED_SOURCE_MIMES];

export function isImportable({ type }: File): boolean {
  return IMPORTABLE_TYPES.includes(type);
}

/** Returns nothing if none of the dropped files can be imported. The window then tells the user where they belong. */
export function readDroppedSources(event: DragEvent<HTMLElement>): File[] {
  // React also reports drops on the dialogs of a list. They must not replace an import that is open.
  if (!event.currentTarget.contains(event.target as Element)) return [];
  const files = [...event.dataTransfer.files];
  if (!files.some((file) => isImportable(file) || isDeck(file))) return [];
  event.preventDefault();
  return files;
}

/** Throws only if no file can be read. */
export async function openSources(files: readonly File[]): Promise<OpenedSources> {
  const documents: PdfPages[] = [];
  const addresses: string[] = [];
  const pages: SourcePage[] = [];
  const refused: OpenedSources['refused'][number][] = [];

  function close(): void {
    // Otherwise the worker of each document would keep the whole file in memory.
    for (const document of documents) void document.loadingTask.destroy();
    for (const address of addresses) URL.revokeObjectURL(address);
  }

  async function open(file: File): Promise<SourcePage[]> {
    if (!isImportable(file) && !isDeck(file)) throw codedError('drawing_document_source_type_unsupported');
    if (!isDeck(file) && file.type !== 'application/pdf') {
      const image = await withStableAppearance(file);
      const address = URL.createObjectURL(image);
      addresses.push(address);
      return [await picturePage(file.name, image, address)];
    }
    // The main process converts presentations to PDF first.
    const document = isDeck(file) ? (await processPPT(file)).pdf : await openPdfFile(file);
    documents.push(document);
    const opened: SourcePage[] = [];
    for (let number = 1; number <= document.numPages; number++) opened.push(await pdfPage(file, document, number));
    return opened;
  }

  for (const file of files) {
    try {
      pages.push(...(await open(file)));
    } catch (failure) {
      refused.push({ name: file.name, failure });
    }
  }
  if (pages.length === 0) {
    close();
    throw refused[0]?.failure ?? codedError('drawing_document_source_signature_invalid');
  }
  return { pages, refused, close };
}

async function openPdfFile(file: File): Promise<PdfPages> {
  if (file.size > MAX_SLIDES_PDF_BYTES) throw codedError('drawing_pdf_too_large');
  return openPdf(new Uint8Array(await file.arrayBuffer()));
}

/** Returns the page size that fits most pages. If two sizes are equally frequent, the later one wins: covers come first. */
export function presetFor(pages: readonly PageSize[]): NamedPagePreset {
  const presets = pages.map(presetOf);
  const countOf = (preset: NamedPagePreset) => presets.filter((other) => other === preset).length;
  return presets.reduce((best, preset) => (countOf(preset) >= countOf(best) ? preset : best));
}

function presetOf({ width, height }: PageSize): NamedPagePreset {
  const preset = inferPagePreset(width * PIXELS_PER_POINT, height * PIXELS_PER_POINT);
  if (preset !== 'legacy') return preset;
  return width >= height ? 'a4-landscape' : 'a4-portrait';
}

export function drawingPdfImportErrorCode(failure: unknown): string {
  const code = codeOf(failure) ?? messageOf(failure);
  const name = failure instanceof Error ? failure.name : '';
  if (/^drawing_(pdf|document)_/.test(code)) return code;
  if (/^drawing_ppt_(converter_unavailable|libreoffice_missing)/.test(code)) return 'drawing_ppt_converter_unavailable';
  if (code.startsWith('drawing_ppt_')) return 'drawing_ppt_conversion_failed';
  if (name === 'PasswordException' || /password/i.test(messageOf(failure))) return 'drawing_pdf_password_unsupported';
  return name === 'AbortError' ? 'drawing_pdf_import_canceled' : 'drawing_pdf_invalid';
}

async function picturePage(name: string, picture: Blob, address: string): Promise<SourcePage> {
  const image = new Image();
  image.src = address;
  await image.decode().catch((cause: unknown) => {
    throw codedError('drawing_document_source_signature_invalid', { cause });
  });
  return {
    key: address,
    title: nameWithoutExtension(name),
    width: image.naturalWidth,
    height: image.naturalHeight,
    thumbnail: async () => address,
    read: async () => ({ bytes: new Uint8Array(await picture.arrayBuffer()), textLayer: null }),
  };
}

async function pdfPage(file: File, document: PdfPages, number: number): Promise<SourcePage> {
  const page = await document.getPage(number);
  const { width, height } = page.getViewport({ scale: 1 });
  return {
    key: `${file.name} ${file.lastModified} ${number}`,
    title: document.numPages > 1 ? `${nameWithoutExtension(file.name)} ${number}` : nameWithoutExtension(file.name),
    width,
    height,
    async thumbnail() {
      return URL.createObjectURL(await pictureOf(await renderPage(document, number, THUMBNAIL_SIDE), 'image/webp'));
    },
    async read() {
      const picture = await pictureOf(await renderPage(document, number, PAGE_SIDE), 'image/png');
      return { bytes: new Uint8Array(await picture.arrayBuffer()), textLayer: await textLayerOf(document, number) };
    },
  };
}

/** Returns null if the text cannot be read. The page is then imported without selectable text. */
async function textLayerOf(document: PdfPages, number: number): Promise<DrawingTextLayer | null> {
  try {
    const page = await document.getPage(number);
    const viewport = page.getViewport({ scale: 1 });
    const { items } = await page.getTextContent();
    const runs = items.flatMap((item): DrawingTextRun[] => {
      if (!('str' in item) || !item.str.trim()) return [];
      const [, , skew, size, x, y] = item.transform as [number, number, number, number, number, number];
      const height = Math.hypot(skew, size) || item.height;
      const [left, top] = viewport.convertToViewportPoint(x, y) as [number, number];
      const { width: pageWidth, height: pageHeight } = viewport;
      return [[left / pageWidth, (top - height) / pageHeight, item.width / pageWidth, height / pageHeight, item.str]];
    });
    return runs.length ? { version: 1, runs } : null;
  } catch (error) {
    console.warn('[slides] the text of a PDF page could not be read:', error);
    return null;
  }
}

/** Prints HTML documents from the screens: to a PDF file or on paper. */

import { randomUUID } from 'node:crypto';
import type { Page, Render } from '../../../desktop/contract.ts';
import { pageCall } from '../../../desktop/pageScript.ts';
import type { Calls } from '../../../shared/channels/index.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { errorTextForPage } from '../../bridge/channelFailures.ts';
import { PATHS } from '../../utils/appPaths.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import { removePhotoMetadata, withoutPhotoMetadata } from './photoMetadata.ts';

type PdfCall = Calls['export:page-print-to-pdf'];
type PrintCall = Calls['export:page-print'];

const PDF_MIN_SCALE = 0.1;
const PDF_MAX_SCALE = 2;
/** The maximum time for loading fonts and images. If an image does not load, the document is printed without it. */
const READY_LIMIT_MS = 15_000;

/** The files that are deleted when they have been saved elsewhere. */
const temporaryPdfs = new Set<string>();

export function isTemporaryPdf(path: string | null | undefined): path is string {
  return typeof path === 'string' && temporaryPdfs.has(path);
}

export function normalizePrintScale(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value) || value <= 0) return 1;
  return Math.min(Math.max(value, PDF_MIN_SCALE), PDF_MAX_SCALE);
}

/** Uses A4 portrait, unless the document's own rules specify something else. */
export async function printHtmlToPdf(
  { html, defaultName, scale, toFile = false }: PdfCall['argument'],
  render: Pick<Render, 'print'>,
): Promise<PdfCall['answer']> {
  if (!(typeof html === 'string' ? html.trim() : html?.length)) return { success: false, error: 'html_required' };
  try {
    const { pdf, readiness } = await render.print(
      { html },
      { printBackground: true, preferCssPageSize: true, scale: normalizePrintScale(scale) },
    );
    await removePhotoMetadata(pdf);
    const content = toFile
      ? { base64: '', localPath: await writeTemporaryPdf(pdf) }
      : { base64: Buffer.from(pdf.buffer, pdf.byteOffset, pdf.length).toString('base64') };
    return {
      success: true,
      ...content,
      mimeType: 'application/pdf',
      defaultName: defaultName ?? null,
      size: pdf.length,
      readiness,
    };
  } catch (error) {
    console.warn('[htmlToPdfService] print failed:', messageOf(error));
    return { success: false, error: errorTextForPage(error, 'page_pdf_failed') };
  }
}

async function writeTemporaryPdf(pdf: Uint8Array): Promise<string> {
  const path = files.join(await files.ensureDir(PATHS.TEMP_DIR()), `print-${randomUUID()}.pdf`);
  temporaryPdfs.add(path);
  await files.writeFile(path, pdf);
  return path;
}

/** Uses the window that sent the request, because a hidden page can't open a print dialog. */
export async function printHtmlToPrinter(
  { html, scale, landscape }: PrintCall['argument'],
  page: Pick<Page, 'print'>,
  readyLimitMs = READY_LIMIT_MS,
): Promise<PrintCall['answer']> {
  if (!html?.trim()) return { success: false, error: 'html_required' };
  const percent = Math.round(normalizePrintScale(scale) * 100);
  const side = landscape === true ? 'landscape' : 'portrait';
  // If a page defines margin boxes, the browser doesn't print the URL and the time there.
  const margins = '@top-left{content:""}@bottom-left{content:""}';
  // Insert these rules before the document's own ones, which take precedence.
  const defaults = `<style>@page{size:A4 ${side};${margins}}:root{zoom:${percent}%;print-color-adjust:exact}</style>`;
  try {
    const content = withInHead(await withoutPhotoMetadata(html), defaults);
    const isPrinted = await page.print(pageCall(printInFrame, content, readyLimitMs));
    return isPrinted ? { success: true } : { success: false, canceled: true };
  } catch (error) {
    console.warn('[htmlToPdfService] printer print failed:', messageOf(error));
    return { success: false, error: errorTextForPage(error, 'page_print_failed') };
  }
}

function withInHead(html: string, element: string): string {
  const start = /<head[^>]*>/i.exec(html) ?? /<html[^>]*>/i.exec(html) ?? /<!doctype[^>]*>/i.exec(html);
  const position = start ? start.index + start[0].length : 0;
  return html.slice(0, position) + element + html.slice(position);
}

/** The document may contain untrusted content. Its frame runs no scripts, so it can access neither the page nor the bridge. */
async function printInFrame(html: string, limitMs: number): Promise<null> {
  const frame = document.createElement('iframe');
  frame.setAttribute('sandbox', 'allow-same-origin allow-modals');
  frame.style.cssText = 'position:fixed;left:-10000px;width:794px;height:1123px;border:0';
  frame.srcdoc = html;
  const loaded = new Promise((resolve) => {
    frame.onload = resolve;
  });
  document.body.append(frame);
  const ready = loaded
    .then(() => frame.contentDocument?.fonts.ready)
    .then(() => Promise.all([...(frame.contentDocument?.images ?? [])].map((image) => image.decode().catch(() => {}))));
  await Promise.race([ready, new Promise((resolve) => setTimeout(resolve, limitMs))]);
  frame.contentWindow?.print(); // This returns when the dialog is closed.
  frame.remove();
  return null;
}

/**
 * Converts presentations. The main process runs an office program that creates a PDF, and this window renders its
 * pages.
 */
import { codedError } from '../../../shared/errors/codedError.ts';
import { type InvokeMain, invokeMain, pathForFile } from '../../bridge/index.ts';
import { showMissingLinks } from './missingLinks.ts';
import { openPdf, type PdfPages } from './pdfRenderer.ts';

export interface PresentationPages {
  pdf: PdfPages;
  totalPages: number;
  conversionEngine: 'powerpoint' | 'libreoffice';
  conversionFallbackReason: string | null;
}

/** The largest chunk that the main process accepts. */
const CHUNK_BYTES = 4 * 1024 * 1024;

export async function processPPT(file: File, invoke: InvokeMain = invokeMain): Promise<PresentationPages> {
  const filePath = await stagePresentationForConversion(file, { invoke });
  const { buffer, converter, fallbackReason, hasMissingLinks } = await invoke('ppt:convert-to-pdf', { filePath });
  if (!buffer.byteLength) throw codedError('drawing_ppt_conversion_failed');
  if (hasMissingLinks) void showMissingLinks(file.name);
  const pdf = await openPdf(new Uint8Array(buffer));
  return {
    pdf,
    totalPages: pdf.numPages,
    conversionEngine: converter,
    conversionFallbackReason: fallbackReason,
  };
}

/**
 * Copies the presentation to a temporary file and returns its path. A file without a path on this computer is sent in
 * chunks.
 */
export async function stagePresentationForConversion(
  file: File,
  { invoke = invokeMain, pathOf = pathForFile }: { invoke?: InvokeMain; pathOf?: (file: File) => string } = {},
): Promise<string> {
  const { name } = file;
  const sourcePath = pathOf(file);
  if (sourcePath) return invoke('ppt:stage-local-file', { sourcePath, name });
  const filePath = await invoke('ppt:create-temp', { name });
  try {
    for (let start = 0; start < file.size; start += CHUNK_BYTES) {
      const chunk = new Uint8Array(await file.slice(start, start + CHUNK_BYTES).arrayBuffer());
      await invoke('ppt:append-temp', { filePath, chunk });
    }
    return filePath;
  } catch (error) {
    await invoke('ppt:discard-temp', { filePath }).catch(() => {}); // The original error is reported instead.
    throw error;
  }
}

import { codedError } from '../../../../shared/errors/codedError.ts';

/** The whole document travels to the printer as one text. */
export const MAX_PDF_PAGES = 150;
const PAGE_READ_MS = 30_000;

/** Settles once: with the page, when the user cancels, or when the page takes too long. */
export function withPageReadTimeout<Result>(
  read: Result | Promise<Result>,
  signal?: AbortSignal,
  timeoutMs = PAGE_READ_MS,
): Promise<Result> {
  return new Promise((resolve, reject) => {
    const aborted = () => settle(() => reject(new DOMException('Aborted', 'AbortError')));
    const timer = setTimeout(() => settle(() => reject(codedError('drawing_pdf_export_page_read_timeout'))), timeoutMs);
    function settle(outcome: () => void): void {
      clearTimeout(timer);
      signal?.removeEventListener('abort', aborted);
      outcome();
    }
    if (signal?.aborted) return aborted();
    signal?.addEventListener('abort', aborted);
    Promise.resolve(read).then(
      (value) => settle(() => resolve(value)),
      (error: unknown) => settle(() => reject(error)),
    );
  });
}

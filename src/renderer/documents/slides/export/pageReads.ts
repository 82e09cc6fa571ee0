import { codedError } from '../../../../shared/errors/codedError.ts';

/** The whole document is sent to the print window as a single string, which limits its size. */
export const MAX_PDF_PAGES = 150;
const PAGE_READ_MS = 30_000;

/** Resolves with the page. Rejects if the user cancels or if the request takes too long. */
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

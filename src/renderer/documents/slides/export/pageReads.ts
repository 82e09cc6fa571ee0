import { pause } from '../../../../shared/async/pause.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';

/** The print window loads all pages at once, which limits their number. */
export const MAX_PDF_PAGES = 150;
const PAGE_READ_MS = 30_000;
/** If no image has arrived for this long, the PDF is created without the missing ones. */
const MEDIA_ARRIVAL_MS = 30_000;
const MEDIA_CHECK_MS = 3_000;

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

/** Returns a function that reads an image, and waits for it if it is still being downloaded. */
export function createMediaReader<Result>(
  read: (mediaId: string) => Promise<Result>,
  signal: AbortSignal,
): (mediaId: string) => Promise<Result> {
  let givesUpAt = 0;
  return async (mediaId) => {
    for (let hasWaited = false; ; hasWaited = true) {
      try {
        const media = await read(mediaId);
        if (hasWaited) givesUpAt = Date.now() + MEDIA_ARRIVAL_MS;
        return media;
      } catch (error) {
        givesUpAt ||= Date.now() + MEDIA_ARRIVAL_MS;
        if (signal.aborted || Date.now() >= givesUpAt) throw error;
        await pause(MEDIA_CHECK_MS);
      }
    }
  };
}

import { codedError } from '../../../../shared/errors/codedError.ts';
import { MAX_OFFICE_FILE_BYTES } from '../../../../shared/limits.ts';
import type { ImportedDocument } from './documentPieces.ts';
import type { ImportWorkerAnswer } from './importWorker.ts';

/** Real documents take a few seconds at most. */
const TIME_LIMIT_MS = 60_000;

export function readDocument(file: File): Promise<ImportedDocument> {
  const { promise, resolve, reject } = Promise.withResolvers<ImportedDocument>();
  // The old binary formats are not supported.
  if (/\.hwp$/i.test(file.name)) return Promise.reject(codedError('page_import_hwp'));
  if (/\.(doc|dot|rtf|odt)$/i.test(file.name)) return Promise.reject(codedError('page_import_doc'));
  if (file.size > MAX_OFFICE_FILE_BYTES) return Promise.reject(codedError('office_file_too_large'));
  const worker = new Worker(new URL('./importWorker.ts', import.meta.url), { type: 'module' });
  const timer = setTimeout(() => reject(codedError('office_file_too_large')), TIME_LIMIT_MS);
  worker.onmessage = ({ data }: MessageEvent<ImportWorkerAnswer>) => {
    if ('document' in data) resolve(data.document);
    else reject(codedError(data.code, { message: data.message }));
  };
  worker.onerror = ({ message }) => reject(new Error(message || 'The document reader could not be started.'));
  worker.postMessage(file);
  return promise.finally(() => {
    clearTimeout(timer);
    worker.terminate();
  });
}

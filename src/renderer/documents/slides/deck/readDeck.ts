import { codedError } from '../../../../shared/errors/codedError.ts';
import type { ImportedPresentation } from '../../presentation/importPresentation.ts';
import type { DeckWorkerAnswer } from './deckWorker.ts';

export interface DeckRun {
  signal: AbortSignal;
  onProgress: (done: number, total: number) => void;
}

export function readDeck(file: File, { signal, onProgress }: DeckRun): Promise<ImportedPresentation> {
  const worker = new Worker(new URL('./deckWorker.ts', import.meta.url), { type: 'module' });
  const { promise, resolve, reject } = Promise.withResolvers<ImportedPresentation>();
  const abort = () => reject(signal.reason);
  signal.addEventListener('abort', abort);
  if (signal.aborted) abort();
  worker.onmessage = ({ data }: MessageEvent<DeckWorkerAnswer>) => {
    if (data.kind === 'progress') onProgress(data.done, data.total);
    else if (data.kind === 'read') resolve(data.deck);
    else reject(data.code ? codedError(data.code, { message: data.message }) : new Error(data.message));
  };
  worker.onerror = ({ message }) => reject(new Error(message || 'The presentation reader could not be started.'));
  worker.postMessage(file);
  return promise.finally(() => {
    signal.removeEventListener('abort', abort);
    worker.terminate();
  });
}

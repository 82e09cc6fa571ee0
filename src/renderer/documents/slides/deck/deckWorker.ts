/** Reads presentations in a worker, because a large one would block the window. */
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { type ImportedPresentation, importPresentation } from '../../presentation/importPresentation.ts';

export type DeckWorkerAnswer =
  | { kind: 'progress'; done: number; total: number }
  | { kind: 'read'; deck: ImportedPresentation }
  | { kind: 'failed'; code: string | null; message: string };

const answer = (message: DeckWorkerAnswer, transferred: Transferable[] = []) =>
  self.postMessage(message, { transfer: transferred });

self.onmessage = async ({ data }: MessageEvent<File>) => {
  try {
    const bytes = new Uint8Array(await data.arrayBuffer());
    const onProgress = (done: number, total: number) => answer({ kind: 'progress', done, total });
    const deck = await importPresentation(bytes, { onProgress });
    answer({ kind: 'read', deck }, [...new Set([...deck.pictures.values()].map(({ buffer }) => buffer))]);
  } catch (error) {
    answer({ kind: 'failed', code: codeOf(error) ?? null, message: messageOf(error) });
  }
};
